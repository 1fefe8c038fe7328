import type { ProviderView, Seat, UsageWindow } from '../../src/shared/box-services.ts';

export const NOON = new Date(2025, 5, 4, 12).getTime();

const KINDS: Record<string, Pick<UsageWindow, 'kind' | 'label' | 'scope'> & { hours: number }> = {
  s: { kind: 'session', label: '5h', hours: 2 },
  w: { kind: 'weekly', label: 'week', hours: 9 },
  o: { kind: 'weekly_scoped:opus', label: 'Opus', scope: 'Opus', hours: 9 },
};

/** "s40 w100~ o30-": the short, the weekly and a model's own window with their use. ~ is stale, - not active, @3 resets in 3 hours. */
export const windows = (text: string): UsageWindow[] =>
  [...text.matchAll(/([swo])(\d+)([~-]?)(?:@(\d+))?/g)].map(([, letter, pct, mark, hoursLeft]) => {
    const { hours, ...kind } = KINDS[letter!]!;
    const resetsAt = NOON + Number(hoursLeft ?? hours) * 3_600_000;
    return { ...kind, pct: Number(pct), tone: 'box', resetsAt, stale: mark === '~', active: mark !== '-' };
  });

/** "Pro: s40, s10 expired | Team: s90": accounts by their plans. The seats are a, b, c and so on; a is live and active. */
export function providerView(text: string, more: Partial<ProviderView> = {}): ProviderView {
  const ids = [...'abcdefgh'];
  const seat = (words: string): Seat => {
    const id = ids.shift()!;
    return {
      id,
      label: id,
      live: id === 'a',
      status: words.includes('expired') ? 'expired' : 'ok',
      windows: windows(words),
    };
  };
  const accounts = text.split(' | ').map(account => {
    const [plan = '', seats = ''] = account.split(': ');
    return { id: plan, label: plan, plan, seats: seats.split(',').map(seat) };
  });
  return { provider: 'claude', mode: 'auto', activeSeatId: 'a', nextSeatId: null, accounts, ...more };
}
