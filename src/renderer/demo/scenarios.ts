/** What each scenario answers otherwise than the others. */
import type { ProviderModel } from '../../shared/chat.ts';
import type { Message } from '../../shared/transcript.ts';
import { demoMessages, previewArtifactsImageMessage } from './fixtures/conversation.ts';
import { EXPLORER_BRANCH, explorerTranscript, explorerWorld } from './fixtures/explorer.ts';
import { demoActiveSessionId, demoBranch, demoModels, demoWorld } from './fixtures/workspace.ts';
import type { World } from './fixtures/world.ts';
import {
  analyticsChatMessages,
  routineRunMessages,
  routinesExtraModels,
  routinesWorkspace,
} from './routines/chats.ts';
import type { DemoState } from './states.ts';

/**
 * What the demo answers in one state. A scenario names only what differs, and scenarioOf fills in
 * the rest.
 */
interface Scenario extends World {
  branch: string;
  models: ProviderModel[];
  transcript: (sessionId: string) => Message[];
  versions: { client: string; box: string; minClient: string };
}

/** Who names no session means the one in front. */
export const ofActive = <T>(sessionId: string | undefined, list: T[]): T[] =>
  !sessionId || sessionId === demoActiveSessionId ? list : [];

/**
 * With minClient at 0.0.0 and equal versions on both sides. The version scenarios each change one
 * number of these.
 */
const VERSIONS = { client: '0.0.13', box: '0.0.13', minClient: '0.0.0' };

/**
 * The base under every state; it has to be complete, as the differences are partial.
 */
const FULL: Scenario = {
  ...demoWorld,
  branch: demoBranch,
  models: demoModels,
  transcript: sessionId => ofActive(sessionId, demoMessages),
  versions: VERSIONS,
};

/**
 * The messages are built once, when this module loads, and filtered by session at each call. A
 * session without messages gets an empty list.
 */
const routines = (messages: Message[]): Partial<Scenario> => ({
  ...routinesWorkspace,
  models: [...demoModels, ...routinesExtraModels],
  transcript: sessionId => messages.filter(({ info }) => info.sessionID === sessionId),
});

/**
 * A state without an entry, such as "stream", answers exactly as "full" does.
 */
const DIFFERENCES: Partial<Record<DemoState, Partial<Scenario>>> = {
  empty: { projects: [] },
  'version-skew': { versions: { ...VERSIONS, minClient: '0.1.0' } },
  incompatible: { versions: { ...VERSIONS, box: '1.0.0' } },
  'server-update': { versions: { ...VERSIONS, box: '0.0.10' } },
  artifacts: {
    transcript: sessionId => ofActive(sessionId, [...demoMessages, previewArtifactsImageMessage]),
  },
  routines: routines(routineRunMessages()),
  'routines-chat': routines([...routineRunMessages(), ...analyticsChatMessages()]),
  explorer: {
    ...explorerWorld,
    branch: EXPLORER_BRANCH,
    transcript: explorerTranscript,
    versions: { ...VERSIONS, client: '1.0.0', box: '1.0.0' },
  },
};

/**
 * The merge is shallow: a difference replaces a whole property. That is why entries above spread
 * VERSIONS again and "artifacts" repeats demoMessages before its own addition.
 */
export const scenarioOf = (state: DemoState): Scenario => ({ ...FULL, ...DIFFERENCES[state] });
