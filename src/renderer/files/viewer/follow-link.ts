/** Where the links of a rendered markdown file lead: to one of its headings, or to a file beside it. */
import { boxApi } from '../../foundation/api.ts';
import { openFile } from '../../foundation/explorer-file.ts';
import { useStore } from '../../foundation/store/store.ts';
import { percentDecoded } from '../../rules/paths.ts';
import { listOf } from '../../rules/values.ts';
import { type PathRef, parsePathRef } from '../../transcript/text/find-paths.ts';
import type { ExplorerOwner } from '../../transcript/text/resolve-paths.ts';

const complain = (message: string) => void useStore.getState().pushAppToast({ tone: 'error', message });

/** "other.md?raw#L10-L20" is that file at those lines, "other.md#costs" at that heading. */
export function linkTarget(href: string): PathRef & { section?: string } {
  // Only the first "#" parts address and fragment. The others are put back: "a.md#c#d" gives
  // "a.md" and "c#d".
  const [address = '', ...fragments] = href.split('#');
  const fragment = fragments.join('#');
  // Upper case lets "#l10" count as "#L10". An empty `unread` means that the whole fragment was
  // read as lines; otherwise it is taken for a heading, from the untouched `fragment`.
  const { path: unread, ...lines } = parsePathRef(`#${fragment.toUpperCase()}`);
  // The query goes before the decoding, so an encoded question mark stays in the name: "a%3Fb.md"
  // is "a?b.md".
  const path = percentDecoded(address.split('?')[0]!);
  if (unread === '') return { path, ...lines };
  return fragment ? { path, section: percentDecoded(fragment) } : { path };
}

export function goToSection(page: HTMLElement, id: string): void {
  // Comparing ids, rather than building a selector, needs no escaping for one such as "step: 2".
  // Of two equal ids the first wins.
  const heading = [...page.querySelectorAll('[id]')].find(element => element.id === id);
  // Both tops are measured from the window, so their difference is how far to scroll: a heading at
  // 500 under a page top at 100 adds 400.
  if (heading) page.scrollTop += heading.getBoundingClientRect().top - page.getBoundingClientRect().top;
  else complain(`No section “${id}” in this file`);
}

export async function openLinkedFile(base: string, href: string, owner: ExplorerOwner): Promise<void> {
  const { path, ...place } = linkTarget(href);
  const fail = (why: string) => complain(`Couldn’t open ${path} — ${why}`);
  try {
    const [found] = listOf((await boxApi().fsResolvePaths({ base, paths: [path] }))?.results);
    // Line or section travels along in `place`. An empty answer leaves `found` undefined and ends
    // in "can't be opened".
    if (found?.ok && found.abs) openFile({ abs: found.abs, kind: found.kind, owner, ...place });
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
