/** The projects and chats around the routines, with the two transcripts that tell of one. */
import type { Message, MessageInfo, TextPart, ToolPart } from '../../../shared/transcript.ts';
import { model } from '../fixtures/workspace.ts';
import { type DemoChat, quietChat, worldOf } from '../fixtures/world.ts';
import {
  at,
  BASELINES,
  DIGEST_ID,
  DIGEST_PROMPT,
  DIGEST_REPORT,
  folderOf,
  MEMORY_NOW,
  minutesAgo,
  ROUTINES_ACTIVE_SESSION,
  ROUTINES_T0,
  TO_IGNORE,
} from './fixtures.ts';

/**
 * Keyed by project name, and the order of the keys is the order in which the projects are handed
 * on. A project without chats keeps its entry, so that it is still part of the workspace.
 */
const CHATS: Record<string, DemoChat[]> = {
  tesko: [
    quietChat(ROUTINES_ACTIVE_SESSION, 'Analytics review', 6, { active: true }),
    quietChat('ses_routines_onboarding', 'Onboarding emails', 120),
  ],
  'vorrel-ui': [
    quietChat('ses_routines_billing', 'Deploy new billing service', 2),
    quietChat('ses_routines_500s', 'Investigate 500s in /api', 8),
    quietChat('ses_routines_auth', 'Refactor auth middleware', 1440),
  ],
  lumerant: [quietChat('ses_routines_csv', 'Add CSV export', 14)],
  marketing: [],
};

/**
 * Each entry becomes a name, its folder and its chats. The folder comes from the same `folderOf`
 * that the routines use, so both point to the same directory for a project.
 */
export const routinesWorkspace = worldOf(
  Object.entries(CHATS).map(([project, chats]) => [project, folderOf(project), chats]),
  ROUTINES_T0,
);

export const routinesSessionList = routinesWorkspace.sessions;

/**
 * The model that the digest routine is set to and that its run's transcript names. The routine's
 * variant, "medium", is among those listed.
 */
export const routinesExtraModels = [
  model('claude-sonnet-5-5', 'Sonnet 5.5', { variants: [{ id: 'low' }, { id: 'medium' }, { id: 'high' }] }),
];

/**
 * Both in milliseconds since the epoch, as `at` and `minutesAgo` give them.
 */
type Span = { start: number; end: number };

/** A part whose `id` is still only its ending. */
type Piece = Omit<TextPart, 'messageID'> | Omit<ToolPart, 'messageID'>;

/**
 * The id is fixed, so a message can hold one such piece; two would end up with the same part id.
 */
const text = (text: string): Piece => ({ id: 'text', type: 'text', text });

/**
 * The state is always "completed", which is why an output and both ends of the time have to be
 * given.
 */
const call = (
  id: string,
  tool: string,
  title: string,
  input: Record<string, unknown>,
  output: string,
  time: Span,
): Piece => ({
  id,
  type: 'tool',
  tool,
  state: { status: 'completed', title, input, output, time },
});

/**
 * Binds a session and a model once, so that the messages of a transcript can't disagree about
 * them. Only the agent's messages carry the model.
 */
function writer(sessionID: string, modelID: string) {
  // Part ids are made unique by the message's id: piece "t1" of "msg_ra1" becomes "msg_ra1_t1".
  // Within one message the pieces still need different ids.
  const message = (info: Omit<MessageInfo, 'sessionID'>, pieces: Piece[]): Message => ({
    info: { ...info, sessionID },
    parts: pieces.map(piece => ({ ...piece, id: `${info.id}_${piece.id}`, messageID: info.id })),
  });
  return {
    user: (id: string, created: number, said: string) =>
      message({ id, role: 'user', time: { created } }, [text(said)]),
    // `completed` is required, so these messages always read as finished, unlike the turn of the
    // "stream" scenario.
    agent: (id: string, created: number, completed: number, pieces: Piece[]) =>
      message(
        { id, role: 'assistant', time: { created, completed }, modelID, providerID: 'anthropic' },
        pieces,
      ),
  };
}

