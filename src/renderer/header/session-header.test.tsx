/*
 * Renders `SessionHeader` and checks what it shows at a given width and state, and which presses
 * reach its callbacks. `open` fixes the width that elements report, renders the header with
 * working defaults and returns the callback mocks; `pill` and `more` then find the context figures
 * and the dots that hide them. Both look at the page anew on each call, which matters because
 * popovers add and remove these buttons.
 */
import { render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { ContextPayload } from '../../shared/chat.ts';
import { SessionHeader, type SessionHeaderProps } from './session-header.tsx';

// Puts back the real `offsetWidth`, which `open` replaces on the prototype and so for every
// element.
afterEach(() => vi.restoreAllMocks());

/**
 * The parts add up: 2000 + 0 + 10,000 make the total input, and the segments' 40 + 0 + 9 make the
 * 49 percent.
 */
const context: ContextPayload = {
  freshInput: 2000,
  cacheWrite: 0,
  cacheRead: 10_000,
  totalInput: 12_000,
  pct: 49,
  hasLimit: true,
  limit: 200_000,
  segments: [
    { kind: 'cacheRead', pct: 40 },
    { kind: 'cacheWrite', pct: 0 },
    { kind: 'fresh', pct: 9 },
  ],
};
/**
 * 3,900,000 ms are 65 minutes, which the popover writes as "1h 5m", and the 48,000 tokens become
 * "48k cold" on the pill.
 */
const cold = { isStale: true, idleMs: 3_900_000, staleTokens: 48_000 };

function open(props: Partial<SessionHeaderProps> = {}, width = 0) {
  vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockReturnValue(width);
  // The mocks are spread before `props`, so a test can replace any of them. What is returned are
  // still these, not the replacements.
  const on = { onFork: vi.fn(), onCompact: vi.fn(), onClear: vi.fn(), onDelete: vi.fn() };
  render(
    <SessionHeader
      sessionId="s"
      ctxBreakdown={context}
      hasSession
      mode="chat"
      breadcrumb={{ project: 'infra', window: null }}
      {...on}
      {...props}
    />,
  );
  return on;
}

/**
 * The title starts differently once the cache is cold, so both are matched. Null when the pill is
 * not on the page.
 */
const pill = () => screen.queryByTitle(/^(Context usage|Cache cold)/);
const more = () => screen.queryByRole('button', { name: '1 more status item' });

// 420 is the narrowest width at which the context stays in the header, and a width of 0 hides
// nothing. An item that the user has hidden isn't counted behind the dots either.
test.each([
  [0, undefined, true, false],
  [420, undefined, true, false],
  [419, undefined, false, true],
  [419, ['context'], false, false],
])(
  '%s px wide, hiding %s: the context shows (%s) or waits behind the dots (%s)',
  (width, hidden, shows, waits) => {
    open({ hiddenStatusItems: hidden }, width);
    expect([pill() !== null, more() !== null]).toEqual([shows, waits]);
    expect(screen.getByRole('button', { name: 'Session actions' })).toBeTruthy();
  },
);

test('what waits behind the dots works there: its own popover leaves it open, and the question comes first', async () => {
  const user = userEvent.setup();
  const { onClear } = open({ staleCache: cold }, 360);
  await user.click(more()!);
  await user.click(pill()!);
  // A press inside the inner popover must not count as one outside the outer popover, or both
  // would close.
  await user.click(screen.getByText('Fresh input'));
  expect(screen.getAllByRole('dialog')).toHaveLength(2);
  await user.keyboard('{Escape}');
  expect(screen.queryByText('Fresh input')).toBeNull();
  // Escape closes the inner popover alone and gives the focus back to the pill. The Enter below
  // relies on that to open it again.
  expect(document.activeElement).toBe(pill());

  await user.keyboard('{Enter}');
  expect(screen.getByText(/Cache went stale after 1h 5m idle/)).toBeTruthy();
  await user.click(screen.getByRole('button', { name: 'Clear session' }));
  expect(onClear).not.toHaveBeenCalled();
  // A name given as a string has to match in full, so "Clear" finds the button of the question and
  // not "Clear session".
  await user.click(screen.getByRole('button', { name: 'Clear' }));
  expect(onClear).toHaveBeenCalledOnce();
});

test('the menu goes round by arrow keys, and a session is deleted only after a yes', async () => {
  const user = userEvent.setup();
  const { onDelete } = open();
  await user.click(screen.getByRole('button', { name: 'Session actions' }));
  const reached = () => document.activeElement?.textContent;
  const path: unknown[] = [];
  for (const key of ['ArrowUp', 'ArrowDown', 'ArrowDown', 'End']) {
    await user.keyboard(`{${key}}`);
    path.push(reached());
  }
  // Up from the start goes round to the last entry, and down from there to the first.
  expect(path).toEqual(['Delete session', 'Fork session', 'Compact context', 'Delete session']);

  await user.keyboard('{Enter}');
  const question = screen.getByRole('dialog', { name: 'Delete this session?' });
  expect(question.textContent).toContain('“infra”, its tmux window and its conversation will be deleted');
  expect(onDelete).not.toHaveBeenCalled();
  await user.click(within(question).getByRole('button', { name: 'Delete session' }));
  expect(onDelete).toHaveBeenCalledOnce();
});

test('a handoff that is being prepared can’t be asked for again by opening the figures anew', async () => {
  const user = userEvent.setup();
  // A promise that never settles keeps the handoff in preparation for the whole test.
  const onHandOff = vi.fn(() => new Promise(() => {}));
  open({ handoff: { previous: [], onOpenPrevious: vi.fn(), onHandOff } });
  await user.click(pill()!);
  await user.click(screen.getByRole('button', { name: 'Hand off' }));
  // Two presses: the first closes the popover, the second opens it afresh, so the state of the
  // handoff has to outlive it.
  await user.dblClick(pill()!);
  await user.click(within(screen.getByRole('dialog')).getByRole('button'));
  expect(onHandOff).toHaveBeenCalledOnce();
});

test.each([
  ['a session that is only read', undefined, 1],
  ["a routine's run", { crumb: 'Nightly export' }, 0],
])('%s offers nothing that changes it', async (_, routineChrome, branches) => {
  // The handoff and the cold cache are there on purpose. With both at hand, it is the read-only
  // state that leaves the popover without buttons.
  const handoff = { previous: [], onOpenPrevious: vi.fn(), onHandOff: vi.fn() };
  open({ readOnly: true, routineChrome, staleCache: cold, handoff, branch: 'main' });
  expect(screen.queryByRole('button', { name: 'Session actions' })).toBeNull();
  expect(screen.queryAllByText('main')).toHaveLength(branches);
  await userEvent.click(pill()!);
  expect(within(screen.getByRole('dialog')).queryAllByRole('button')).toEqual([]);
});

// The colour changes at 50 and at 90 percent. A cold cache adds its tokens and takes the colour
// away, and without a known limit neither the percentage nor its warning colour is shown, even at
// 95.
test.each([
  [{}, null, '49%', 'var(--ok)'],
  [{ pct: 50 }, null, '50%', 'var(--warn)'],
  [{ pct: 90 }, null, '90%', 'var(--danger)'],
  [{ pct: 12 }, cold, '12%48k cold', ''],
  [{ pct: 95, hasLimit: false }, null, '', 'var(--ok)'],
])('%o with the cache %o reads "%s" in %s', (figures, staleCache, text, color) => {
  open({ ctxBreakdown: { ...context, ...figures }, staleCache });
  expect([pill()!.textContent, pill()!.style.color]).toEqual([text, color]);
});

test('before the first turn there are no figures', () => {
  // The percentage and segments are still set, so it is the total of 0 that hides the pill.
  open({ ctxBreakdown: { ...context, totalInput: 0 } });
  expect(pill()).toBeNull();
});
