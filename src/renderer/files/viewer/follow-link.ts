/** Where the links of a rendered markdown file lead: to one of its headings, or to a file beside it. */
import { boxApi } from '../../foundation/api.ts';
import { openFile } from '../../foundation/explorer-file.ts';
import { useStore } from '../../foundation/store/store.ts';
import { percentDecoded } from '../../rules/paths.ts';
import { listOf } from '../../rules/values.ts';
import { type PathRef, parsePathRef } from '../../transcript/text/find-paths.ts';
import type { ExplorerOwner } from '../../transcript/text/resolve-paths.ts';

const complain = (message: string) => void useStore.getState().pushAppToast({ tone: 'error', message });

/** "other.md?raw#L10-L20" is that file at those lines. */
export function linkTarget(href: string): PathRef {
  const [address = '', ...fragments] = href.split('#');
  const { path: unread, ...lines } = parsePathRef(`#${fragments.join('#').toUpperCase()}`);
  return { path: percentDecoded(address.split('?')[0]!), ...(unread === '' && lines) };
}

export function goToSection(page: HTMLElement, href: string): void {
  const id = percentDecoded(href.slice(1));
  const heading = [...page.querySelectorAll('[id]')].find(element => element.id === id);
  if (heading) page.scrollTop += heading.getBoundingClientRect().top - page.getBoundingClientRect().top;
  else complain(`No section “${id}” in this file`);
}

export async function openLinkedFile(base: string, href: string, owner: ExplorerOwner): Promise<void> {
  const { path, ...lines } = linkTarget(href);
  const fail = (why: string) => complain(`Couldn’t open ${path} — ${why}`);
  try {
    const [found] = listOf((await boxApi().fsResolvePaths({ base, paths: [path] }))?.results);
    if (found?.ok && found.abs) openFile({ abs: found.abs, kind: found.kind, owner, ...lines });
    else
      fail(
        found?.reason === 'missing' || found?.reason === 'not-file'
          ? 'it doesn’t exist'
          : 'it can’t be opened',
      );
  } catch {
    fail('the box didn’t answer');
  }
}
