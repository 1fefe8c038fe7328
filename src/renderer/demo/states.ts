/** The demo's scenarios, each of which opens the window in a state of its own, and what some of them show. */
import type { ArtifactItem } from '../../shared/box-services.ts';

const DEMO_STATES = [
  'full',
  'empty',
  'version-skew',
  'reconnecting',
  'incompatible',
  'update-failed',
  'server-update',
  'upgrade-failed',
  'stream',
  'artifacts',
  'routines',
  'routines-chat',
  'explorer',
  'background',
] as const;
export type DemoState = (typeof DEMO_STATES)[number];

/** What the page's address asks for with "state". */
export const pickDemoState = (query: URLSearchParams): DemoState =>
  DEMO_STATES.find(state => state === query.get('state')) ?? 'full';

/** The moment at which the demo stands still. */
export const DEMO_T0 = 1_700_000_000_000;

export const DEMO_HOME = '/home/dev';
/** The repository that the "explorer" scenario works in. */
export const DEMO_EXPLORER_CWD = `${DEMO_HOME}/projects/brelo/fix-peek-range`;

/** Stands for every picture of the demo, in a grey that shows on both palettes. */
export const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360" fill="gray">
<rect width="640" height="360" opacity=".2"/><circle cx="320" cy="180" r="120" opacity=".4"/></svg>`;

export const PREVIEW_IMAGE: ArtifactItem = {
  id: 'prt_preview_img',
  kind: 'image',
  origin: 'user',
  label: 'Screenshot 2026-08-05 at 10.45.17.png',
  href: `data:image/svg+xml;base64,${btoa(PICTURE)}`,
  mime: 'image/svg+xml',
  at: DEMO_T0 - 45_000,
  messageId: 'msg_preview_img',
};

/** A note in the demo's repository, at docs/peek-scope.md. */
export const PEEK_SCOPE_MD = `# One scope for peek and download

Peek and download now follow the same rule: any regular file inside the user's
home folder may be read. Before, a file outside the project could be downloaded
but not looked at, which nobody expected.

## Rules

- The path is resolved first, links included, and must then lie inside home.
- Folders, sockets and devices are refused.
- A range that begins behind the end of the file is answered with 416.

| Route | Before | After |
| --- | --- | --- |
| \`/api/peek\` | the session's project | the home folder |
| \`/api/download\` | any path | the home folder |

> Both routes ask the same function: [peek.mjs, line 28](../src/server/peek.mjs#L28).
`;
