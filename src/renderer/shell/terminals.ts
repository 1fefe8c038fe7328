/**
 * The terminals that the user has opened. One belongs to its window's chat session: it goes where that goes, stays when
 * a new session takes over, and ends with the window. A window without a session is itself a terminal of the box's
 * multiplexer. Ours only looks at it, and looks anew where the window has gone.
 */
import { createStore } from 'zustand/vanilla';
import { readJson, writeJson } from '../foundation/page-storage.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { newId } from '../rules/ids.ts';
import { isEqual } from '../rules/keep-same.ts';
import { type ListedWindow, placeOf, samePlace, windowPinId } from '../rules/place.ts';
import { isObj } from '../rules/values.ts';
import type { WindowChange } from '../rules/window-changes.ts';
import { modeIdOf } from './modes.ts';

/** By the name that each terminal has on the box, which never changes: a chat session's id, or a window's pin id. */
type TerminalOwners = Readonly<Record<string, string>>;

interface TerminalMount {
  owner: string;
  /** "terminal", or the id of the agent that runs in it. */
  modeId: string;
  cwd: string;
  /** The multiplexer's window that it is to show. */
  tmuxTarget: string | undefined;
  /** From an earlier start of the client. */
  isOld: boolean;
}

export const ownerOf = (shown: ListedWindow): string =>
  shown.window.opencodeSessionId ?? windowPinId(placeOf(shown));

/** No id can hold the character between the pieces. The last one is the mode's. */
const SEPARATOR = '\0';

/** A cleared session has left its terminals to the next one. When it is opened again, its new ones need other names. */
function terminalName(owners: TerminalOwners, owner: string, modeId: string): string {
  const names = Object.keys(owners).filter(name => name.endsWith(SEPARATOR + modeId));
  const name = [owner, modeId].join(SEPARATOR);
  return (
    names.find(held => owners[held] === owner) ??
    (names.includes(name) ? [owner, newId('again'), modeId].join(SEPARATOR) : name)
  );
}

function ownerNow(owner: string, changes: WindowChange[]): string | null {
  const change = changes.find(({ from, session }) => (session ?? windowPinId(from)) === owner);
  if (!change) return owner;
  const { from, to, session, successor } = change;
  if (session) return to && (successor ?? session);
  return samePlace(from, to) && !successor ? owner : null;
}

/** Without those that have ended with their windows. */
const followTerminals = (owners: TerminalOwners, changes: WindowChange[]): TerminalOwners =>
  Object.fromEntries(
    Object.entries(owners).flatMap(([name, owner]) => {
      const now = ownerNow(owner, changes);
      return now ? [[name, now]] : [];
    }),
  );

/** A busy box may leave a window out of one list and name it again in the next. */
const END_AFTER_MS = 10_000;

const OWNERS_KEY = 'brelo:terminals';

function readOwners(): TerminalOwners {
  const saved = readJson(OWNERS_KEY);
  return isObj(saved) ? (saved as Record<string, string>) : {};
}

export class Terminals {
  /** By name, in the order in which they were first shown. */
  readonly mounts = createStore<ReadonlyMap<string, TerminalMount>>(() => new Map());
  /** Those of earlier starts too: the box has kept them. */
  private owners = readOwners();

  start = (): (() => void) =>
    useStore.subscribe(({ windowChanges }, before) => {
      if (windowChanges !== before.windowChanges) this.follow(windowChanges);
    });

  show({ project, window }: ListedWindow, mode: SessionMode): void {
    if (mode === 'chat') return;
    // Without its window, the multiplexer would show another one, and take the keys for that.
    if (!window.opencodeSessionId && useStore.getState().missingFront) return;
    const [owner, modeId] = [ownerOf({ project, window }), modeIdOf(mode)];
    const name = terminalName(this.owners, owner, modeId);
    const mounts = this.mounts.getState();
    const isOld = mounts.get(name)?.isOld ?? Boolean(this.owners[name]);
    if (!this.owners[name]) this.setOwners({ ...this.owners, [name]: owner });
    const tmuxTarget = window.opencodeSessionId ? undefined : `${project.tmuxSession}:${window.index}`;
    const mount = { owner, modeId, cwd: window.paneCurrentPath, tmuxTarget, isOld };
    if (!isEqual(mounts.get(name), mount)) this.mounts.setState(new Map(mounts).set(name, mount), true);
  }

  private follow(changes: WindowChange[]): void {
    const held = this.owners;
    const owners = followTerminals(held, changes);
    if (isEqual(owners, held)) return;
    this.setOwners(owners);
    const ended = Object.keys(held).filter(name => !owners[name]);
    if (ended.length > 0) setTimeout(() => this.end(ended), END_AFTER_MS);
    const mounts = [...this.mounts.getState()].flatMap(([name, mount]): [string, TerminalMount][] => {
      const owner = owners[name];
      return owner ? [[name, { ...mount, owner }]] : [];
    });
    this.mounts.setState(new Map(mounts), true);
  }

  private async end(names: string[]): Promise<void> {
    const { killPty } = await import('../files/terminal/pty-queue.ts');
    for (const name of names) if (!this.owners[name]) killPty(name);
  }

  private setOwners(owners: TerminalOwners): void {
    this.owners = owners;
    writeJson(OWNERS_KEY, owners);
  }
}
