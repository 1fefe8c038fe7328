/**
 * The terminals that the user has opened. One belongs to its window's chat session: it goes where that goes, stays when
 * a new session takes over, and ends when that is closed from this window. A window without a session is itself a
 * terminal of the box's multiplexer. Ours only looks at it, and looks anew when its number may stand for another.
 */
import { createStore } from 'zustand/vanilla';
import { readOwners, saveOwners, type TerminalOwners } from '../files/terminal-owners.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { newId } from '../rules/ids.ts';
import { isEqual } from '../rules/keep-same.ts';
import { type ListedWindow, parsePinId, placeOf, sessionOwners, windowPinId } from '../rules/place.ts';
import { keepsNumbers, type WindowChange } from '../rules/window-changes.ts';
import { modeIdOf } from './modes.ts';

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

/** Of terminals that are over, and only wait for their end on the box. */
const NOBODY = '';

function ownerNow(owner: string, changes: WindowChange[]): string {
  const look = parsePinId(owner);
  if (!look) return changes.find(({ session }) => session === owner)?.successor ?? owner;
  return keepsNumbers(changes, look.project) ? owner : NOBODY;
}

/** A busy box may leave a window out of one list, or all of them, and name it again in the next. */
const END_AFTER_MS = 10_000;

export class Terminals {
  /** By name, in the order in which they were first shown. */
  readonly mounts = createStore<ReadonlyMap<string, TerminalMount>>(() => new Map());
  /** Those of earlier starts too: the box has kept them. */
  private owners = readOwners();
  private ending: ReturnType<typeof setTimeout> | undefined;

  start = (): (() => void) => {
    this.endSoon();
    const stop = useStore.subscribe(
      ({ projects, windowChanges, missingFront, closedSessions, boxSeq }, before) => {
        if (boxSeq !== before.boxSeq) this.owners = {};
        const hasChanged = windowChanges !== before.windowChanges;
        if (hasChanged) this.follow(owner => ownerNow(owner, windowChanges));
        const hasClosed = closedSessions !== before.closedSessions;
        if (hasClosed) this.follow(owner => (closedSessions.includes(owner) ? NOBODY : owner));
        // A box that starts its windows anew lists them one by one.
        const hasMore = sessionOwners(projects).size > sessionOwners(before.projects).size;
        const hasLeft = missingFront !== before.missingFront;
        if (hasChanged || hasClosed || hasMore || hasLeft || before.projects.length === 0) this.endSoon();
      },
    );
    return () => {
      stop();
      clearTimeout(this.ending);
    };
  };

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

  private follow(now: (owner: string) => string): void {
    const held = this.owners;
    const owners = Object.fromEntries(Object.entries(held).map(([name, owner]) => [name, now(owner)]));
    if (isEqual(owners, held)) return;
    this.setOwners(owners);
    const mounts = [...this.mounts.getState()].flatMap(([name, mount]): [string, TerminalMount][] => {
      const owner = owners[name];
      return owner ? [[name, { ...mount, owner }]] : [];
    });
    this.mounts.setState(new Map(mounts), true);
  }

  /** Each change begins the time anew, so that whatever is missing then has been missing all the time. */
  private endSoon(): void {
    clearTimeout(this.ending);
    this.ending = setTimeout(() => void this.endThoseWithoutWindow(), END_AFTER_MS);
  }

  private async endThoseWithoutWindow(): Promise<void> {
    const { projects, missingFront } = useStore.getState();
    if (projects.length === 0) return;
    const listed = projects.flatMap(project => project.windows.map(window => ({ project, window })));
    const owners = new Set([...listed, ...(missingFront ? [missingFront] : [])].map(ownerOf));
    const missing = Object.entries(this.owners).filter(([, owner]) => !owners.has(owner));
    if (missing.length === 0) return;
    const mounts = [...this.mounts.getState()].filter(([, { owner }]) => owners.has(owner));
    this.mounts.setState(new Map(mounts), true);
    const { killPty } = await import('../files/terminal/pty-queue.ts');
    for (const [name, owner] of missing) {
      // A chat may be listed again, and then shows its program.
      if (owner !== NOBODY && !parsePinId(owner)) continue;
      // One that the box hasn't heard of is ended another time.
      killPty(name).then(
        () => this.forget(name),
        () => {},
      );
    }
  }

  private forget(name: string): void {
    const { [name]: _, ...others } = this.owners;
    // It may have been opened anew meanwhile.
    if (!this.mounts.getState().has(name)) this.setOwners(others);
  }

  private setOwners(owners: TerminalOwners): void {
    this.owners = owners;
    saveOwners(owners);
  }
}
