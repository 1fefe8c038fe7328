/** What a call shows, and what the box's frames do to it. */
import { recordOf } from '../../shared/records.ts';
import { numOrNull, textIn } from '../rules/values.ts';

type CallStatus =
  'connecting' | 'listening' | 'working' | 'confirm' | 'parked' | 'reconnecting' | 'disconnected' | 'dropped';

interface Line {
  role: 'user' | 'cto';
  text: string;
}

export interface CallState {
  status: CallStatus;
  transcript: Line[];
  /** The tool that the CTO is using. */
  working: string | null;
  /** What waits for the user's spoken go-ahead. */
  confirm: { id: string; tool: string; preview: string } | null;
  /** The microphone is meant to be open. */
  listening: boolean;
  /** In US dollars. */
  spend: number;
  error: string | null;
  /** Only the first configuration of a call counts. */
  configSeen: boolean;
  /** The line has gone, and nothing brings it back: all that is left is to hang up. */
  ended: boolean;
}

export const NEW_CALL: CallState = {
  status: 'connecting',
  transcript: [],
  working: null,
  confirm: null,
  listening: true,
  spend: 0,
  error: null,
  configSeen: false,
  ended: false,
};

const RECONNECTING = { status: 'reconnecting', error: 'Call dropped — reconnecting…' } as const;

export const NO_MICROPHONE = 'Microphone unavailable.';

/** What the box has said last may be why it has ended the call. What the page has said can't be. */
export function endOf({ error }: CallState): Partial<CallState> {
  const reason = error === RECONNECTING.error || error === NO_MICROPHONE ? null : error;
  return { status: 'disconnected', listening: false, ended: true, error: reason ?? 'Call dropped.' };
}

const STATES = new Map<unknown, Partial<CallState>>([
  ['live', { status: 'listening', error: null }],
  ['parked', { status: 'parked', working: null }],
  ['reconnecting', RECONNECTING],
  ['connecting', { status: 'connecting' }],
  ['dropped', { status: 'dropped' }],
]);

function withDelta(lines: Line[], role: Line['role'], delta: string): Line[] {
  const last = lines.at(-1);
  return last?.role === role
    ? lines.with(-1, { role, text: last.text + delta })
    : [...lines, { role, text: delta }];
}

/** Null for a frame that changes nothing. */
export function changeBy(frame: Record<string, unknown>, held: CallState): Partial<CallState> | null {
  const text = (field: string) => textIn(frame[field]);
  const trouble = (fallback: string) => text('error') || text('reason') || fallback;
  switch (frame.type) {
    case 'config':
      if (held.configSeen) return null;
      // It never opens a microphone that the user has closed.
      return { configSeen: true, listening: held.listening && recordOf(frame.cto).alwaysListening === true };
    case 'state':
      if (frame.state === 'dropped' && held.error === RECONNECTING.error)
        return { status: 'dropped', error: 'Call dropped.' };
      return STATES.get(frame.state) ?? { status: 'disconnected' };
    case 'connstate':
      if (frame.state === 'reconnecting') return RECONNECTING;
      return frame.state === 'dropped' ? { status: 'dropped', error: trouble('Call dropped.') } : null;
    case 'transcript':
      return {
        transcript: withDelta(held.transcript, frame.role === 'user' ? 'user' : 'cto', text('delta')),
      };
    case 'working':
      return { status: 'working', working: text('tool') };
    case 'confirm':
      return { status: 'confirm', confirm: { id: text('id'), tool: text('tool'), preview: text('preview') } };
    case 'confirm-resolved':
      return { status: 'listening', confirm: null };
    case 'cost':
      return { spend: numOrNull(frame.usd) ?? 0 };
    case 'error':
      return { error: trouble('Call error.') };
    case 'dropped':
      return { status: 'dropped', error: trouble('Call dropped.') };
    default:
      return null;
  }
}
