/** What the buttons of a handoff's card do. Each fails in words that are ready to show. */
import type { HandoffDisposition, HandoffHow, HandoffRecord } from '../../../shared/handoff.ts';
import { boxApi } from '../../foundation/api.ts';
import { getBreloPreload } from '../../foundation/bridge.ts';
import { copyText } from '../../foundation/kit/copy-button.tsx';
import { beginLanding } from '../../foundation/landing.ts';
import { useStore } from '../../foundation/store/store.ts';
import { messageOf } from '../../rules/failures.ts';
import { resolveSessionOwner } from '../../rules/place.ts';
import { describeRewriteError } from './card-words.ts';
import {
  announceRecord,
  keptRecord,
  loadRecord,
  loadSession,
  subscribeHandoff,
  useHandoffStore,
} from './records.ts';
import { takeRecord } from './requests.ts';

const COMMIT_TIMEOUT_MS = 30_000;
/**
 * Three refreshes at most, with a pause after each that didn't help: about 1.2 s of pauses before
 * openSessionWindow gives up.
 */
const WINDOW_LOOKS = 3;
const WINDOW_PAUSE_MS = 400;

export async function startHandoff(
  { id }: HandoffRecord,
  how: HandoffHow,
  disposition: HandoffDisposition,
): Promise<void> {
  // Taken before the first await and handed on, since openSessionWindow would otherwise begin its
  // landing only after the commit.
  const land = beginLanding();
  // The catch refreshes the card and still throws, so the press that asked is told of the failure
  // either way.
  await takeRecord(boxApi().handoffStart({ id, how, disposition })).catch(async (error: Error) => {
    // Another device was first: the card shows what has become of it.
    if (/already_started/i.test(messageOf(error.cause))) await loadRecord(id);
    throw error;
  });
  const committed = await waitForCommit(id);
  // A cleared conversation needs no window opened from here, so this path returns before the
  // successor's id is required.
  if (how === 'clear') return announceRecord(committed);
  if (!committed.successorId) throw new Error("The new session was started, but the box didn't name it.");
  await openSessionWindow(committed.successorId, land);
}

/**
 * Settles on what the records store says of this id, not on the reply to the start call. Calls of
 * `look` after the first settlement change nothing, and `finally` releases both subscriptions and
 * the timer on success and failure alike.
 */
function waitForCommit(id: string): Promise<HandoffRecord> {
  const stops: (() => void)[] = [];
  return new Promise<HandoffRecord>((resolve, reject) => {
    const look = () => {
      const record = keptRecord(id);
      if (record?.state === 'committed') resolve(record);
      else if (record?.state === 'failed' || record?.state === 'cancelled') {
        reject(new Error(record.reason ?? "The handoff didn't start."));
      }
    };
    // This ends only the waiting; nothing here calls the handoff off.
    const giveUp = () => reject(new Error('Still starting — it will finish in the background.'));
    const timer = setTimeout(giveUp, COMMIT_TIMEOUT_MS);
    // The chat that has asked may be gone before the commit is told.
    stops.push(subscribeHandoff({ shows: id }), useHandoffStore.subscribe(look), () => clearTimeout(timer));
    // The store may hold the committed record already, and then no further change would come to
    // wake the subscription.
    look();
  }).finally(() => {
    for (const stop of stops) stop();
  });
}

export async function openSessionWindow(sessionId: string, land = beginLanding()): Promise<void> {
  const { refresh } = useStore.getState();
  const find = () => resolveSessionOwner(useStore.getState().projects, sessionId);
  for (let looks = 0; looks < WINDOW_LOOKS && !find(); looks++) {
    // A failed refresh costs one look, not the whole attempt.
    await refresh().catch(() => {});
    if (!find()) await new Promise(resolve => setTimeout(resolve, WINDOW_PAUSE_MS));
  }
  const owner = find();
  if (!owner) throw new Error("The new session's window isn't listed yet — find it in the sidebar.");
  land(owner);
}

export async function dismissHandoff(id: string): Promise<void> {
  // The session to reload comes from the box's answer, so callers need to know only the handoff's
  // id.
  const { fromSessionId } = await takeRecord(boxApi().handoffDismiss({ id }));
  await loadSession(fromSessionId);
}

export const retryHandoff = (id: string) => takeRecord(boxApi().handoffRetry({ id }));

export const rewriteHandoff = (id: string) =>
  takeRecord(boxApi().handoffRewrite({ id }), describeRewriteError);

export async function copyHandoffText(text: string): Promise<void> {
  // Checked first, so that a page with neither way to the clipboard fails in words the card can
  // show.
  if (!getBreloPreload()?.clipboardWriteText && !navigator.clipboard) {
    throw new Error("The clipboard isn't available here.");
  }
  await copyText(text);
}
