/** What the user's SSH configuration says about hosts. */
import { readFile } from 'node:fs/promises';
import type { SshHostEntry } from '../../shared/installer.ts';
import { execLocal, type Machine } from './ssh.ts';

export const listSshHosts = (path: string): Promise<SshHostEntry[]> =>
  readFile(path, 'utf8').then(parseSshConfig, () => []);

function parseSshConfig(text: string): SshHostEntry[] {
  return text.split(/\r?\n/).flatMap(line => {
    const rest = /^=?\s*host[ \t]+=?(.*)$/i.exec(stripInlineComment(line).trim())?.[1] ?? '';
    const patterns = tokenizeHostArgs(rest).filter(pattern => pattern !== '*');
    const [alias] = patterns;
    return alias === undefined ? [] : [{ alias, patterns }];
  });
}

/** Everything before the first "#" that is neither escaped nor quoted. */
const stripInlineComment = (line: string): string =>
  /^(?:\\.|"(?:\\.|[^"])*"?|'(?:\\.|[^'])*'?|[^#])*/.exec(line)?.[0] ?? '';

const tokenizeHostArgs = (text: string): string[] =>
  (text.match(/(?:\\.|"(?:\\.|[^"])*"?|\S)+/g) ?? [])
    .map(word => word.replace(/(\\.)|"/g, '$1'))
    .filter(Boolean);

/** Where ssh itself would connect for this alias. */
export async function probeSshG(machine: Machine, alias: string) {
  const { code, stdout } = await execLocal(machine.ssh, ['-G', '--', alias], { timeoutMs: 10_000 });
  const settings = code === 0 ? stdout : '';
  const port = Number(/^port[ \t]+(\d+)\s*$/m.exec(settings)?.[1]);
  return {
    hostname: /^hostname[ \t]+(\S.*)$/m.exec(settings)?.[1]?.trim() ?? null,
    port: port >= 1 && port <= 65535 ? port : null,
  };
}
