/** The files on the box: listed, looked at, uploaded and downloaded. */
import { posix } from 'node:path';
import { type BoxCore, type Family, type PathReply, type PathRequest, worktreeOf } from '../core.ts';
import { absolute, HOME } from '../state.ts';

/**
 * Keys are lower-case extensions without the dot, because mimeOf lowers what it finds before the
 * lookup. An extension that is absent here is served as text/plain.
 */
const MIME: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  svg: 'image/svg+xml',
  pdf: 'application/pdf',
  mp4: 'video/mp4',
  html: 'text/html',
  md: 'text/markdown',
  json: 'application/json',
};

/**
 * Caps the entries in an fs:list reply. The total in that reply still counts what was cut off.
 */
const MAX_ENTRIES = 2000;

/**
 * The pattern takes what follows the last dot, so "shots/Home.PNG" gives "png" and then image/png.
 * A path that ends without an extension gets text/plain.
 */
const mimeOf = (path: string) => MIME[/\.(\w+)$/.exec(path)?.[1]?.toLowerCase() ?? ''] ?? 'text/plain';

/** A name that stays inside its folder, whatever the client asked for. */
const safeName = (name: string) => name.replace(/[^\p{L}\p{N}._ -]+/gu, '_').replace(/^\.+/, '_') || 'file';

/**
 * The header value arrives percent-encoded, which lets a name hold characters outside ASCII. A
 * malformed escape such as "%zz" makes decodeURIComponent throw.
 */
const decode = (header: string | string[] | undefined) => decodeURIComponent(String(header ?? ''));

/**
 * The calls and paths returned here close over the same state. Files are a map from absolute path
 * to content, and the helpers work out folders, listings and kinds from its keys on each request,
 * so a file that has just been uploaded shows up without further bookkeeping.
 */
