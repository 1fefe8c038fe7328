// @vitest-environment happy-dom
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { createSidebarFrameHandler } from '../../src/renderer/foundation/store/status.ts';
import { useStore } from '../../src/renderer/foundation/store/store.ts';
import type { Project } from '../../src/shared/workspace.ts';
import { measure } from './measure.ts';

/** 500 sessions. Every fifth window is a bare terminal, of which only status frames tell. */
const projects: Project[] = Array.from({ length: 20 }, (_, p) => ({
  tmuxSession: `project-${p}`,
  defaultCwd: `/home/dev/project-${p}`,
  windows: Array.from({ length: 25 }, (_, index) => ({
    index,
    name: `session ${index}`,
    active: index === 0,
    paneCurrentPath: '',
    opencodeSessionId: index % 5 === 4 ? null : `chat-${p}-${index}`,
  })),
}));

/**
 * Makes an entry for each of the 500 windows. Between `true` and `false` only window 4 of
 * project-3 differs, and as 4 % 5 is 4, that is one of the bare terminals without a session id.
 */
const statusFrame = (running: boolean) =>
  projects.flatMap(({ tmuxSession, windows }) =>
    windows.map(({ index }) => ({
      session: tmuxSession,
      windowIndex: index,
      running: running && tmuxSession === 'project-3' && index === 4,
      subagents: 0,
    })),
  );

let redraws = 0;

function Row({ project, index }: { project: string; index: number }) {
  // Each selector gives a boolean, so a row has the same value as before when only other rows'
  // status has changed.
  const running = useStore(state => state.status[project]?.[index]?.running ?? false);
  const attention = useStore(state => state.status[project]?.[index]?.attention ?? false);
  redraws += 1;
  return (
    <li>
      {running && 'running'} {attention && 'waits'}
    </li>
  );
}

test('a frame that changes one of 500 sessions redraws one row, in under a millisecond', () => {
  const store = useStore.getState();
  store.applyProjects(projects);
  const root = createRoot(document.createElement('ul'));
  // React would otherwise draw later, and the count below would be read too early.
  flushSync(() =>
    root.render(
      projects.flatMap(({ tmuxSession, windows }) =>
        windows.map(({ index }) => (
          <Row key={`${tmuxSession}/${index}`} project={tmuxSession} index={index} />
        )),
      ),
    ),
  );
  expect(redraws).toBe(500);

  const handle = createSidebarFrameHandler(store);
  const batches = [statusFrame(false), statusFrame(true)];
  let round = 0;
  // Raises `round` before it applies anything, so the first call sees 1 and sets running, the
  // second sees 2 and clears it. Without this change of sides a repeated frame would alter nothing
  // and redraw no row. `flushSync` has the drawing done before the count is checked, and inside
  // the measured time.
  const toRedrawnRow = (apply: () => void) => () => {
    round += 1;
    redraws = 0;
    flushSync(apply);
    expect(redraws).toBe(1);
  };

  const streamFrame = () =>
    handle({ sub: 'running', sessionId: 'chat-7-3', payload: { running: round % 2 === 1 } });
  measure('stream frame, 500 sessions', 1, toRedrawnRow(streamFrame));
  measure(
    'status frame, 500 sessions',
    1,
    toRedrawnRow(() => store.applyStatusBatch(batches[round % 2]!)),
  );
  root.unmount();
});