/**
 * The transcript behind run 23 of the digest. It shares the session id, start and end with that
 * run in `initialRuns`, and the prompt and report are the same constants, so a change to the run's
 * times or session has to be made here too.
 */
export function routineRunMessages(): Message[] {
  const { user, agent } = writer('ses_run_digest_thu30', 'claude-sonnet-5-5');
  // One span serves the skill and all three shell calls. It ends before `filing` begins, which
  // keeps the report last in time as well as in order.
  const looking = { start: at('10-30 09:02'), end: at('10-30 09:03') };
  const filing = { start: at('10-30 09:04'), end: at('10-30 09:04:14') };
  // The description is used twice, as the title of the call and within its input.
  const shell = (id: string, command: string, description: string, output: string) =>
    call(id, 'bash', description, { command, description }, output, looking);
  return [
    user('msg_ru1', at('10-30 09:02'), DIGEST_PROMPT),
    agent('msg_ra1', at('10-30 09:02:05'), filing.end, [
      call(
        't1',
        'skill',
        'posthog-digest',
        { name: 'posthog-digest' },
        'Loaded the skill posthog-digest.',
        looking,
      ),
      shell(
        't2',
        'digest query signups,activation --day yesterday',
        'Signups and activation',
        'signups     437\nactivation  33%',
      ),
      shell(
        't3',
        'digest query errors --by browser --days 7',
        'Errors by browser over 7 days',
        'Safari  251 (usual: 35)\nothers   88',
      ),
      shell(
        't4',
        'git log --oneline --since=2025-10-28',
        'What went out since Tuesday',
        '9f3a1c2 Check the workspace name while typing\n…',
      ),
      text(
        'Signups are within their range, but activation is not. The whole drop is on Safari and begins with v2.14.0, which changed how the workspace form checks its name.',
      ),
      call(
        'report',
        'routine_report',
        'Report filed',
        { ...DIGEST_REPORT, memory: MEMORY_NOW },
        'Report filed. Memory updated.',
        filing,
      ),
    ]),
  ];
}

/**
 * The chat in which the digest routine was asked for. Its times count back from the fixed morning:
 * 40 minutes before 10:01 is 9:21, and the request for a routine comes at 9:53.
 */
export function analyticsChatMessages(): Message[] {
  const { user, agent } = writer(ROUTINES_ACTIVE_SESSION, 'claude-opus-4-7');
  const name = 'Daily analytics digest';
  // Minute 0 of hour 9, Monday to Friday. It repeats the digest's schedule in `initialRoutines`,
  // as the name above repeats its name, so they have to be changed together.
  const cron = '0 9 * * 1-5';
  // What the routine starts out with: the baselines and what to ignore, without the "Watching"
  // notes that `MEMORY_NOW` also holds.
  const memory = [...BASELINES, TO_IGNORE].join('\n');
  return [
    user('msg_ac_u0', minutesAgo(40), "Give me yesterday's analytics at a glance."),
    agent('msg_ac_a1', minutesAgo(39), minutesAgo(38), [
      text('Yesterday had 437 signups, 38% activation and 118 errors. Nothing is unusual.'),
    ]),
    user('msg_ac_u1', minutesAgo(8), 'Do this every weekday at 9, and only tell me when something is off.'),
    agent('msg_ac_a2', minutesAgo(7), minutesAgo(6), [
      text(
        'I made this a routine. It starts from a clean session, compares with what it remembers, and tells you only about a move of more than 10% or a new error.',
      ),
      call(
        'create',
        'routine_create',
        name,
        { name, prompt: DIGEST_PROMPT, cron, access: 'read', notify: 'findings', icon: 'chart', memory },
        `Created the routine "${name}". Id ${DIGEST_ID}, ${cron} (box time). Each run starts a fresh session, and its results appear on the Routines page.`,
        { start: minutesAgo(7), end: minutesAgo(6) },
      ),
    ]),
  ];
}
