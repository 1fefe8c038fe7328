/** Boxes whose plans are nearly used up. */
import type { Seat, UsageWindow } from '../../src/shared/box-services.ts';
import type { Agents } from './agents/agents.ts';
import { toneOf } from './answers/limits.ts';
import { workday } from './fixtures.ts';

/**
 * Every duration in the fixture is given in hours and multiplied by this, since the time fields
 * hold milliseconds.
 */
const HOUR = 3_600_000;

/**
 * The working day in manual mode. Claude has two accounts: "Work" with the live seat at 96 %, one with room and one
 * whose week is full, and "Personal", whose sign-in has expired. Codex has one seat and no credit, Kimi takes a key,
 * Mistral a code.
 */
export function tightPlans(agents: Agents) {
  // The base fixture goes first, because the code below replaces the providers and the usage as a
  // whole but only adds to the access state. Run afterwards, it could overwrite what is set here.
  workday(agents);
  const { state } = agents.core;
  // One reading of the clock serves all seats, so start and reset times fit exactly: 2.75 hours
  // gone and 2.25 left make the 5 hours of a session.
  const now = Date.now();
  // Builds a window from its percentage and the hours until it resets. Only the kind `session`
  // spans 5 hours; any other, `weekly_scoped:opus` included, spans 168, which is a week. `more` is
  // spread last, so it can override the derived values.
  const window = (
    kind: string,
    label: string,
    pct: number,
    hoursLeft: number,
    more?: Partial<UsageWindow>,
  ): UsageWindow => ({
    kind,
    label,
    pct,
    tone: toneOf(pct),
    resetsAt: now + hoursLeft * HOUR,
    spanMs: (kind === 'session' ? 5 : 168) * HOUR,
    ...more,
  });
  // A seat is in order and has one conversation unless `more`, spread last, says otherwise.
  const seat = (id: string, label: string, windows: UsageWindow[], more?: Partial<Seat>): Seat => ({
    id,
    label,
    email: `${label.toLowerCase()}@example.com`,
    status: 'ok',
    conversations: 1,
    fetchedAt: now,
    windows,
    ...more,
  });
  const mira = seat(
    'work',
    'Mira',
    [
      window('session', 'Session', 96, 2.25, { startedAt: now - 2.75 * HOUR, binding: true }),
      window('weekly', 'Weekly', 41, 76),
      window('weekly_scoped:opus', 'Opus weekly', 58, 76, { scope: 'Opus' }),
    ],
    { live: true, conversations: 4 },
  );
  const priya = seat('spare', 'Priya', [
    window('session', 'Session', 18, 4),
    window('weekly', 'Weekly', 33, 122),
  ]);
  // The session has plenty of room, but the week is at 100 %, so the two windows disagree about
  // whether this seat is usable.
  const jonas = seat('jonas', 'Jonas', [
    window('session', 'Session', 12, 1, { stale: true }),
    window('weekly', 'Weekly', 100, 29),
  ]);
  const home = seat('home', 'Home', [], { status: 'expired', conversations: 0 });
  const codex = seat(
    'codex',
    'Mira',
    [window('session', 'Session', 74, 1.3), window('weekly', 'Weekly', 18, 138)],
    { live: true },
  );
  state.providers = [
    {
      provider: 'claude',
      mode: 'manual',
      activeSeatId: mira.id,
      nextSeatId: priya.id,
      accounts: [
        { id: 'acme', label: 'Work', orgName: 'Lumerant Inc.', plan: 'Team', seats: [mira, priya, jonas] },
        { id: 'own', label: 'Personal', plan: 'Max 5x', seats: [home] },
      ],
    },
    {
      provider: 'codex',
      mode: 'auto',
      activeSeatId: codex.id,
      nextSeatId: null,
      accounts: [{ id: 'plus', label: 'Plus', plan: 'ChatGPT Plus', seats: [codex] }],
    },
  ];
  // The snapshots hold the same `windows` arrays as the live seats, not copies: a change made in
  // place shows in both.
  state.usage = [
    {
      provider: 'claude',
      providerIDs: ['anthropic'],
      planLabel: 'Team',
      windows: mira.windows,
      fetchedAt: now,
    },
    {
      provider: 'codex',
      providerIDs: ['openai'],
      planLabel: 'ChatGPT Plus',
      windows: codex.windows,
      fetchedAt: now - HOUR,
      extras: [{ label: 'Credits', value: '$12.40' }],
    },
  ];
  state.access.subscriptions.push({ id: 'mistral', label: 'Mistral', connected: false, shape: 'oauth-code' });
  state.access.outOfCredit.add('openai');
}
