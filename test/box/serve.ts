/** `npm run box`: a box to try the client with, and keys to play its misfortunes by hand. */
import { emitKeypressEvents } from 'node:readline';
import { parseArgs } from 'node:util';
import type { CtoSettings } from '../../src/shared/cto-details.ts';
import { fireDue } from './agents/routine-runs.ts';
import { CUES } from './agents/unscripted.ts';
import { type Fixture, startBox, type TestBox } from './box.ts';
import { hardConversation } from './cto-conversation-fixture.ts';
import { ctoToClear, quietCto, thriftyCto } from './cto-fixtures.ts';
import { askingForYou, flood, longTranscript, manySessions, small, workday } from './fixtures.ts';
import { manyRoutines, withRoutines } from './routines-fixture.ts';
import { tightPlans } from './seats.ts';
import { specialFiles } from './special-files.ts';

/**
 * The keys are the values that `--fixture` takes, and the help text lists them from here, so a new
 * entry needs no other change.
 */
const FIXTURES: Record<string, Fixture> = {
  // The call inside reaches the imported function and not this method, because a shorthand method
  // does not bind its own name.
  workday(agents) {
    workday(agents);
    withRoutines(agents);
  },
  small,
  // Leaves the state as the box starts with it.
  empty() {},
  routines: withRoutines,
  'many-routines': manyRoutines(200),
  seats: tightPlans,
  cto: ctoToClear,
  'quiet-cto': quietCto,
  budget: thriftyCto,
  asking: askingForYou,
  many: manySessions(500),
  long: longTranscript(10_000),
  files: specialFiles,
  'cto-hard': hardConversation,
};

/**
 * Parsing is strict by default, so an unknown option throws here before any help is printed. Port
 * and pace arrive as strings and are converted when the box starts.
 */
const { values } = parseArgs({
  options: {
    fixture: { type: 'string', default: 'workday' },
    port: { type: 'string' },
    pace: { type: 'string', default: '1' },
    old: { type: 'boolean', default: false },
    'cross-origin': { type: 'boolean', default: false },
    help: { type: 'boolean', default: false },
  },
});

const fixture = FIXTURES[values.fixture];
// An unknown fixture name prints the same help as `--help` but exits with 1, so that a calling
// script notices the mistake. Past this block `fixture` is defined.
if (values.help || !fixture) {
  console.log(`npm run box -- [options]
  --fixture=${Object.keys(FIXTURES).join('|')}   what is on the box (workday)
  --port=4000       its port (any free one)
  --pace=1          how fast agents work; 0.2 is five times as fast
  --old             a box from before capabilities and the CTO
  --cross-origin    sends cross-origin headers, for a page in an ordinary browser`);
  process.exit(values.help ? 0 : 1);
}

/**
 * Without `--port` the property is left out altogether instead of being passed as NaN.
 */
const box = await startBox({
  fixture,
  ...(values.port && { port: Number(values.port) }),
  pace: Number(values.pace),
  old: values.old,
  crossOrigin: values['cross-origin'],
  reusableCode: true,
});

/**
 * Remembers which way the `o` key goes next.
 */
let offline = false;
const KEYS: Record<string, [what: string, act: (box: TestBox) => unknown]> = {
  d: ['drop the event sockets', () => box.dropSockets()],
  s: ['let them fall silent', () => box.silenceSockets()],
  o: [
    'go offline, come back',
    () => {
      // Flipped before it is read: the first press makes it true and goes offline, the second
      // makes it false and comes back.
      offline = !offline;
      return offline ? box.goOffline() : box.comeBack();
    },
  ],
  r: ['restart with a new epoch', () => box.restart()],
  t: ['take all tokens away', () => box.revokeTokens()],
  u: ['offer an update', () => box.upkeep.offer('1.1.0')],
  m: ['start a major upgrade', () => box.upkeep.play()],
  f: ['fail the upgrade', () => box.upkeep.fail()],
  l: ['flood the next reply: 200 pieces a second', () => box.script(flood(20))],
  n: [
    'send a notification',
    () =>
      box.push({ kind: 'desktopNotify', payload: { title: 'Staging', body: 'The migration is through.' } }),
  ],
  x: ["use up the first seat's limit", () => box.limits.use(100)],
  z: ['let that limit reset', () => box.limits.reset()],
  q: ['quit', () => process.exit()],
};

console.log(`Address:      ${box.url}
Pairing code: ${box.pairingCode}

A prompt that mentions one of these words gets a special answer:
${CUES.map(([, words, what]) => `  ${words.padEnd(27)} ${what}`).join('\n')}`);

// Raw mode exists only on a terminal. With piped input the box runs on without keys.
if (process.stdin.isTTY) {
  console.log(
    `\nKeys:\n${Object.entries(KEYS)
      .map(([key, [what]]) => `  ${key}  ${what}`)
      .join('\n')}`,
  );
  // Without this call the stream emits raw data only, and the `keypress` listener below would
  // never run.
  emitKeypressEvents(process.stdin);
  // Keys arrive one by one without Enter, but the terminal no longer turns Ctrl+C into a signal.
  // The listener has to provide the way out.
  process.stdin.setRawMode(true);
  process.stdin.on('keypress', (_, { name, ctrl }: { name?: string; ctrl?: boolean }) => {
    // Every combination with Ctrl counts as `q`, which keeps Ctrl+C working. A key without a name
    // looks up the empty string, finds no entry and is ignored.
    const key = KEYS[ctrl ? 'q' : (name ?? '')];
    if (!key) return;
    // Printed before the action runs, since `q` ends the process and nothing after it would
    // appear.
    console.log(`› ${key[0]}`);
    key[1](box);
  });
}

// With a key the composers offer their microphone.
box.state.config.groqApiKey ??= 'simulated';

// Its CTO is at work and plans for the night, so the settings have to say that.
const ctoSettings: CtoSettings = {
  ctoEnabled: true,
  ctoTier: 'high',
  ctoOvernight: true,
  ctoAutonomyThreshold: 0.7,
};
// Overwrites these four settings whatever the fixture chose, and leaves the rest of the
// configuration as it is.
Object.assign(box.state.config, ctoSettings);

// Not in the fixtures, since tests find their sessions by name.
box.state.config.autoRenameSessions = true;
// Called once, after all the changes to the configuration above, so that it covers them together.
box.core.configChanged();

// The working day goes on: what the fixture holds still is let go, and somebody keeps asking for more.
setTimeout(() => {
  box.release('backfill');
  box.release('csv-export');
  box.release('routines');
  box.release('cto');
}, 20_000);
setInterval(() => fireDue(box.agents), 20_000);
setInterval(() => {
  // Looked up anew each minute, because the session may be missing in other fixtures or renamed.
  // While it is running the round is skipped, so prompts do not pile up.
  const csv = [...box.state.sessions.values()].find(({ title }) => title === 'Add CSV export');
  if (csv && !csv.running) box.agents.ask(csv, 'Go on with the next part of the export, in a long report.');
}, 60_000);
