/** What happens to a session whoever works on it: each change is made and told at once. */
import { computeRuns, runView } from '../../../src/renderer/demo/view/runs.ts';
import type { Part } from '../../../src/shared/transcript.ts';
import type { BoxCore } from '../core.ts';
import type { ChatSession, Prompt } from '../state.ts';

/**
 * The session is changed before anything is told. Starting to run clears the unseen mark; stopping
 * leaves it alone.
 */
export function setRunning(core: BoxCore, session: ChatSession, running: boolean) {
  session.running = running;
  session.updatedAt = core.now();
  if (running) session.unseen = false;
  core.stream(session.id, 'running', { running });
  core.tellStatus(session);
  core.tellWindows();
}

/**
 * The view of the inbox for clients: attachments are reduced to their number, and a prompt without
 * a delivery is shown as steering, the same default that isSteering uses.
 */
export const inboxOf = (core: BoxCore, session: ChatSession) => ({
  epoch: core.epoch,
  rev: session.inbox.rev,
  items: session.inbox.waiting.map(({ messageID, text, delivery = 'steer', attachments = [] }) => ({
    id: messageID,
    text,
    delivery,
    attachmentCount: attachments.length,
  })),
});

/**
 * Takes the whole new list, not a difference. The revision goes up by one each time, even if the
 * list is equal, so a later state can be told from an earlier one.
 */
export function changeInbox(core: BoxCore, session: ChatSession, waiting: Prompt[]) {
  session.inbox = { rev: session.inbox.rev + 1, waiting };
  core.stream(session.id, 'inbox', inboxOf(core, session));
}

export const isSteering = ({ delivery = 'steer' }: Prompt) => delivery === 'steer';

/** The user's message enters the transcript, under the id that the client gave it. */
export function deliver(core: BoxCore, session: ChatSession, prompt: Prompt) {
  const { messageID, text, attachments = [], command } = prompt;
  const own = { messageID, sessionID: session.id };
  // A command is shown as it would be typed. The trim removes the space that is left when it has
  // no arguments.
  const shownText = command ? `/${command.name} ${command.arguments}`.trim() : text;
  session.messages.push({
    info: {
      id: messageID,
      sessionID: session.id,
      role: 'user',
      time: { created: core.now() },
      ...(command && { command }),
    },
    parts: [
      { ...own, id: core.id('prt'), type: 'text', text: shownText },
      ...attachments.map(
        ({ remotePath, mime, filename }): Part => ({
          ...own,
          id: core.id('prt'),
          type: 'file',
          mime,
          filename,
          url: `file://${remotePath}`,
        }),
      ),
    ],
  });
  // Only a session without a title gets one, so later messages don't rename it.
  session.title ||= titleFrom(shownText);
  if (command) core.stream(session.id, 'commandExecuted', { messageID, ...command });
  core.stream(session.id, 'messageChanged', { messageID });
}

/**
 * Drops punctuation except apostrophes and hyphens, then keeps five words: "fix the invoice route,
 * please, today!" becomes "Fix the invoice route please". Text without any usable character gives
 * an empty title.
 */
export const titleFrom = (text: string): string => {
  const words = text
    .replace(/[^\p{L}\p{N}\s'-]/gu, '')
    .split(/\s+/)
    .filter(Boolean)
    .slice(0, 5);
  // Cuts by length, so a long last word may end in the middle.
  const title = words.join(' ').slice(0, 40);
  return title.charAt(0).toUpperCase() + title.slice(1);
};

export function tellAsks(core: BoxCore, session: ChatSession) {
  // A question that stems from a tool call goes out under the call's id instead of its own.
  const questions = session.questions.map(({ request }) => ({
    ...request,
    id: request.tool?.callID ?? request.id,
  }));
  core.stream(session.id, 'questions', { questions });
  core.stream(session.id, 'permissions', { permissions: session.permissions.map(ask => ask.request) });
  // Questions win over permissions when both are open; with neither, the kind is undefined.
  const kind = questions.length > 0 ? 'question' : session.permissions.length > 0 ? 'permission' : undefined;
  core.stream(session.id, 'attention', { kind });
  core.tellStatus(session);
}

/** Tells which runs of tool calls changed since they were told last. */
export function tellRuns(core: BoxCore, session: ChatSession) {
  // Looks at the messages from the last user message on. Without one the index is -1, which is
  // raised to 0 so that the slice takes them all and not just the last.
  const begin = session.messages.findLastIndex(({ info }) => info.role === 'user');
  const { walker } = computeRuns(session.messages.slice(Math.max(begin, 0)));
  const current = [...walker.runs.values()].map(run =>
    runView(walker, run, { epoch: core.epoch, gen: 1, seq: 0 }),
  );
  const changed = current.flatMap(run => {
    const held = session.runs.get(run.id);
    // Borrows the revision told last, so that the comparison sees differences in content and not
    // in the stamp. A run held at seq 2 goes out as 3 if it changed, and not at all if it didn't;
    // a new one starts at 1.
    const unstamped = { ...run, rev: held?.rev ?? run.rev };
    if (held && JSON.stringify(held) === JSON.stringify(unstamped)) return [];
    const view = { ...run, rev: { epoch: core.epoch, gen: 1, seq: (held?.rev.seq ?? 0) + 1 } };
    session.runs.set(run.id, view);
    return [view];
  });
  if (changed.length === 0) return;
  // Names all current runs in order, including those that are not sent again.
  const layout = current.map(({ id }) => ({ kind: 'run', id }));
  core.stream(session.id, 'toolRuns', { epoch: core.epoch, gen: 1, runs: changed, layout, full: false });
}
