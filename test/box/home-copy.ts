/** A throw-away copy of the box's home on this machine, for real shells. What changes on one side reaches the other. */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, posix } from 'node:path';
import { worktreeOf } from './core.ts';
import { type BoxState, HOME } from './state.ts';

/** The box holds its files in memory, so these stay with the shell. */
const LEFT_OUT = ['.git', 'node_modules'];
const MAX_BYTES = 32 * 1024 * 1024;

const FOLDER = 'folder';

export class HomeCopy {
  readonly folder = mkdtempSync(join(tmpdir(), 'brelo-box-'));
  private readonly state: BoxState;
  /** By the box's paths, as of the last time that both sides agreed: what the box held, and what the disk showed. */
  private readonly held = new Map<string, unknown>();
  private stamps = new Map<string, string>();

  constructor(state: BoxState) {
    this.state = state;
    this.sync();
  }

  pathOf = (boxPath: string): string => join(this.folder, posix.relative(HOME, boxPath));

  sync() {
    try {
      this.takeFromDisk();
      this.giveToDisk();
    } catch (error) {
      // A program at work may take a file away, or lock it: the next time will do.
      if (!(error as NodeJS.ErrnoException).syscall) throw error;
    }
  }

  /** A program that is ending may still write there, as an editor saves its state. */
  remove(tries = 5) {
    try {
      rmSync(this.folder, { recursive: true, force: true });
    } catch (error) {
      if (tries === 1) throw error;
      this.remove(tries - 1);
    }
  }

  private *look(folder = HOME): Generator<[path: string, stamp: string]> {
    for (const entry of readdirSync(this.pathOf(folder), { withFileTypes: true })) {
      const path = `${folder}/${entry.name}`;
      if (entry.isDirectory() && !LEFT_OUT.includes(entry.name)) {
        yield [path, FOLDER];
        yield* this.look(path);
      } else if (entry.isFile()) {
        const { size, mtimeMs } = statSync(this.pathOf(path));
        if (size <= MAX_BYTES) yield [path, `${size} ${mtimeMs}`];
      }
    }
  }

  private takeFromDisk() {
    const { files, folders, gitChanges } = this.state;
    const stamps = new Map(this.look());
    for (const path of this.stamps.keys()) {
      if (stamps.has(path)) continue;
      for (const each of [files, folders, gitChanges, this.held]) each.delete(path);
    }
    for (const [path, stamp] of stamps) {
      if (stamp === this.stamps.get(path)) continue;
      if (stamp === FOLDER) folders.add(path);
      else {
        if (worktreeOf(this.state, path) && !gitChanges.has(path))
          gitChanges.set(path, files.has(path) ? 'M' : '?');
        files.set(path, readFileSync(this.pathOf(path)));
      }
      this.held.set(path, files.get(path));
    }
    this.stamps = stamps;
  }

  private giveToDisk() {
    const { files, folders } = this.state;
    const news = [...folders, ...files.keys()].filter(
      path =>
        path.startsWith(`${HOME}/`) && (!this.held.has(path) || this.held.get(path) !== files.get(path)),
    );
    for (const path of news) {
      const [copy, content] = [this.pathOf(path), files.get(path)];
      mkdirSync(content === undefined ? copy : dirname(copy), { recursive: true });
      if (content !== undefined) writeFileSync(copy, content);
      this.held.set(path, content);
    }
    if (news.length > 0) this.stamps = new Map(this.look());
  }
}
