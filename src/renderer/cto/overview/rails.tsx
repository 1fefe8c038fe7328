/** What is happening, and what has happened. */
import { useState } from 'react';
import type { CtoDigest, DigestItem, FinishedItem } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { Modal, Question } from '../../foundation/kit/dialogs.tsx';
import { Pill, StatusDot } from '../../foundation/kit/labels.tsx';
import { attempt } from '../attempt.ts';
import { digestEvidenceAction, digestExpandable, finishedVariant } from '../cto.ts';
import { copyRef } from '../details/telling.ts';
import { relativeTime } from '../details/wording.ts';
import { Section } from '../frame.tsx';
import styles from '../panel.module.css';
import type { Ways } from './needs-you.tsx';
import { useNowCards } from './now-cards.ts';
import { ActionButton, Detail } from './pieces.tsx';

/** It alone follows the sessions' status, so the rest of the page is not drawn for that. */
export function NowRail({ ways }: { ways: Ways }) {
  const cards = useNowCards();
  if (cards.length === 0) return null;
  // A window without a session id still gets its card, but a press on it does nothing, as there is
  // no session to open.
  return (
    <Section bare title="Now">
      <div className={styles.narrowGrid}>
        {cards.map(({ id, sessionId, name, blocked, line }) => (
          <button
            key={id}
            type="button"
            className={styles.card}
            onClick={() => sessionId && ways.onOpenSession(sessionId)}
          >
            <span className={styles.row}>
              <StatusDot tone={blocked ? 'error' : 'accent'} />
              <span className={styles.line}>{name}</span>
              <Pill tone={blocked ? 'danger' : 'neutral'} border>
                {blocked ? 'Blocked' : 'Working'}
              </Pill>
            </span>
            <small className={styles.line}>{line}</small>
          </button>
        ))}
      </div>
    </Section>
  );
}

interface FinishedProps {
  items: FinishedItem[];
  now: number;
  ways: Ways;
  onShowLogs: (job: FinishedItem) => void;
}

/**
 * The action from `finishedVariant` decides the whole row: `open` is a turn whose button leads to
 * its session, `logs` a failed job whose detail the caller shows in a dialog, and `none` a job
 * that is done and has no button.
 */
export function JustFinishedRail({ items, now, ways, onShowLogs }: FinishedProps) {
  return (
    <Section bare title="Just finished">
      <ul className={styles.list}>
        {items.map((item, index) => {
          const { action } = finishedVariant(item);
          const isTurn = action === 'open';
          // A job on branch `login` reads `branch login`; with the branch empty or missing, its
          // name is used.
          const where = item.branch ? `branch ${item.branch}` : item.name;
          // Keyed by position: when an item is put in at the top, each row is redrawn with another
          // item. State kept inside a row would therefore pass to the wrong one.
          return (
            <li key={index}>
              <span className={styles.tier}>
                <Pill tone={action === 'logs' ? 'danger' : 'neutral'} border>
                  {{ open: 'turn', logs: 'failed', none: 'done' }[action]}
                </Pill>
              </span>
              <div className={styles.grow}>
                <p className={styles.line}>{isTurn ? item.oneLiner : item.name}</p>
                <small>
                  {isTurn ? item.sessionID : where}
                  {item.ts !== null && ` · ${relativeTime(item.ts, now)}`}
                </small>
              </div>
              {action !== 'none' && (
                <Button
                  tone="default"
                  size="sm"
                  onClick={() => (isTurn ? ways.onOpenSession(item.sessionID) : onShowLogs(item))}
                >
                  {isTurn ? 'Open' : 'Logs'} <span aria-hidden="true">→</span>
                </Button>
              )}
            </li>
          );
        })}
      </ul>
    </Section>
  );
}

/**
 * `open` is separate from having a job. The dashboard keeps the job and passes `inFront`, so the
 * dialog hides while the dashboard is behind and comes back with the same job; `onClose` is what
 * clears it. An empty detail gets the same placeholder as a missing one.
 */
export const JobLogsModal = ({
  job,
  open,
  onClose,
}: {
  job: FinishedItem;
  open: boolean;
  onClose: () => void;
}) => (
  <Modal open={open} size="lg" label={`Job logs: ${job.name}`} onDismiss={onClose}>
    <Question
      title={`Job logs — ${job.name}`}
      body={<Detail text={job.detail || 'No failure detail recorded.'} />}
    >
      <Button tone="default" onClick={onClose}>
        Close
      </Button>
    </Question>
  </Modal>
);

