/** Which files differ from the last commit, and their badges. */
import { useEffect, useRef } from 'react';
import { boxApi } from '../../foundation/api.ts';
import { useRead } from '../../foundation/use-read.ts';
import { recordOf } from '../../rules/values.ts';
import styles from './git-changes.module.css';

/** Letters by the file's path from the root. */
export type GitChanges = ReadonlyMap<string, unknown>;

const NONE: GitChanges = new Map();

const BADGES = new Map<unknown, { word: string; tone?: string }>([
  ['M', { word: 'Modified', tone: styles.modified }],
  ['A', { word: 'Added', tone: styles.added }],
  ['?', { word: 'Untracked', tone: styles.untracked }],
  ['!', { word: 'Conflict', tone: styles.conflict }],
]);

async function readChanges(root: string): Promise<GitChanges> {
  try {
    const reply = await boxApi().fsGitStatus({ root });
    return reply?.ok ? new Map(Object.entries(recordOf(reply.changes))) : NONE;
  } catch (error) {
    console.warn('[explorer] fs:git-status failed:', error);
    return NONE;
  }
}

/** Reads again with each new `refreshKey`. A folder outside any repository has no changes. */
export function useGitChanges(root: string, refreshKey = 0): GitChanges {
  const { data, reload } = useRead(root, () => readChanges(root));
  const readFor = useRef(refreshKey);
  useEffect(() => {
    if (readFor.current !== refreshKey) void reload();
    readFor.current = refreshKey;
  }, [refreshKey, reload]);
  return data ?? NONE;
}

export function GitBadge({ letter }: { letter: unknown }) {
  const badge = BADGES.get(letter);
  return (
    badge && (
      <span className={badge.tone} title={badge.word}>
        {String(letter)}
      </span>
    )
  );
}
