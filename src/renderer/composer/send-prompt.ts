import type { PromptRequest } from '../../shared/chat.ts';
import { boxApi } from '../foundation/api.ts';

/** Settles when the box has taken the prompt, not when its agent has answered. */
export function sendPrompt(prompt: PromptRequest): Promise<unknown> {
  const { sessionId, text, model, attachments = [], mentions, agent, ...options } = prompt;
  const named = mentions?.length ? mentions : undefined;
  return boxApi().opencodePrompt(sessionId, text, model, attachments, named, agent, options);
}