/**
 * Ends when the request has been answered, not when the new digest is there, which is why the
 * words for success speak only of a start.
 */
const regenerate = () =>
  attempt('regenerate the digest', () => boxApi().ctoDigestNow(), {
    done: 'Digest regeneration started — the pane refreshes when it lands',
    unknown: 'unknown error',
  });

/**
 * Two kinds of waiting meet here. `busy` comes from the overview's data and changes the words, in
 * the bar and in the digest's section alike. `ActionButton` adds its own while `regenerate` is
 * pending, which disables the button but leaves `Digest now` on it.
 */
export const DigestButton = ({
  busy,
  ...button
}: {
  busy: boolean;
  ariaLabel: string;
  tone?: 'ghost';
  size?: 'sm';
  hook?: string;
}) => (
  <ActionButton ariaDisabled={busy} act={regenerate} {...button}>
    {busy ? 'Generating…' : 'Digest now'}
  </ActionButton>
);

function DigestRow({ item, digestId, ways }: { item: DigestItem; digestId?: string; ways: Ways }) {
  const [open, setOpen] = useState(false);
  function showEvidence() {
    // Not awaited, so a slow box doesn't hold up the evidence. The button is drawn only when
    // `refs` has an entry, so the empty string is a mere fallback.
    void boxApi().ctoDigestOpened({ item: item.refs[0] ?? '', expand: false, digestId });
    // A `jump` opens the ref as a session; with another kind the ref is copied, and an empty one
    // leads to nothing.
    const { kind, ref } = digestEvidenceAction(item.refs, ways.knownSessions);
    if (kind === 'jump') ways.onOpenSession(ref);
    else if (ref) void copyRef(ref);
  }
  function toggle() {
    // Only opening is reported. `open` still has its value from before the press, so opening,
    // closing and opening again sends two reports.
    if (!open) void boxApi().ctoDigestOpened({ item: item.text, expand: true, digestId });
    setOpen(!open);
  }
  // A tier `high` is shown as `High`. For an empty tier `charAt` gives an empty string, where an
  // index would give undefined and the call after it would throw.
  return (
    <li className={styles.top}>
      <span className={styles.tier}>
        <Pill tone="neutral" border>
          {item.tier.charAt(0).toUpperCase() + item.tier.slice(1)}
        </Pill>
      </span>
      <div className={styles.grow}>
        <p>{item.text}</p>
        {item.sub && <small>{item.sub}</small>}
        <small className={styles.wrap}>
          {item.refs.length > 0 && (
            <button type="button" className={LINK_BTN} onClick={showEvidence}>
              view evidence →
            </button>
          )}
          {digestExpandable(item) && (
            <button type="button" className={styles.quiet} aria-expanded={open} onClick={toggle}>
              technical detail {open ? '▾' : '▸'}
            </button>
          )}
        </small>
        {open && <Detail text={item.deep} />}
      </div>
    </li>
  );
}

export function DigestSection({
  digest,
  busy,
  ways,
  onOpenHeld,
}: {
  digest: CtoDigest;
  busy: boolean;
  ways: Ways;
  onOpenHeld: () => void;
}) {
  const { id, items, heldSuggestions: held } = digest;
  // The rows' keys join the digest's id and the position, such as `d1 0`. When digest `d2` arrives
  // the key becomes `d2 0`, React mounts a new row, and a technical detail left open doesn't carry
  // over to another item. The foot appears only when the held count is above zero.
  return (
    <Section
      bare
      title="While you were away"
      end={
        <DigestButton
          busy={busy}
          tone="ghost"
          size="sm"
          hook={styles.flushEnd}
          ariaLabel="Regenerate digest"
        />
      }
    >
      <ul className={styles.list}>
        {items.map((item, index) => (
          <DigestRow key={`${id} ${index}`} item={item} digestId={id} ways={ways} />
        ))}
        {held > 0 && (
          <li className={styles.foot}>
            I held back {held} {held === 1 ? 'suggestion' : 'suggestions'} while you were away.
            <button type="button" className={LINK_BTN} onClick={onOpenHeld}>
              review →
            </button>
          </li>
        )}
      </ul>
    </Section>
  );
}
