/**
 * The box's ptys. Each runs a real shell of this machine, as the user who runs the box, in a throw-away home with a
 * copy of the box's files. A launcher may run a script of ours instead: see `launchers`.
 */
import { existsSync } from 'node:fs';
import { spawn } from '@lydell/node-pty';
import type { PtySpawn } from '../../../src/shared/box-calls.ts';
import type { PtyEvent } from '../../../src/shared/events.ts';
import type { ProjectWindow } from '../../../src/shared/workspace.ts';
import type { BoxCore, Family } from '../core.ts';
import { HomeCopy } from '../home-copy.ts';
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

/** So much of its last output a pty tells anew when it is joined again. */
const TOLD_AGAIN_CHARS = 100_000;
const TOLD_IN_PIECES = 7;

/** With so much still to send a program has to wait, or all other news would wait behind its output. In bytes. */
const FULL_LINE = 100_000;
const LOOK_AGAIN_MS = 10;

/** When a shell has been quiet for so long, the box takes over what it wrote. */
const SETTLE_MS = 100;

export class Terminals {
  /** A client listens once it has the answer to its spawn, and no program is quicker than that. */
  startUpMs = 100;
  /** Scripts by launcher id. The id "shell" stands in for the plain shell; any other launcher gets that too. */
  readonly launchers = new Map<string, Launcher>();
  private readonly running = new Map<string, Program>();
  /** What each of them printed last. */
  private readonly printed = new Map<string, string>();
  /** The multiplexer's own. They run on while nobody looks at them. */
  private readonly inWindows = new Map<ProjectWindow, Program & { screens: Set<Screen>; text: string }>();
  private readonly core: BoxCore;
  private home: HomeCopy | undefined;
  private settling: NodeJS.Timeout | undefined;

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
    for (const program of this.inWindows.values()) program.kill?.();
    this.inWindows.clear();
    clearTimeout(this.settling);
    this.home?.remove();
    this.home = undefined;
    process.off('exit', this.stop);
  };

  private kill(sessionKey: string) {
    this.running.get(sessionKey)?.kill?.();
    this.running.delete(sessionKey);
  }

  /** A pty that runs already is joined: it tells its last output again. */
  private start(request: PtySpawn) {
    const { sessionKey, launcher } = request;
    const ready = new Promise(resolve => setTimeout(resolve, this.startUpMs));
    const tell = (event: Omit<PtyEvent, 'sessionKey'>) =>
      ready.then(() => this.core.send({ kind: 'pty', payload: { sessionKey, ...event } }));
    const printed = () => this.printed.get(sessionKey) ?? '';
    if (this.running.has(sessionKey)) {
      void ready.then(() => {
        const again = printed().slice(-TOLD_AGAIN_CHARS);
        const size = Math.ceil(again.length / TOLD_IN_PIECES);
        for (let at = 0; at < again.length; at += size)
          void tell({ kind: 'data', data: again.slice(at, at + size) });
      });
      return;
    }
    this.printed.delete(sessionKey);
    const screen: Screen = {
      print: data => {
        const all = printed() + data;
        // Cutting it each time would copy all of it for every line.
        this.printed.set(sessionKey, all.length < 2 * TOLD_AGAIN_CHARS ? all : all.slice(-TOLD_AGAIN_CHARS));
        void tell({ kind: 'data', data });
      },
      exit: code =>
        void tell({ kind: 'exit', code }).then(() => {
          if (this.running.get(sessionKey) === program) this.running.delete(sessionKey);
        }),
    };
    const launch = this.launchers.get(launcher?.id ?? '') ?? this.launchers.get('shell') ?? this.shell;
    const window = this.windowAt(request.tmuxTarget);
    const program = window ? this.attach(window, screen, request, launch) : launch(screen, request);
    this.running.set(sessionKey, program);
  }

  private windowAt(target = ''): ProjectWindow | undefined {
    const at = target.lastIndexOf(':');
    return this.core.state.projects
      .find(({ tmuxSession }) => tmuxSession === target.slice(0, at))
      ?.windows.find(({ index }) => index === Number(target.slice(at + 1)));
  }

  /** A look at a window, which is drawn anew with every size. Its program goes on when the look ends. */
  private attach(window: ProjectWindow, screen: Screen, request: PtySpawn, launch: Launcher): Program {
    let shown = this.inWindows.get(window);
    if (!shown) {
      const screens = new Set<Screen>();
      const all: Screen = {
        print: data => {
          if (shown) shown.text += data;
          for (const each of screens) each.print(data);
        },
        exit: code => {
          this.inWindows.delete(window);
          for (const each of screens) each.exit(code);
        },
      };
      shown = { ...launch(all, request), screens, text: '' };
      this.inWindows.set(window, shown);
    }
    const program = shown;
    program.screens.add(screen);
    return {
      write: data => program.write(data),
      resize(cols, rows) {
        program.resize?.(cols, rows);
        screen.print(`\x1b[H\x1b[2J${program.text}`);
      },
      kill: () => program.screens.delete(screen),
    };
  }

  private readonly shell: Launcher = (screen, { cwd, cols, rows }) => {
    const { folder: home, pathOf } = this.copyHome();
    const folder = pathOf(absolute(cwd || HOME));
    const env = { HOME: home, PATH: process.env.PATH, LANG: 'C.UTF-8', PS1: PROMPT, HISTFILE: '' };
    const options = { name: 'xterm-256color', cols, rows, env, cwd: existsSync(folder) ? folder : home };
    const pty = spawn('bash', ['--noprofile', '--norc'], options);
    let ended = false;
    const goOn = () => {
      if (ended) return;
      if (this.core.backlog() < FULL_LINE) pty.resume();
      else setTimeout(goOn, LOOK_AGAIN_MS);
    };
    pty.onData(data => {
      screen.print(data);
      if (this.core.backlog() >= FULL_LINE) {
        pty.pause();
        setTimeout(goOn, LOOK_AGAIN_MS);
      }
      clearTimeout(this.settling);
      this.settling = setTimeout(() => this.home?.sync(), SETTLE_MS).unref();
    });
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

  private copyHome(): HomeCopy {
    if (this.home) this.home.sync();
    else {
      this.home = new HomeCopy(this.core.state);
      process.on('exit', this.stop);
    }
    return this.home;
  }
}
