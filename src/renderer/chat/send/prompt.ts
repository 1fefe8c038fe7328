/** What is made of the composer's text and attachments when it is sent. */
import type { PromptAttachment, ProviderModel, SlashCommand } from '../../../shared/chat.ts';
import { refreshAgentCatalog } from '../../composer/agent-catalog.ts';
import type { ComposerController } from '../../composer/controller.ts';
import { appendPromptHistory } from '../../foundation/preferences.ts';
import type { ComposerAttachment } from '../../foundation/store/state.ts';
import { BRELO_BUILTIN_NAMES, splitSlashText } from '../../rules/commands.ts';
import {
  acceptsModality,
  mimeToInputMode,
  modelInputModes,
  splitSendableAttachments,
} from '../../rules/models.ts';
import type { ChatParts } from '../chat-parts.ts';
import type { Trace } from './unanswered.ts';

/** The typed text, followed by the paths of the files that go along as paths. */
export function promptText(typed: string, attachments: readonly ComposerAttachment[]): string {
  const paths = splitSendableAttachments(attachments)
    .sent.filter(({ asPathRef }) => asPathRef)
    .map(({ remotePath }) => `@${remotePath}`);
  return [typed.trim(), ...paths].filter(Boolean).join(' ');
}

/** Null when the model takes everything that is attached. */
export function unsupportedMediaText(
  model: ProviderModel | null,
  modelName: string,
  media: readonly PromptAttachment[],
): string | null {
  const refused = media.filter(({ mime }) => {
    const mode = mimeToInputMode(mime);
    return mode === 'other' || !acceptsModality(model, mode);
  });
  if (refused.length === 0) return null;
  const files = refused.map(({ filename, mime }) => `${filename} (${mime})`).join(', ');
  const accepted = modelInputModes(model).filter(mode => mode !== 'text');
  return `${modelName} doesn't accept ${files}. Accepted: ${accepted.join(', ') || 'none'}.`;
}

export type PromptPlan =
  | { kind: 'prompt' }
  | { kind: 'builtin'; name: string; args: string }
  | { kind: 'command'; name: string; args: string };

/** A command that nobody knows is an ordinary prompt. */
export function planPrompt(text: string, boxCommands: readonly SlashCommand[] | null): PromptPlan {
  const command = splitSlashText(text);
  if (!command) return { kind: 'prompt' };
  if (BRELO_BUILTIN_NAMES.has(command.name)) return { kind: 'builtin', ...command };
  const isKnown = boxCommands?.some(({ name }) => name === command.name);
  return isKnown ? { kind: 'command', ...command } : { kind: 'prompt' };
}

/** The composer's history keeps it, whatever becomes of it. */
export function rememberPrompt({ config }: ComposerController, text: string): void {
  if (config.place) appendPromptHistory(config.place, text);
}

export const PLAN_AGENT_UNKNOWN =
  "Not sent: plan mode is on, but your box hasn't listed its agents yet. Try again in a moment.";

/** Without the list of agents a prompt would go to one that edits. Asks for the list again. */
export function lacksPlanAgent({ plan }: ComposerController): boolean {
  if (!plan.on || !plan.loading) return false;
  void refreshAgentCatalog();
  return true;
}

/** A prompt keeps its id on the box. */
export const traceOfPrompt =
  (id: string): Trace =>
  (messages, inbox) =>
    inbox.some(item => item.id === id) || messages.some(({ info }) => info.id === id && !info.optimistic);

/** Of what is about to be sent. A command is known by its words, among what is new. */
export function traceOf({ transcript, stream }: ChatParts, id: string, plan: PromptPlan): Trace {
  if (plan.kind !== 'command') return traceOfPrompt(id);
  const written = new Set(transcript.messages?.flatMap(({ info }) => (info.optimistic ? [] : info.id)));
  const waiting = new Set(stream.fields.inboxItems.map(item => item.id));
  const isSame = (name?: string, args?: string) => name === plan.name && args === plan.args;
  return (messages, inbox) =>
    messages
      .slice(messages.findLastIndex(({ info }) => written.has(info.id)) + 1)
      .some(({ info }) => !waiting.has(info.id) && isSame(info.command?.name, info.command?.arguments)) ||
    inbox.some(item => {
      const command = splitSlashText(item.text);
      return !waiting.has(item.id) && isSame(command?.name, command?.args);
    });
}
