/*
 * Plays short scripts of list readings and changes against an alert queue and compares what it
 * shows at the end. `frame` and `list` turn the notation into the box's messages; `play` feeds
 * them in order and hands each answer the number of the latest reading. A separate test overfills
 * the buffer and then answers a reading that is out of date.
 */
import { expect, test } from 'vitest';
import type { UsageAlertFrame, UsageAlertsList } from '../../../shared/box-services.ts';
import { ALERT_BUFFER_CAP, createAlertQueue } from './alert-queue.ts';

const alert = (id: string) => ({ id, key: id, level: 'limit', text: id });

/** "A5 x -y": run A, revision 5, x has come, y is over. */
function frame(text: string): UsageAlertFrame {
  // The head is split after its first character, so a run's id is a single letter here: "A5" is
  // run A at revision 5.
  const [head = '', ...words] = text.split(' ');
  const added = words.find(word => !word.startsWith('-'));
  return {
    bootId: head[0]!,
    revision: Number(head.slice(1)),
    alert: added ? alert(added) : undefined,
    retired: words.filter(word => word.startsWith('-')).map(word => word.slice(1)),
  };
}

/** "A4 x y": run A's list at revision 4. */
function list(text: string): UsageAlertsList {
  const [head = '', ...ids] = text.split(' ');
  return { bootId: head[0]!, revision: Number(head.slice(1)), alerts: ids.map(alert) };
}

/** "?" asks for the list, "=" is its answer, the rest are changes. Tells what shows, and "!" when the list is asked for again. */
function play(steps: string): string {
  const queue = createAlertQueue();
  let epoch = 0;
  // Each list or change overwrites this, so "!" speaks only for the last of them.
  let verdict = 'none';
  for (const step of steps.split(', ')) {
    if (step === '?') epoch = queue.startHydration();
    else if (step.startsWith('=')) verdict = queue.applySnapshot(list(step.slice(1)), epoch);
    else verdict = queue.applyFrame(frame(step));
  }
  const shown = queue.visible().map(({ id }) => id);
  return [...shown, ...(verdict === 'hydrate' ? ['!'] : [])].join(' ');
}

// In "A4 x, A6 z" revision 5 is missing, so z is held back. The next list, at 5, closes the gap
// and z follows it.
test.each([
  ['?, =A4 x y', 'x y'],
  ['?, =A4 x, A5 y, A6 -x', 'y'],
  ['?, A6 z, A5 y, =A4 x', 'x y z'],
  ['?, A6 z, =A7 x', 'x'],
  ['?, =A4 x, A4 y', 'x'],
  ['?, =A4 x, A5 -x, A6 x', ''],
  ['?, =A4 x y, ?, =A9 y z', 'y z'],
  ['?, =A4 x, A6 z', 'x !'],
  ['?, =A4 x, A6 z, ?, =A5 x y', 'x y z'],
  ['?, =A4 x, B1 y', 'x !'],
  ['?, =A4 x, B1 y, ?, =A4 x', 'x !'],
  ['?, =A4 x, B1 y, ?, =B1 y', 'y'],
  ['?, A6 z, A7 w, =A4 x', 'x !'],
])('%s shows "%s"', (steps, shown) => expect(play(steps)).toBe(shown));

test('too many changes during one reading call for another, and the late answer is ignored', () => {
  const queue = createAlertQueue();
  const first = queue.startHydration();
  const verdicts = Array.from({ length: ALERT_BUFFER_CAP + 1 }, (_, n) => queue.applyFrame(frame(`A${n}`)));
  // The first 200 changes fit, so the verdict at index 200, that of the 201st, is the first to ask
  // for a list.
  expect(verdicts.indexOf('hydrate')).toBe(ALERT_BUFFER_CAP);
  const second = queue.startHydration();
  expect(queue.applySnapshot(list('A300 late'), first)).toBe('none');
  expect(queue.visible()).toEqual([]);
  queue.applySnapshot(list('A300 x'), second);
  expect(queue.visible()).toHaveLength(1);
});