export function files({ state }: BoxCore): Family {
  // Undefined means that there is no such file. An empty file gives a Buffer of length 0, which is
  // truthy, so read still finds it.
  const bytesOf = (path: string) => {
    const content = state.files.get(path);
    return content === undefined ? undefined : Buffer.from(content);
  };
  // The closing slash keeps siblings apart: without it "/a/bc" would count as lying inside "/a/b".
  // The root already ends in a slash and must not get a second one.
  const below = (folder: string) => (folder === '/' ? '/' : `${folder}/`);
  // A folder need not be recorded to exist: one file or folder beneath it is enough. state.folders
  // matters for the empty ones. An exact file match wins over both.
  const kindOf = (path: string) => {
    if (state.files.has(path)) return 'file' as const;
    const inside = below(path);
    const holds = [...state.files.keys(), ...state.folders].some(each => each.startsWith(inside));
    return holds || state.folders.has(path) ? ('dir' as const) : undefined;
  };
  // Refusing a folder refuses what lies beneath it too.
  const isRefused = (path: string) =>
    [...state.refusedPaths].some(refused => path === refused || path.startsWith(below(refused)));
  /** A file counts as modified when it is first seen with its present content. */
  const seen = new Map<string, { content: unknown; at: number }>();
  // The time is that of the first look at the present content, not of the write. Contents are
  // compared with !==, so a new buffer counts as a change even when its bytes are equal. A path
  // that has never held a file gives undefined.
  const modifiedAt = (path: string) => {
    const content = state.files.get(path);
    if (seen.get(path)?.content !== content) seen.set(path, { content, at: Date.now() });
    return seen.get(path)?.at;
  };
  // Cuts each path below the folder down to its first segment. With "/a/x.txt" and "/a/b/c.txt",
  // listing "/a" yields "x.txt" and "b"; the Set folds the repeats that a folder with several
  // files produces.
  const list = (folder: string) => {
    const inside = below(folder);
    const names = [...state.files.keys(), ...state.folders].flatMap(path =>
      path.startsWith(inside) ? [path.slice(inside.length).split('/')[0]!] : [],
    );
    // The second sort is stable, so it puts "dir" before "file" and keeps the names in order
    // within either kind. Swapping the sorts would mix the kinds.
    return [...new Set(names)]
      .sort()
      .map(name => ({
        name,
        abs: inside + name,
        kind: kindOf(inside + name)!,
        hidden: name.startsWith('.'),
        ignored: name === 'node_modules',
      }))
      .sort((a, b) => a.kind.localeCompare(b.kind));
  };
  // Serves both peek and download. The refusal is checked before the file is looked up, so a
  // refused path answers 403 whether or not something is there.
  const read = ({ query, headers }: PathRequest): PathReply => {
    const path = absolute(query.get('path') ?? '');
    if (isRefused(path)) return { status: 403, json: { reason: 'permission' } };
    const bytes = bytesOf(path);
    if (!bytes) {
      const isFolder = kindOf(path) === 'dir';
      return { status: isFolder ? 400 : 404, json: { reason: isFolder ? 'not-file' : 'missing' } };
    }
    const type = { 'content-type': mimeOf(path) };
    // One range with a start is understood. A suffix range such as "bytes=-500" does not match and
    // gets the whole file with the default status.
    const range = /^bytes=(\d+)-(\d*)$/.exec(String(headers.range ?? ''));
    if (!range) return { bytes, headers: type };
    // The end in the header is inclusive and that of subarray is not, hence the + 1. For 10 bytes,
    // "bytes=2-5" takes subarray(2, 6) and reports "bytes 2-5/10"; "bytes=7-" runs to the end and
    // reports "bytes 7-9/10".
    const part = bytes.subarray(Number(range[1]), range[2] ? Number(range[2]) + 1 : undefined);
    const from = Number(range[1]);
    const about = `bytes ${from}-${from + part.length - 1}/${bytes.length}`;
    return { status: 206, bytes: part, headers: { ...type, 'content-range': about } };
  };

  return {
    calls: {
      'fs:list-dirs': partial => {
        const dir = absolute(partial || HOME);
        const entries = list(dir).filter(({ kind }) => kind === 'dir');
        return {
          dir,
          entries: entries.map(({ name, abs }) => ({ name, path: abs, hidden: name.startsWith('.') })),
        };
      },
      'fs:list': ({ dir }) => {
        const path = absolute(dir);
        const kind = kindOf(path);
        // The kind comes before the refusal, so a refused folder that does not exist is reported
        // as missing.
        if (kind !== 'dir') return { ok: false, reason: kind ? 'not-file' : 'missing' };
        if (isRefused(path)) return { ok: false, reason: 'permission' };
        // The uncut list is kept for the counts: with 2500 entries the reply holds 2000, truncated
        // is true and total is 2500.
        const entries = list(path);
        return {
          ok: true,
          entries: entries.slice(0, MAX_ENTRIES),
          truncated: entries.length > MAX_ENTRIES,
          total: entries.length,
        };
      },
      'fs:resolve-paths': ({ base, paths }) => ({
        results: paths.map(input => {
          const abs = posix.resolve(absolute(base), absolute(input));
          const kind = kindOf(abs);
          return kind
            ? { input, ok: true, kind, abs, size: bytesOf(abs)?.length ?? 0, mtimeMs: modifiedAt(abs) }
            : { input, ok: false, reason: 'missing' };
        }),
      }),
      'fs:git-status': ({ root }) => {
        if (!worktreeOf(state, root)) return { ok: false };
        const inside = below(absolute(root));
        // Changes are stored by absolute path and told relative to the root. Those outside the
        // root are dropped.
        const changes = [...state.gitChanges].flatMap(([path, letter]) =>
          path.startsWith(inside) ? [[path.slice(inside.length), letter]] : [],
        );
        return { ok: true, changes: Object.fromEntries(changes) };
      },
      'opencode:find-files': ({ query, directory }) => {
        const inside = below(absolute(directory));
        const wanted = query.toLowerCase();
        // The match runs on the path relative to the directory, so the directory's own name cannot
        // produce hits. The cut to 20 comes after the filter.
        return [...state.files.keys()]
          .flatMap(path => (path.startsWith(inside) ? [path.slice(inside.length)] : []))
          .filter(path => path.toLowerCase().includes(wanted))
          .slice(0, 20);
      },
      'upload:files': ({ localPaths }) => localPaths.map(() => ''),
    },
    paths: {
      'GET /api/peek': read,
      'GET /api/download': read,
      'POST /api/upload': ({ query, headers, bytes }) => {
        // Both parts pass through safeName, so a slash in them cannot add a folder: "../x" becomes
        // "__x".
        const folder = `${HOME}/.brelo/uploads/${safeName(query.get('session') ?? '')}`;
        const name = safeName(decode(headers['x-filename']));
        let path = `${folder}/${name}`;
        // An upload does not overwrite an earlier one: a second "a.png" is stored as "2-a.png", a
        // third as "3-a.png".
        for (let n = 2; state.files.has(path); n += 1) path = `${folder}/${n}-${name}`;
        state.files.set(path, bytes);
        return { json: { path } };
      },
    },
  };
}
