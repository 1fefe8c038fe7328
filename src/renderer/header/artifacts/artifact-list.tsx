/** The artifacts of one kind, day by day, and what opening one of them does. */
import { X } from 'lucide-react';
import { memo, useMemo, useState } from 'react';
import type { ArtifactItem, ArtifactKind } from '../../../shared/box-services.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { ErrorLine, UPDATE_BOX_NOTE_TEXT } from '../../foundation/kit/notes.tsx';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { failureText, isUnknownChannelError } from '../../rules/failures.ts';
import { ArtifactPreview } from '../../transcript/media/artifact-preview.tsx';
import { resolvePreviewType } from '../../transcript/media/preview.ts';
import { attachArtifact, downloadArtifact } from './actions.ts';
import {
  degradedFootnote,
  emptyBig,
  emptySub,
  groupByDay,
  loadErrorText,
  matching,
  planPageProblem,
} from './arrange.ts';
import styles from './artifacts-panel.module.css';
import { type ArtifactHandlers, ROW_OF } from './rows.tsx';
import type { Artifacts } from './use-artifacts.ts';

/**
 * `list` and `error` can both be there: after a failed read the held list stays, with the error
 * and Retry above it.
 */
interface ArtifactListProps extends Artifacts {
  sessionId: string;
  tab: ArtifactKind;
  query: string;
}

export const ArtifactList = memo(function ArtifactList({
  sessionId,
  list,
  error,
  reload,
  tab,
  query,
}: ArtifactListProps) {
  // Belongs to opening a plan's page, apart from `error`, which is about reading the list. It goes
  // with the next attempt or when dismissed.
  const [planError, setPlanError] = useState<string | null>(null);
  /** With the list as it was then: what arrives meanwhile mustn't change the picture on show. */
  const [preview, setPreview] = useState<{ artifacts: ArtifactItem[]; index: number } | null>(null);
  // Days are reckoned from the moment the list was read, not from the moment of drawing, so
  // "Today" moves on with the next read.
  const groups = useMemo(
    () => (list ? groupByDay(matching(list.items, tab, query), list.now) : []),
    [list, tab, query],
  );

  // The same for as long as it does the same, so that the rows needn't be drawn anew.
  const on = useMemo(() => {
    // Clears the problem of an earlier attempt first. A plan without a page address stops here
    // with the reason, and a failed opening reports its own.
    function openPlanPage({ plan }: ArtifactItem): void {
      setPlanError(plan?.pageUrl ? null : planPageProblem(plan));
      if (!plan?.pageUrl) return;
      boxApi()
        .openExternal(plan.pageUrl)
        .catch(failure => setPlanError(failureText(failure)));
    }
    // The handlers call one another by this name and not by `this`, since the preview is given
    // `download` and `attach` on their own.
    const handlers: ArtifactHandlers = {
      open(artifact) {
        if (artifact.kind === 'link') void boxApi().openExternal(artifact.href);
        else if (artifact.kind === 'plan') openPlanPage(artifact);
        else handlers.openFile(artifact);
      },
      // Also where images and files end up from `open`. The preview gets everything of this kind
      // that can be shown, whatever the search says, in the list's order and not in that of the
      // days.
      openFile(artifact) {
        const artifacts = matching(list?.items ?? [], tab, '').filter(
          ({ mime, label }) => resolvePreviewType(mime, label) !== 'refuse',
        );
        // Found by identity, which works because matching filters the items without copying them.
        // With a, b, c where b can't be previewed, c opens at index 1. What can't be previewed
        // gives -1 and is downloaded instead.
        const index = artifacts.indexOf(artifact);
        if (index < 0) handlers.download(artifact);
        else setPreview({ artifacts, index });
      },
      attach: artifact => void attachArtifact(artifact, sessionId),
      download: artifact => void downloadArtifact(artifact),
      // An artifact without a message raises no event.
      jump: ({ messageId }) =>
        messageId && raisePageEvent('brelo-scroll-to-message', { sessionId, messageId }),
    };
    return handlers;
  }, [list, tab, sessionId]);

  // Stands after the hooks, which must run in the same order at every drawing. It also comes
  // before a list that is still held, so that the note replaces everything.
  if (isUnknownChannelError(error))
    return <Empty text={UPDATE_BOX_NOTE_TEXT} sub="Artifacts need a newer box version." />;
  // Taken from a fixed table. A component made here would be a new type at each drawing, and React
  // would build all rows afresh.
  const Row = ROW_OF[tab];
  const footnote = degradedFootnote(list?.degraded ?? []);
  return (
    <>
      {planError && (
        <div className={styles.problem}>
          <ErrorLine message={planError} />
          <IconButton
            label="Dismiss error"
            title="Dismiss"
            icon={<X size={14} />}
            onClick={() => setPlanError(null)}
          />
        </div>
      )}
      {error && (
        <div className={styles.problem}>
          <ErrorLine message={loadErrorText(error)} />
          <Button tone="default" size="sm" onClick={() => void reload()}>
            Retry
          </Button>
        </div>
      )}
      {!list && !error && <Empty text="Loading artifacts…" />}
      {list &&
        groups.length === 0 &&
        (query ? (
          <Empty text={`No matches for “${query}”`} />
        ) : (
          <Empty text={emptyBig(tab)} sub={emptySub(tab, list.counts)} />
        ))}
      {groups.map(({ day, label, items }) => (
        <section key={day}>
          <h3 className={styles.day}>{label}</h3>
          <ul className={styles.items} data-kind={tab}>
            {items.map(artifact => (
              <Row key={artifact.id} artifact={artifact} now={list?.now ?? 0} on={on} />
            ))}
          </ul>
        </section>
      ))}
      {footnote && <p className={styles.footnote}>{footnote}</p>}
      {preview && (
        <ArtifactPreview
          {...preview}
          onClose={() => setPreview(null)}
          onDownload={on.download}
          onAttach={on.attach}
        />
      )}
    </>
  );
});

/**
 * One look for loading, no matches, nothing yet and a box that is too old. The second line is left
 * out where there is nothing to add.
 */
const Empty = ({ text, sub }: { text: string; sub?: string }) => (
  <div className={styles.empty}>
    <p>{text}</p>
    {sub && <small>{sub}</small>}
  </div>
);
