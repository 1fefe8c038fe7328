/** "Go to file": the box searches the session's working folder. */
import { File, Folder } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { boxApi } from '../../foundation/api.ts';
import { openFile } from '../../foundation/explorer-file.ts';
import { PaletteRow, PaletteShell } from '../../foundation/kit/palette-shell.tsx';
import { useRead } from '../../foundation/use-read.ts';
import { countOf } from '../../rules/format.ts';
import { isNonEmptyText } from '../../rules/values.ts';
import type { ExplorerOwner } from '../../transcript/text/resolve-paths.ts';
import { pathWithin } from '../path-between.ts';
import { GitBadge, useGitChanges } from './git-changes.tsx';
import styles from './quick-open.module.css';
import { resultTarget, splitMatch } from './search-results.ts';

const SEARCH_DEBOUNCE_MS = 120;
const FAILED = 'Couldn’t search this folder — try again';
/**
 * One shared array, because useFileSearch compares results by identity while rendering. A new
 * empty array each time would never equal the last and would set state without end.
 */
const NO_RESULTS: string[] = [];

/**
 * Drops results that are not non-empty text. A reply that can't be filtered at all ends in the
 * catch, like a failed call.
 */
async function findFiles(query: string, directory: string): Promise<string[]> {
  try {
    return (await boxApi().opencodeFindFiles({ query, directory })).filter(isNonEmptyText);
  } catch (error) {
    console.warn('[explorer] quick-open search failed:', error);
    // Thrown on so that useRead reports an error. Returning an empty list here would tell the user
    // that no files match.
    throw error;
  }
}

/** The last results stay until the next ones are there. */
function useFileSearch(query: string, directory: string) {
  // The key holds both parts, so a new folder searches again even for the same text. The NUL
  // between them can't occur in a path, so two different pairs never make the same key.
  const { data, loading, error } = useRead(
    query ? `${directory}\0${query}` : null,
    () => findFiles(query, directory),
    {
      debounceMs: SEARCH_DEBOUNCE_MS,
    },
  );
  const [shown, setShown] = useState(NO_RESULTS);
  // While 'abc' loads, the results for 'ab' stay on screen. Once loading ends, the new data
  // replaces them, and an error or a blank query gives the shared empty list.
  const results = loading ? shown : (!error && data) || NO_RESULTS;
  // Sets state during render, which settles at once: the next pass finds both equal as long as the
  // data keeps its identity.
  if (results !== shown) setShown(results);
  return { results, loading, failed: error !== null };
}

/**
 * Searches the session's working folder and not the root shown in the tree, so moving the tree up
 * or down does not change what is found.
 */
export function ExplorerQuickOpen({ owner, onClose }: { owner: ExplorerOwner; onClose: () => void }) {
  const [query, setQuery] = useState('');
  const [chosen, setChosen] = useState(0);
  // Trimmed before it becomes part of the search key, so typing a space after a word starts no new
  // search.
  const wanted = query.trim();
  const { results, loading, failed } = useFileSearch(wanted, owner.cwd);
  const changes = useGitChanges(owner.cwd);
  // A shorter list can leave the choice past its end: with 5 chosen and 3 results, the first row
  // is selected.
  const sel = chosen < results.length ? chosen : 0;

  // Failure comes first, since a failed search also has no results and would otherwise read as one
  // without matches.
  function list(pick: (index: number) => void): ReactNode {
    if (failed) return <p className={styles.failed}>{FAILED}</p>;
    if (!wanted) return <p className={styles.note}>Type a file name to search this folder.</p>;
    if (results.length === 0) {
      return <p className={styles.note}>{loading ? 'Searching…' : `No files match “${wanted}”.`}</p>;
    }
    return (
      <div role="listbox" aria-label="Files">
        {results.map((result, index) => {
          const [before, match, after] = splitMatch(result, wanted);
          // The raw result may be relative, so it is made absolute, and pathWithin then turns it
          // into the path from the folder, which is how the git letters are keyed.
          const { abs, kind } = resultTarget(owner.cwd, result);
          return (
            <PaletteRow
              key={index}
              isOption
              selected={index === sel}
              onPoint={() => setChosen(index)}
              onPick={() => pick(index)}
            >
              {kind === 'dir' ? <Folder size={14} /> : <File size={14} />}
              <span className={styles.path} title={result}>
                {before}
                <b>{match}</b>
                {after}
              </span>
              <GitBadge letter={changes.get(pathWithin(owner.cwd, abs))} />
            </PaletteRow>
          );
        })}
      </div>
    );
  }

  return (
    <PaletteShell
      label="Go to file"
      placeholder="Go to file…"
      query={query}
      setQuery={text => {
        setQuery(text);
        // Other text brings other results, so an index kept from the old list would point at an
        // unrelated row.
        setChosen(0);
      }}
      itemCount={results.length}
      isOutdated={loading}
      sel={sel}
      setSel={setChosen}
      onPick={index => {
        const result = results[index];
        // An index without a result, as in an empty list, opens nothing and returns false.
        // Otherwise the shell gets what openFile returns.
        return result !== undefined && openFile({ ...resultTarget(owner.cwd, result), owner });
      }}
      onClose={onClose}
      footerExtra={
        failed ? (
          <span role="alert" className={styles.alarm}>
            {FAILED}
          </span>
        ) : (
          results.length > 0 && countOf(results.length, 'result')
        )
      }
    >
      {list}
    </PaletteShell>
  );
}
