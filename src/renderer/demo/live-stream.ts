/** The "stream" scenario: a turn that somebody outside the page moves on, through the page's real stream handling. */
import type { Stop } from '../../shared/bridge.ts';
import type { FramePayloads } from '../../shared/events.ts';
import type { Message } from '../../shared/transcript.ts';
import { lastMeasurement, onMeasurement } from '../stream/latency.ts';
import { demoMessages } from './fixtures/conversation.ts';
import { demoActiveSessionId } from './fixtures/workspace.ts';

const DEMO_STREAM_TOTAL = 60;
/**
 * Steps out of the total above. They have to rise, or a later phase would take back parts that are
 * already shown.
 */
const DEMO_STREAM_PHASES = [
  { name: 'early', step: 14 },
  { name: 'mid', step: 26 },
  { name: 'late', step: 34 },
];
/**
 * These must match the part ids in `demoMessages`. A part of the unfinished message that isn't
 * listed here is never shown.
 */
const DEMO_STREAM_REVEAL_ORDER = ['reasoning', 'text', 'todo', 'read', 'edit', 'bash', 'step_finish'].map(
  name => `prt_a1_${name}`,
);

type Envelope = FramePayloads['stream'];

/**
 * A user's message never counts as unfinished, even without a completion time.
 */
const isUnfinished = ({ info }: Message): boolean => info.role === 'assistant' && !info.time?.completed;

function revealedTranscript(step: number): Message[] {
  // With seven names, step 14 of 60 gives 1.63, rounded to 2 parts: reasoning and text. Step 26
  // gives 3 and step 34 gives 4, so the edit and what follows it stay hidden.
  const shown = DEMO_STREAM_REVEAL_ORDER.slice(
    0,
    Math.round((step / DEMO_STREAM_TOTAL) * DEMO_STREAM_REVEAL_ORDER.length),
  );
  // Filters a copy, because `demoMessages` is shared and later phases need the full list of parts.
  return demoMessages.map(message =>
    isUnfinished(message)
      ? { ...message, parts: message.parts.filter(({ id }) => shown.includes(id)) }
      : message,
  );
}

/**
 * Needs an unfinished message with a text part in the fixtures; without one it throws.
 */
function buildStreamAdvanceEnvelopes(sessionId: string): Envelope[] {
  const {
    id: partID,
    messageID,
    text,
  } = demoMessages.find(isUnfinished)!.parts.find(part => part.type === 'text')!;
  return [
    { sessionId, sub: 'messageChanged', payload: { messageID } },
    { sessionId, sub: 'flush', payload: { messageID, partID, field: 'text', text } },
    { sessionId, sub: 'running', payload: { running: false } },
    { sessionId, sub: 'turnComplete', payload: { complete: false, running: false } },
  ];
}

export function createLiveStream() {
  const listeners = new Set<(envelope: Envelope) => void>();
  // An index into the phases, not a step.
  let phase = 0;
  let served = false;

  const control = {
    steps: DEMO_STREAM_PHASES.length,
    get phase() {
      return DEMO_STREAM_PHASES[phase]!.name;
    },
    get pending() {
      return phase > 0;
    },
    /** The page has read the unfinished message since the last move. */
    get served() {
      return served;
    },
    get latency() {
      return lastMeasurement();
    },
    advance(): void {
      // In the last phase a further call changes nothing and sends nothing.
      if (phase + 1 === DEMO_STREAM_PHASES.length) return;
      phase += 1;
      // Phase and flag are set before anything is sent, so a listener that reads the message at
      // once gets the new parts and is counted as served.
      served = false;
      for (const envelope of buildStreamAdvanceEnvelopes(demoActiveSessionId))
        for (const listener of listeners) listener(envelope);
    },
  };
  // Global, so that a script outside the modules can drive the turn. A second stream would take
  // over the name.
  Object.assign(globalThis, { __breloDemoStream: control });
  onMeasurement(({ path, ms }) => console.log(`[demo first-token-latency] ${path}: ${ms.toFixed(2)} ms`));

  return {
    transcript: () => revealedTranscript(DEMO_STREAM_PHASES[phase]!.step),
    noteRead(message: Message): void {
      // Once true it stays so until the next move; reading a finished message doesn't clear it.
      served ||= isUnfinished(message);
    },
    subscribe(listener: (envelope: Envelope) => void): Stop {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
