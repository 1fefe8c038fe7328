/** Lets one instance run for a user-data folder; the others hand it their arguments and go. */
import { createHash, randomBytes } from 'node:crypto';
import { linkSync, lstatSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

export interface Instance {
  /** From here on a new start waits for our end instead of leaving its arguments with us. */
  leave(): void;
  end(): void;
}

type Reception = 'taken' | 'leaving' | 'nobody';

const RETRY_MS = 50;
/** An instance that stays silent for this long hangs, but it is there. */
const SILENT_MS = 10_000;

/** Gives null when another instance runs, which has then taken the arguments. */
export async function takeInstance(
  userData: string,
  argv: string[],
  onArgs: (argv: string[]) => void,
  env: NodeJS.ProcessEnv,
): Promise<Instance | null> {
  const name = createHash('sha256').update(userData).digest('hex').slice(0, 16);
  const place = process.platform === 'win32' ? pipes(name) : sockets(runtimeFolder(env), name);
  let leaving = false;
  const server = createServer(socket => {
    let text = '';
    socket.on('error', () => {});
    socket.setEncoding('utf8').on('data', part => {
      text += part;
      if (!text.endsWith('\n')) return;
      if (leaving) return socket.destroy();
      socket.end('taken');
      onArgs(JSON.parse(text) as string[]);
    });
  });
  for (;;) {
    const latest = place.latest();
    const reception = latest === null ? 'nobody' : await handOver(latest, argv);
    if (reception === 'taken') return null;
    if (reception === 'leaving') await sleep(RETRY_MS);
    else if (await place.take(server, latest)) break;
  }
  server.unref();
  return {
    leave: () => {
      leaving = true;
    },
    end: () => void server.close(),
  };
}

function handOver(address: string, argv: string[]): Promise<Reception> {
  return new Promise(resolve => {
    let reception: Reception = 'nobody';
    const socket = connect(address, () => {
      reception = 'leaving';
      socket.write(`${JSON.stringify(argv)}\n`);
    });
    socket.setTimeout(SILENT_MS, () => {
      reception = 'taken';
      socket.destroy();
    });
    socket.on('data', () => {
      reception = 'taken';
    });
    socket.on('error', () => {});
    socket.on('close', () => resolve(reception));
  });
}

interface Place {
  /** Where the latest instance listens, or did. */
  latest(): string | null;
  /** Listens in the place after that one; false when somebody else was quicker. */
  take(server: Server, after: string | null): Promise<boolean>;
}

const listen = (server: Server, path: string): Promise<boolean> =>
  new Promise(resolve => {
    server.once('error', () => resolve(false));
    server.listen(path, () => resolve(true));
  });

/** A pipe goes when its process does, and two processes cannot make the same one. */
function pipes(name: string): Place {
  const path = `\\\\.\\pipe\\brelo-${name}`;
  return { latest: () => path, take: server => listen(server, path) };
}

/**
 * A socket's file outlives its process, and whoever removed a dead one might remove its successor. So
 * nobody does: instances are numbered, and the next number is taken in one step that only one can win.
 */
function sockets(folder: string, name: string): Place {
  const numbers = () =>
    readdirSync(folder)
      .filter(file => file.startsWith(`${name}.`))
      .map(file => Number(file.slice(name.length + 1)))
      .sort((a, b) => b - a);
  const pathOf = (number: number) => join(folder, `${name}.${number}`);
  return {
    latest: () => {
      const [latest] = numbers();
      return latest === undefined ? null : pathOf(latest);
    },
    async take(server, after) {
      const number = after === null ? 1 : Number(after.slice(after.lastIndexOf('.') + 1)) + 1;
      const draft = join(folder, randomBytes(4).toString('hex'));
      if (!(await listen(server, draft))) throw new Error(`Cannot listen in ${folder}`);
      try {
        // It already listens when it appears under its number, so nobody can take it for dead.
        linkSync(draft, pathOf(number));
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
        await new Promise(resolve => server.close(resolve));
        return false;
      } finally {
        rmSync(draft, { force: true });
      }
      // The one before stays, so that a folder read just now never looks empty.
      for (const old of numbers()) if (old < number - 1) rmSync(pathOf(old), { force: true });
      return true;
    },
  };
}

/** Short, since a socket's path may have no more than about 100 bytes, and closed to other users. */
function runtimeFolder(env: NodeJS.ProcessEnv): string {
  const folder = join(env.XDG_RUNTIME_DIR || tmpdir(), `brelo-${process.getuid?.()}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const { uid, mode } = lstatSync(folder);
  if (uid !== process.getuid?.() || (mode & 0o077) !== 0)
    throw new Error(`${folder} belongs to somebody else`);
  return folder;
}
