/** What is known of the folders beneath one root, and which of them are open. */
import { createStore } from 'zustand';
import type { FolderEntry } from '../../../shared/box-calls.ts';
import { boxApi } from '../../foundation/api.ts';
import { isFiniteNum, isNonEmptyText } from '../../rules/values.ts';
import { ancestorsWithin } from '../path-between.ts';

export type Listing =
  | { ok: true; entries: FolderEntry[] /** How many a listing that was cut leaves out. */; more?: number }
  | { ok: false; message: string };

export interface TreeState {
  listings: ReadonlyMap<string, Listing>;
  expanded: ReadonlySet<string>;
}

function reasonMessage(reason?: string): string {
  if (reason === 'missing' || reason === 'not-file') return 'This folder no longer exists';
  return reason === 'permission' ? 'No permission to open this folder' : 'Couldn’t read this folder';
}

async function readListing(dir: string): Promise<Listing> {
  try {
    const reply = await boxApi().fsList({ dir });
    if (!reply.ok) return { ok: false, message: reasonMessage(reply.reason) };
    const entries = reply.entries.filter(entry => isNonEmptyText(entry?.abs) && isNonEmptyText(entry.name));
    const left = isFiniteNum(reply.total) ? Math.max(0, reply.total - entries.length) : 0;
    return { ok: true, entries, more: reply.truncated ? left : undefined };
  } catch (error) {
    console.warn('[explorer] fs:list failed:', dir, error);
    return { ok: false, message: reasonMessage() };
  }
}

export class FolderTree {
  readonly store = createStore<TreeState>(() => ({ listings: new Map(), expanded: new Set() }));
  /** Folders that were asked for since files last changed. */
  private readonly fresh = new Set<string>();
  private readonly underWay = new Map<string, Promise<void>>();

  constructor(readonly root: string) {}

  /** Open folders are listed again now, closed ones when they are opened. Their rows stay meanwhile. */
  refresh(): void {
    this.fresh.clear();
    for (const dir of [this.root, ...this.store.getState().expanded]) void this.list(dir);
  }

  retry(): void {
    this.store.setState({ listings: new Map() });
    this.refresh();
  }

  toggle(dir: string): void {
    const expanded = new Set(this.store.getState().expanded);
    if (!expanded.delete(dir)) {
      expanded.add(dir);
      void this.list(dir);
    }
    this.store.setState({ expanded });
  }

  /** Opens the folders above a path, and the path itself when it is a folder. */
  async reveal(path: string, signal: AbortSignal): Promise<void> {
    const folders = ancestorsWithin(this.root, path);
    for (const dir of [this.root, ...folders]) {
      await this.list(dir);
      if (signal.aborted) return;
    }
    const { listings, expanded } = this.store.getState();
    const siblings = listings.get(folders.at(-1) ?? this.root);
    if (siblings?.ok && siblings.entries.some(({ abs, kind }) => abs === path && kind === 'dir')) {
      folders.push(path);
      void this.list(path);
    }
    this.store.setState({ expanded: new Set([...expanded, ...folders]) });
  }

  /** One listing of a folder is under way at a time. When files change meanwhile, one more follows. */
  private async list(dir: string): Promise<void> {
    const isKnown = this.fresh.has(dir) && this.store.getState().listings.get(dir)?.ok;
    if (!isKnown && !this.underWay.has(dir)) this.underWay.set(dir, this.listUntilFresh(dir));
    await this.underWay.get(dir);
  }

  private async listUntilFresh(dir: string): Promise<void> {
    do {
      this.fresh.add(dir);
      const listing = await readListing(dir);
      this.store.setState(({ listings }) => ({ listings: new Map(listings).set(dir, listing) }));
    } while (!this.fresh.has(dir));
    this.underWay.delete(dir);
  }
}
