/**
 * The box's ptys. Each runs a real shell of this machine, as the user who runs the box, in a throw-away home with a
 * copy of the box's files. A launcher may run a script of ours instead: see `launchers`.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, posix } from 'node:path';
import { spawn } from '@lydell/node-pty';
import type { PtySpawn } from '../../../src/shared/box-calls.ts';
import type { PtyEvent } from '../../../src/shared/events.ts';
import type { BoxCore, Family } from '../core.ts';
import { absolute, HOME } from '../state.ts';

/** What a program can do to its terminal. */
export interface Screen {
  print(data: string): void;
  exit(code: number): void;
}

/** What a terminal can do to its program. */
export interface Program {
  write(data: string): void;
  resize?(cols: number, rows: number): void;
  kill?(): void;
}

export type Launcher = (screen: Screen, request: PtySpawn) => Program;

const PROMPT = String.raw`\[\e[32m\]dev@box \[\e[34m\]\w\[\e[0m\] $ `;

/** A client listens once it has the answer to its spawn, and no program is quicker than that. */
const START_UP_MS = 100;

/** A program that is ending may still write there, as an editor saves its state. */
function removeHome(home: string, tries = 5) {
  try {
    rmSync(home, { recursive: true, force: true });
  } catch (error) {
    if (tries === 1) throw error;
    removeHome(home, tries - 1);
  }
}

export class Terminals {
  /** Scripts by launcher id. The id "shell" stands in for the plain shell; any other launcher gets that too. */
  readonly launchers = new Map<string, Launcher>();
  private readonly running = new Map<string, Program>();
  private readonly core: BoxCore;
  private home: string | undefined;

  constructor(core: BoxCore) {
    this.core = core;
  }

  family(): Family {
    return {
      calls: {
        'pty:spawn': request => this.start(request),
        'pty:write': (sessionKey, data) => this.running.get(sessionKey)?.write(data),
        'pty:resize': (sessionKey, cols, rows) => this.running.get(sessionKey)?.resize?.(cols, rows),
        'pty:kill': sessionKey => this.kill(sessionKey),
      },
    };
  }

  readonly stop = () => {
    for (const sessionKey of [...this.running.keys()]) this.kill(sessionKey);
    if (this.home) removeHome(this.home);
    this.home = undefined;
    process.off('exit', this.stop);
  };

  private kill(sessionKey: string) {
    this.running.get(sessionKey)?.kill?.();
    this.running.delete(sessionKey);
  }

  /** A pty that runs already is attached to again. */
  private start(request: PtySpawn) {
    const { sessionKey, launcher } = request;
    if (this.running.has(sessionKey)) return;
    const ready = new Promise(resolve => setTimeout(resolve, START_UP_MS));
    const tell = (event: Omit<PtyEvent, 'sessionKey'>) =>
      ready.then(() => this.core.send({ kind: 'pty', payload: { sessionKey, ...event } }));
    const screen: Screen = {
      print: data => void tell({ kind: 'data', data }),
      exit: code =>
        void tell({ kind: 'exit', code }).then(() => {
          if (this.running.get(sessionKey) === program) this.running.delete(sessionKey);
        }),
    };
    const launch = this.launchers.get(launcher?.id ?? '') ?? this.launchers.get('shell') ?? this.shell;
    const program = launch(screen, request);
    this.running.set(sessionKey, program);
  }

  private readonly shell: Launcher = (screen, { cwd, cols, rows }) => {
    const home = this.copyHome();
    const folder = join(home, posix.relative(HOME, absolute(cwd || HOME)));
    const env = { HOME: home, PATH: process.env.PATH, LANG: 'C.UTF-8', PS1: PROMPT, HISTFILE: '' };
    const options = { name: 'xterm-256color', cols, rows, env, cwd: existsSync(folder) ? folder : home };
    const pty = spawn('bash', ['--noprofile', '--norc'], options);
    let ended = false;
    pty.onData(screen.print);
    pty.onExit(({ exitCode }) => {
      ended = true;
      screen.exit(exitCode);
    });
    return {
      write: data => void (ended || pty.write(data)),
      resize: (cols, rows) => void (ended || pty.resize(cols, rows)),
      kill: () => pty.kill(),
    };
  };

  private copyHome(): string {
    if (this.home) return this.home;
    const home = mkdtempSync(join(tmpdir(), 'brelo-box-'));
    this.home = home;
    process.on('exit', this.stop);
    const { files, folders } = this.core.state;
    for (const path of [...folders, ...files.keys()].filter(each => each.startsWith(`${HOME}/`))) {
      const copy = join(home, posix.relative(HOME, path));
      const content = files.get(path);
      mkdirSync(content === undefined ? copy : dirname(copy), { recursive: true });
      if (content !== undefined) writeFileSync(copy, content);
    }
    return home;
  }
}
