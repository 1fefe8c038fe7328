/** Bringing a session before the user: one that has a window, and one that the box gives a window first. */
import { useCallback, useRef, useState } from 'react';
import type { Project, RailNode } from '../../../shared/workspace.ts';
import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { messageOf } from '../../rules/failures.ts';
import { OPEN_SESSION_FAILED, resolvePin, windowPinId } from '../../rules/rail.ts';
import { showError, showFailure } from './notices.ts';
import { virtualNavKey } from './rail-groups.ts';

/** The box is told of a choice within the active project only. */
export function activateWindow(project: string, windowIndex: number): void {
  const store = useStore.getState();
  if (project === store.activeProjectName) store.activateWindow(project, windowIndex).catch(showFailure);
  else store.setActive(project, windowIndex);
}

const isKnown = (project: string, windowIndex: number): boolean =>
  resolvePin(useStore.getState().projects, windowPinId(project, windowIndex)) !== null;

async function openSession(sessionId: string): Promise<void> {
  const reply = await boxApi().sessionsMaterialize({ sessionId });
  if (!('project' in reply)) return showError(messageOf(reply) || OPEN_SESSION_FAILED);
  const { project, windowIndex } = reply;
  if (!isKnown(project, windowIndex)) await useStore.getState().refresh();
  if (!isKnown(project, windowIndex)) throw new Error(`no window ${windowIndex} in ${project}`);
  activateWindow(project, windowIndex);
}

export function useOpenVirtual() {
  /** Navigation keys. The reference answers at once, where the state would let a second click through. */
  const started = useRef<ReadonlySet<string>>(new Set());
  const [opening, setOpening] = useState(started.current);

  const openVirtual = useCallback(async (project: Project, node: RailNode) => {
    const key = virtualNavKey(project.tmuxSession, node);
    if (!node.sessionId || started.current.has(key)) return;
    const show = (keys: Iterable<string>) => {
      started.current = new Set(keys);
      setOpening(started.current);
    };
    show([...started.current, key]);
    await openSession(node.sessionId).catch(() => showError(OPEN_SESSION_FAILED));
    show([...started.current].filter(other => other !== key));
  }, []);
  return { opening, openVirtual };
}
