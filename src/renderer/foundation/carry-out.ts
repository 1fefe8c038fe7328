/** How a change on the box ends: done, refused, or unknown. The first two are told only when they were seen. */
import { BoxLeftError, doubtText, failureText, isUnanswered, refusalIn } from '../rules/failures.ts';
import { READ_PATIENCE_MS } from '../rules/shared-read.ts';
import { useStore } from './store/store.ts';

export interface Change<Held> {
  /** Stands before the reason, as in "Couldn't save: disk full". Without it the reason stands alone. */
  whatFailed?: string | null;
  /**
   * Reads again what the change is about, and answers it, or null when that failed. It is repeated after every change,
   * before its end is told: what shows then is what the box holds.
   */
  reload?: () => Promise<Held | null>;
  /** Whether that has the change in it. Only asked when the box's answer to the change itself was lost. */
  isDone?: (held: Held) => boolean;
}

/** With a null message there is nothing to tell: the change was forgotten with its box. */
export type Ending = { done: true } | { done: false; message: string | null };

const DONE: Ending = { done: true };

/** Never fails. `act` does by throwing, or by handing back a reply with `ok` false. */
export async function carryOut<Held>(
  act: () => Promise<unknown>,
  { whatFailed, reload, isDone }: Change<Held> = {},
): Promise<Ending> {
  const what = whatFailed ?? undefined;
  const { boxSeq } = useStore.getState();
  const isForgotten = () => useStore.getState().boxSeq !== boxSeq;
  const read = async () => {
    if (isForgotten() || !reload) return null;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // One that never answers must not keep the end from whoever waits for it.
    const overdue = new Promise<null>(end => {
      timer = setTimeout(() => end(null), READ_PATIENCE_MS);
    });
    const held = await Promise.race([reload().catch(() => null), overdue]);
    clearTimeout(timer);
    return held ?? null;
  };
  try {
    const refusal = refusalIn(await act());
    if (refusal) throw refusal;
    await read();
    return DONE;
  } catch (error) {
    const held = await read();
    if (error instanceof BoxLeftError || isForgotten()) return { done: false, message: null };
    if (!isUnanswered(error)) return { done: false, message: failureText(error, what) };
    // What can't be found yet may still be under way.
    return held !== null && isDone?.(held) ? DONE : { done: false, message: doubtText(what) };
  }
}

/** The same for one step among others: it fails by throwing. */
export async function carryOutStep<Held>(act: () => Promise<unknown>, change: Change<Held>): Promise<void> {
  const ending = await carryOut(act, change);
  if (!ending.done) throw ending.message === null ? new BoxLeftError() : new Error(ending.message);
}
