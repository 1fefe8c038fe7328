/*
 * Lists what has recently changed in the knowledge, page by page, with an Undo on each change that
 * allows it. The component remembers how many pages are on show, and both a reload and "Load more"
 * read from the first page up to that depth, so the list is rebuilt whole instead of being
 * patched. Each row runs its own undo and keeps the outcome, and is handed the list's reload to
 * read the changes again.
 */
import { useRef, useState } from 'react';
import type { KnowledgeChange, KnowledgeChangesPage, KnowledgeProject } from '../../../shared/knowledge.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs } from '../../foundation/clock.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Tag } from '../../foundation/kit/labels.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { formatMoment } from '../../rules/format.ts';
import { isObj, textIn } from '../../rules/values.ts';
import { Help, Intro, Line } from '../page-parts.tsx';
import { useAmended } from '../use-amended.ts';
import { useFirstRead } from './first-read.tsx';
import styles from './knowledge.module.css';
import {
  changeWhere,
  describeUndoFailure,
  explainRejection,
  formatChangeTime,
  kindLabel,
} from './wording.ts';

/**
 * Returns null when the reply has no list of items, and drops entries that aren't objects, since
 * the rows read their fields. The cursor and the other fields pass through.
 */
async function readPage(input: { cursor?: unknown }): Promise<KnowledgeChangesPage | null> {
  const page = await boxApi().knowledgeChanges(input);
  return Array.isArray(page?.items) ? { ...page, items: page.items.filter(item => isObj(item)) } : null;
}

/** Pages may overlap, as new changes push the old ones on. */
function appendPage(held: KnowledgeChangesPage | null, next: KnowledgeChangesPage): KnowledgeChangesPage {
  // With a and b held and b and c arriving, the result is a, b, c: the held copy of b stays. The
  // cursor is the newer page's, from which reading goes on.
  const listed = new Set(held?.items.map(({ id }) => id));
  return { ...next, items: [...(held?.items ?? []), ...next.items.filter(({ id }) => !listed.has(id))] };
}

/**
 * Each cursor comes from the page before, so the pages are read one after another. Asking for 3
 * where the box has 2 gives 2. A malformed first page gives null, while a later one throws, so
 * that a shortened list isn't taken for the whole.
 */
async function readPages(count: number): Promise<KnowledgeChangesPage | null> {
  let held = await readPage({});
  for (let i = 1; i < count && held?.nextCursor != null; i++) {
    const next = await readPage({ cursor: held.nextCursor });
    if (!next) throw new Error("The box didn't return more changes.");
    held = appendPage(held, next);
  }
  return held;
}

export function RecentChanges({ projects }: { projects: KnowledgeProject[] }) {
  // A ref, because the count is read when a reload runs and draws nothing itself. An undo after
  // two loaded pages thus reads two pages again.
  const pages = useRef(1);
  const { data, reload, standIn } = useFirstRead('recent changes', () => readPages(pages.current));
  const [page, amend] = useAmended(data);
  const more = useAction("Couldn't load more changes", async () => {
    const longer = await readPages(pages.current + 1);
    // Raised only after the read has succeeded, so a failed try leaves the count alone and the
    // next press asks for the same depth.
    pages.current += 1;
    amend(() => longer);
  });

  if (!page) return standIn;
  if (page.items.length === 0)
    return <Intro>Nothing yet. What Brelo learns will be listed here, each with an Undo.</Intro>;
  const names = new Map(projects.map(({ slug, displayName }) => [slug, displayName]));
  return (
    <>
      <ul className={styles.changes}>
        {page.items.map(change => (
          <ChangeRow key={change.id} change={change} where={changeWhere(change, names)} reload={reload} />
        ))}
      </ul>
      {page.nextCursor != null && (
        <Button tone="default" ariaDisabled={more.busy} onClick={() => more.run()}>
          {more.busy ? 'Loading…' : 'Load more'}
        </Button>
      )}
      {more.error && <ErrorLine message={more.error} />}
    </>
  );
}

/** Returns the box's warning, or "". */
async function undoChange(id: string): Promise<string> {
  // explainRejection always throws, so what comes out of here is an answer from the box. It counts
  // as success only if `ok` is exactly true; a reply with neither true nor false is reported as
  // unconfirmed.
  const reply = await boxApi().knowledgeUndo({ id }).catch(explainRejection);
  if (reply?.ok === true) return textIn(reply.warning).trim();
  throw new Error(reply?.ok === false ? describeUndoFailure(reply) : "The box didn't confirm the undo.");
}

interface ChangeRowProps {
  change: KnowledgeChange;
  where: string;
  reload: () => Promise<KnowledgeChangesPage | null>;
}

function ChangeRow({ change, where, reload }: ChangeRowProps) {
  // Marks the row as undone from the box's answer alone, without needing `undoneAt` from a fresh
  // list, and keeps the warning to show. The list keys rows by change id, so this survives a
  // reload.
  const [undone, setUndone] = useState<{ warning: string } | null>(null);
  const undo = useAction("Couldn't undo", async () => setUndone({ warning: await undoChange(change.id) }), {
    reload,
    // Finds this change in a page that was read again, and takes it as undone once it has an
    // `undoneAt`.
    isDone: ({ items }: KnowledgeChangesPage) =>
      items.some(({ id, undoneAt }) => id === change.id && !!undoneAt),
  });
  // Empty when the time can't be read, and then no time is drawn.
  const age = formatChangeTime(change.at, nowMs());
  const kind = kindLabel(change.kind);

  return (
    <li>
      <div className={styles.change}>
        <b>{change.summary}</b>
        {change.reason && <Help>{change.reason}</Help>}
        <Line>
          {kind && <Tag size="sm">{kind}</Tag>}
          <Help>{where}</Help>
          {age && (
            <Help>
              <time title={formatMoment(change.at)}>{age}</time>
            </Help>
          )}
        </Line>
        {change.error && <Help tone="danger">{change.error}</Help>}
        {undone?.warning && (
          <Help role="status" tone="warn">
            Undone, but: {undone.warning}
          </Help>
        )}
        {undo.error && (
          <Help role="alert" tone="danger">
            {undo.error}
          </Help>
        )}
      </div>
      {undone || change.undoneAt ? (
        <Help>Undone</Help>
      ) : (
        change.undoable && (
          <Button
            tone="default"
            size="sm"
            ariaLabel={`Undo: ${change.summary}`}
            ariaDisabled={undo.busy}
            onClick={() => undo.run()}
          >
            {undo.busy ? 'Undoing…' : 'Undo'}
          </Button>
        )
      )}
    </li>
  );
}
