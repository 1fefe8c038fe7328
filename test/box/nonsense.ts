/** A box that now and then gets one value wrong in what it answers and tells, the same way for the same seed. */
import { createHash } from 'node:crypto';
import type { BusEnvelope } from '../../src/shared/events.ts';
import type { TestBox } from './box.ts';

const WRONG_VALUES = [null, undefined, {}, [], [null], { odd: {} }, '', '__proto__', -1, 1e21, true];
/** So often an answer or a frame is spoilt, and so often the way into it ends at each level. */
const SPOILT = 0.4;
const STOPS = 0.25;

/** By its name and not from one stream, because calls come in any order. */
function dice(name: string): () => number {
  let throws = 0;
  return () => createHash('md5').update(`${name} ${throws++}`).digest().readUInt32BE() / 2 ** 32;
}

function spoil(value: unknown, roll: () => number, path: string, note: (what: string) => void): unknown {
  const pick = <T>(from: readonly T[]) => from[Math.floor(roll() * from.length)];
  const key = typeof value === 'object' && value && roll() > STOPS ? pick(Object.keys(value)) : undefined;
  if (key === undefined) {
    const wrong = pick(WRONG_VALUES);
    note(`${path} = ${JSON.stringify(wrong)}`);
    return wrong;
  }
  const copy = Array.isArray(value) ? [...value] : { ...(value as object) };
  return Object.assign(copy, { [key]: spoil(Reflect.get(copy, key), roll, `${path}.${key}`, note) });
}

/** Until `stop` is called. `told` lists what was wrong so far. */
export function talkNonsense(box: TestBox, seed: string) {
  const told: string[] = [];
  const counts = new Map<string, number>();
  const perhapsSpoil = (what: string, value: unknown) => {
    counts.set(what, (counts.get(what) ?? 0) + 1);
    const roll = dice(`${seed} ${what} ${counts.get(what)}`);
    return roll() < SPOILT ? spoil(value, roll, what, line => told.push(line)) : value;
  };

  const { run } = box;
  const { deliver } = box.core;
  box.run = async (call, answer) => {
    const reply = await run.call(box, call, answer);
    if (reply?.status !== 200 || typeof reply.body !== 'string') return reply;
    const sent = JSON.parse(reply.body);
    const isCall = !call.channel.includes(' /');
    const body = isCall
      ? { result: perhapsSpoil(call.channel, sent.result) }
      : perhapsSpoil(call.channel, sent);
    return { ...reply, body: JSON.stringify(body ?? null) };
  };
  box.core.deliver = frame => {
    const { kind, sub, payload } = frame as { kind: string; sub?: string; payload?: unknown };
    deliver({ ...frame, payload: perhapsSpoil(sub ?? kind, payload) } as BusEnvelope);
  };

  const stop = () => {
    box.run = run;
    box.core.deliver = deliver;
  };
  return { told, stop };
}
