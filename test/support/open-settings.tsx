/*
 * Renders the settings and the toasts into the test's DOM, against a freshly started box reached
 * over HTTP and a real WebSocket. The store outlives a single render, so leftovers are reset
 * first, then it is filled from the box and kept current by sync deltas. A later change on the box
 * reaches the open view by that same path.
 */
import { cleanup, render } from '@testing-library/react';
import { expect, onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import { forgetBox, installHttpTransport } from '../../src/renderer/box/pairing.ts';
import { boxApi } from '../../src/renderer/foundation/api.ts';
import type { SettingsSection } from '../../src/renderer/foundation/page-events.ts';
import { useStore } from '../../src/renderer/foundation/store/store.ts';
import { Settings, type SettingsProps } from '../../src/renderer/settings/settings.tsx';
import { GlobalToasts } from '../../src/renderer/shell/global-toasts.tsx';
import { startBox, type TestBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';

/** The settings with their toasts, on a real line to a box of their own. `prepare` runs before they open. */
export async function openSettings(
  initialSection: SettingsSection,
  prepare?: (box: TestBox) => unknown,
  more?: Partial<SettingsProps>,
) {
  vi.stubGlobal('WebSocket', WebSocket);
  const box = await startBox({ fixture: workday, crossOrigin: true });
  const { serverUrl, boxToken } = box.pair();
  useStore.setState({ appToasts: [], opencodeRestartNeeded: false });
  installHttpTransport({ brelo_server: serverUrl, brelo_token: boxToken });
  const stop = boxApi().onSyncDelta(payload => {
    if (!('resync' in payload)) useStore.getState().applySyncPayload(payload);
  });
  await useStore.getState().refresh();
  // Until the box counts this listener, a change it announces could go out unheard.
  await vi.waitFor(() => expect(box.listeners).toBe(1));
  onTestFinished(async () => {
    cleanup();
    // Teardown waits for over 100 ms of quiet, counted from its own start or the last call,
    // whichever is later. Begun at 1000 with a last call at 1040, it goes on after 1140.
    const now = Date.now();
    // The test's DOM complains loudly of every read that is cut off.
    await vi.waitFor(() => expect(Date.now() - Math.max(now, box.calls.at(-1)!.at)).toBeGreaterThan(100));
    stop();
    forgetBox();
    await box.stop();
  });

  // Not awaited: only what `prepare` does synchronously is sure to come before the render.
  prepare?.(box);
  const props = {
    onClose: vi.fn(),
    onUpdateServer: vi.fn(),
    onUpdateDesktop: vi.fn(),
    onUpdateTool: vi.fn(),
    onShowWhatsNew: vi.fn(),
  };
  render(
    <>
      <Settings initialSection={initialSection} busy={false} desktopRestarting={false} {...props} {...more} />
      <GlobalToasts />
    </>,
  );
  return { box, ...props };
}

/** As from another device. */
export function changeElsewhere(box: TestBox, patch: TestBox['state']['config']): void {
  box.state.config = { ...box.state.config, ...patch };
  box.core.configChanged();
}
