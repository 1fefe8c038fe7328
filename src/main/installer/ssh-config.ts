/** What the user's SSH configuration says about hosts. */
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join, parse, resolve, sep } from 'node:path';
import type { SshHostEntry } from '../../shared/installer.ts';
import { sshTargetDestination, sshTargetExtraArgs } from '../../shared/ssh-target.ts';
import { execLocal, type Remote } from './ssh.ts';

/** As deep as ssh itself follows. */
const INCLUDE_DEPTH = 16;

/** The hosts of the user's file and of those that it includes, in ssh's order. */
export async function listSshHosts(sshFolder: string, file = 'config', depth = 0): Promise<SshHostEntry[]> {
  const text = await readFile(resolve(sshFolder, file), 'utf8').catch(() => '');
  const entries: SshHostEntry[] = [];
  for (const line of text.split(/\r?\n/)) {
    const [, keyword, rest = ''] =
      /^(host|include)(?:[ \t]+=?|=)(.*)$/i.exec(stripInlineComment(line).trim()) ?? [];
    if (!keyword) continue;
    const words = tokenizeHostArgs(rest);
    if (keyword.toLowerCase() === 'include') {
      if (depth === INCLUDE_DEPTH) continue;
      for (const word of words) {
        for (const path of await filesLike(resolve(sshFolder, word.replace(/^~/, dirname(sshFolder)))))
          entries.push(...(await listSshHosts(sshFolder, path, depth + 1)));
      }
    } else {
      const patterns = words.filter(pattern => pattern !== '*');
      const [alias] = patterns;
      if (alias !== undefined) entries.push({ alias, patterns });
    }
  }
  return entries;
}

/** The paths that a pattern with "*" and "?" names. */
async function filesLike(pattern: string): Promise<string[]> {
  let found = [parse(pattern).root];
  for (const part of pattern.slice(found[0]!.length).split(sep)) {
    if (!/[*?]/.test(part)) {
      found = found.map(folder => join(folder, part));
      continue;
    }
    const escaped = part.replace(/[.+^${}()|[\]\\]/g, '\\$&');
    const like = new RegExp(`^(?!\\.)${escaped.replaceAll('*', '.*').replaceAll('?', '.')}$`);
    const lists = found.map(async folder => {
      const names = await readdir(folder).catch(() => []);
      return names
        .filter(name => like.test(name))
        .sort()
        .map(name => join(folder, name));
    });
    found = (await Promise.all(lists)).flat();
  }
  return found;
}

/** Everything before the first "#" that is neither escaped nor quoted. */
const stripInlineComment = (line: string): string =>
  /^(?:\\.|"(?:\\.|[^"])*"?|'(?:\\.|[^'])*'?|[^#])*/.exec(line)?.[0] ?? '';

const tokenizeHostArgs = (text: string): string[] =>
  (text.match(/(?:\\.|"(?:\\.|[^"])*"?|\S)+/g) ?? [])
    .map(word => word.replace(/(\\.)|"/g, '$1'))
    .filter(Boolean);

/** Where ssh itself would look for the target's key, and the hosts that it would go through. */
export async function resolveTarget({ machine, target }: Remote) {
  const args = ['-G', ...sshTargetExtraArgs(target), '--', sshTargetDestination(target)];
  const { stdout } = await execLocal(machine.ssh, args, { timeoutMs: 10_000 });
  const settingOf = (name: string) => new RegExp(`^${name}[ \\t]+(\\S.*)$`, 'm').exec(stdout)?.[1]?.trim();
  const proxyJump = settingOf('proxyjump') ?? '';
  return {
    // Several are told without quotes, but each begins as a whole path does.
    knownHosts:
      settingOf('userknownhostsfile')?.split(/\s+(?=[/~]|[a-z]:)/i)[0] ??
      join(machine.sshFolder, 'known_hosts'),
    proxyJump: proxyJump === 'none' ? '' : proxyJump,
  };
}
