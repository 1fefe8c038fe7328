/** The options of an agent's own terminal. They are asked for at each start: it may have been opened long before. */
import type { LauncherRow } from '../../shared/box-calls.ts';
import { boxApi } from '../foundation/api.ts';
import { onBoxLeft } from '../foundation/box-left.ts';
import { onPageEvent } from '../foundation/page-events.ts';
import { useStore } from '../foundation/store/store.ts';
import { BoxLeftError } from '../rules/failures.ts';
import { orOverdue } from '../rules/shared-read.ts';
import { listOf } from '../rules/values.ts';

/** Less than a pty's other calls wait: a program that starts behind its own end would run on unseen. */
const PATIENCE_MS = 8000;

/** How the last change ends, once all before it have. */
let changed = Promise.resolve(true);
onPageEvent('brelo-launchers-changing', change => {
  const before = changed;
  changed = before.then(() => change);
});
onBoxLeft(() => {
  changed = Promise.resolve(true);
});

/**
 * Whatever their defaults, all are off while the box tells none, or hasn't taken what was switched off here: no agent
 * acts unasked because of a bad line.
 */
export async function launchOptionsOf({ id, flags }: LauncherRow): Promise<Record<string, boolean>> {
  const { boxSeq } = useStore.getState();
  const read = async () =>
    (await changed) ? listOf(await boxApi().launchersList()).find(row => row?.id === id)?.flags : null;
  const told = await orOverdue(read(), PATIENCE_MS).catch(() => null);
  // The next box would start it.
  if (useStore.getState().boxSeq !== boxSeq) throw new BoxLeftError();
  // A box that can't keep them tells only their defaults.
  return Object.fromEntries(
    listOf(told ?? flags).map(flag => [flag.key, told ? (flag.value ?? flag.default) : false]),
  );
}
