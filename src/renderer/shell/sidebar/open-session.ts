/** Bringing a session before the user: one that has a window, and one that the box gives a window first. */
import { useCallback, useRef, useState } from 'react';
import type { Project, RailNode } from '../../../shared/workspace.ts';
import { boxApi } from '../../foundation/api.ts';
import { beginLanding } from '../../foundation/landing.ts';
import { useStore } from '../../foundation/store/store.ts';
import { BoxLeftError, messageOf } from '../../rules/failures.ts';
import { type Place, windowAt, windowPinId } from '../../rules/place.ts';
import { OPEN_SESSION_FAILED } from '../../rules/rail.ts';
import { showError, showFailure } from './notices.ts';
import { virtualNavKey } from './rail-groups.ts';

/** The box is told of a choice within the active project only. */
export function activateWindow(place: Place): void {
  const store = useStore.getState();
  if (place.project === store.activeProjectName) store.activateWindow(place).catch(showFailure);
  else store.setActive(place);
}

const isKnown = (place: Place): boolean => windowAt(useStore.getState().projects, place) !== null;

async function openSession(sessionId: string): Promise<void> {
  const land = beginLanding();
  const reply = await boxApi().sessionsMaterialize({ sessionId });
  if (!('project' in reply)) return showError(messageOf(reply) || OPEN_SESSION_FAILED);
  const place = { project: reply.project, window: reply.windowIndex };
  if (!isKnown(place)) await useStore.getState().refresh();
  if (!isKnown(place)) throw new Error(`no window ${windowPinId(place)}`);
  land(place);
}

export function useOpenVirtual() {
  /**
   * The navigation keys of the sessions being opened. A ref, because the state changes too late to stop a second click.
   */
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
    await openSession(node.sessionId).catch(error => {
      if (!(error instanceof BoxLeftError)) showError(OPEN_SESSION_FAILED);
    });
    show([...started.current].filter(other => other !== key));
  }, []);
  return { opening, openVirtual };
}
