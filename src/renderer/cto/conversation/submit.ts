/*
 * Turns what the composer holds into one turn for the admission. The checks come before the first
 * change, so a refused send leaves the text and the attachments where they were. Past them the
 * composer is emptied at once, without waiting for the box.
 */
import { lacksPlanAgent, PLAN_AGENT_UNKNOWN, promptText, rememberPrompt } from '../../chat/send/prompt.ts';
import type { ComposerController } from '../../composer/controller.ts';
import { resolveAgentMentions } from '../../composer/typeahead.ts';
import { acceptsModality, mimeToInputMode, splitSendableAttachments } from '../../rules/models.ts';
import type { Admission } from './admission.ts';

/** Takes what is ready out of the composer and hands it to the queue. Returns whether it did. */
export function submitFrom(composer: ComposerController, admission: Admission): boolean {
  const { input, attachments, agentMentions } = composer.fields;
  const text = promptText(input, attachments);
  if (!text) return false;
  const { sent } = splitSendableAttachments(attachments);
  // Path references skip the modality check and the `files` list, but leave the composer with the
  // rest of `sent`.
  const media = sent.filter(({ asPathRef }) => !asPathRef);
  const unreadable = media.filter(({ mime }) => {
    const mode = mimeToInputMode(mime);
    return mode === 'other' || !acceptsModality(composer.model.activeModel, mode);
  });
  if (unreadable.length > 0 || lacksPlanAgent(composer)) {
    const names = unreadable.map(({ filename }) => filename).join(', ');
    // Unreadable attachments are named first; the plan agent's line comes only when there are
    // none.
    admission.setSendError(
      names ? `This model can't read ${names}. Remove the attachment or switch model.` : PLAN_AGENT_UNKNOWN,
    );
    return false;
  }
  rememberPrompt(composer, text);
  composer.setInput('');
  composer.removeAttachments(sent);
  composer.setAgentMentions([]);
  const { plan } = composer;
  const { choice } = composer.model.store.getState();
  const mentions = resolveAgentMentions(text, agentMentions);
  const files = media.map(({ remotePath = '', mime, filename }) => ({ remotePath, mime, filename }));
  // The second argument is the draft as read at the top, before the composer was emptied.
  void admission.submitTurn(
    {
      text,
      ...(choice.kind === 'model' && { model: choice.model }),
      ...(files.length > 0 && { attachments: files }),
      ...(mentions.length > 0 && { mentions }),
      ...(plan.available && plan.on && { agent: plan.agent }),
    },
    { input, attachments: sent, agentMentions },
  );
  return true;
}
