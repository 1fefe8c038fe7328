/** What is made of the composer's text and attachments when it is sent. */
import type { PromptAttachment, ProviderModel, SlashCommand } from '../../../shared/chat.ts';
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
import { findMessage } from '../../stream/merge.ts';
import type { ChatParts } from './drafts.ts';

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
  const { tmuxSession, windowIndex } = config.historyScope;
  appendPromptHistory(tmuxSession ?? '', windowIndex, text);
}

/**
 * Tells later whether the box has got what is about to be sent, even when its answer was lost. A prompt keeps its id
 * there; a command is known by its words.
 */
export function arrivalOf({ transcript, stream }: ChatParts, id: string, plan: PromptPlan): () => boolean {
  if (plan.kind !== 'command') {
    return () => {
      const message = findMessage(transcript.messages, id);
      const isWaiting = stream.fields.inboxItems.some(item => item.id === id);
      return isWaiting || (message !== undefined && !message.info.optimistic);
    };
  }
  const before = new Set(transcript.messages?.map(({ info }) => info.id));
  return () =>
    transcript.messages?.some(
      ({ info }) =>
        !before.has(info.id) && info.command?.name === plan.name && info.command.arguments === plan.args,
    ) === true;
}
