/** Which of the conversations that a limit stopped go on by themselves when it resets. */
import { useEffect, useState } from 'react';
import type { UsageResumeRow, UsageResumeView } from '../../../shared/accounts.ts';
import { boxApi } from '../../foundation/api.ts';
import { useNow } from '../../foundation/clock.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Modal } from '../../foundation/kit/dialogs.tsx';
import { Choice } from '../../foundation/kit/form.tsx';
import { Pill } from '../../foundation/kit/labels.tsx';
import { Callout, ErrorLine, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { useRead } from '../../foundation/use-read.ts';
import { failureText, isUnknownChannelError } from '../../rules/failures.ts';
import { formatTokens } from '../../rules/format.ts';
import { formatResetAt, formatResetDistance } from '../../rules/reset-words.ts';
import { isFiniteNum, listOf } from '../../rules/values.ts';
import looks from '../looks.module.css';
import { PlainPill } from '../pieces.tsx';
import { reconcileResumeSelection } from '../stopped.ts';
import styles from './usage-resume-modal.module.css';

/**
 * Ticks that follow each other within this time lead to one request for a plan, not one for each.
 */
const PLAN_DEBOUNCE_MS = 150;
/**
 * Stands in as heading and dialog label until the box sends a title.
 */
const TITLE = 'Resume after limit reset';

/**
 * Reads the list and brings it into a shape the rendering can rely on: groups is an array, and no
 * group or row is empty, so the code below reads their fields without checks.
 */
async function readView(): Promise<UsageResumeView> {
  const view = await boxApi().usageStoppedView();
  // The optional chaining makes an empty reply fail here as well, with a message that the list
  // shows as its load error.
  if (!Array.isArray(view?.groups)) throw new Error('Unexpected response from the box.');
  const groups = view.groups
    .filter(Boolean)
    .map(group => ({ ...group, rows: listOf(group.rows).filter(Boolean) }));
  return { ...view, groups };
}

export function UsageResumeModal({ open, onClose }: { open: boolean; onClose: () => void }) {
  // Held above the list because the Modal needs it as its label, while only StoppedList learns the
  // title from the box.
  const [title, setTitle] = useState(TITLE);
  const close = () => {
    // Not awaited, and a failure is only logged: the dialog must close even if the box can't note
    // the visit. Dismissing, the Close button and a successful apply all come through here.
    boxApi()
      .usageStoppedStampLastLooked()
      .catch(error => console.warn('[usage-resume] stamp-last-looked failed:', error));
    onClose();
  };
  return (
    <Modal open={open} size="lg" tall padded={false} label={title} onDismiss={close}>
      <StoppedList onTitle={setTitle} onClose={close} />
    </Modal>
  );
}

/** Lives for one opening of the dialog. */
function StoppedList({ onTitle, onClose }: { onTitle: (title: string) => void; onClose: () => void }) {
  // Reads again when the box reports a change. The subscription is called optionally, since the
  // method may not exist on the api.
  const list = useRead('stopped', readView, {
    changes: (api, changed) => [api.onUsageStoppedUpdated?.(changed)],
    steady: true,
  });
  // A failed read hides a list that was loaded earlier, so nobody chooses from rows that may be
  // out of date.
  const view = list.error ? null : list.data;
  const title = view?.title || TITLE;
  // An effect, because a component may not set its parent's state while it renders.
  useEffect(() => onTitle(title), [onTitle, title]);

  /** Null until the user chooses. */
  const [chosen, setChosen] = useState<ReadonlySet<string> | null>(null);
  const rows = view?.groups.flatMap(group => group.rows) ?? [];
  const ids = rows.map(row => row.conversation);
  // Until the user chooses, the armed conversations are the selection, and it follows the box.
  // After that the user's own set counts, checked against the ids now in the list.
  const selection = reconcileResumeSelection({
    selection: chosen ?? new Set(),
    pristine: chosen === null,
    ids,
    armedIds: rows.filter(row => row.armed).map(row => row.conversation),
  });
  // An array because the box call takes one and because JSON.stringify would turn a Set into "{}",
  // which would hide changes from the plan's key below.
  const selected = [...selection];
  const selectedRows = rows.filter(row => selection.has(row.conversation));
  // An empty list doesn't count as fully selected, though 0 equals 0; otherwise the button would
  // offer to uncheck nothing.
  const allSelected = rows.length > 0 && selectedRows.length === rows.length;
  // A row without a cost adds nothing: two rows of 750 tokens give 1500, whatever a third without
  // figures may cost.
  const batchTotal = selectedRows.reduce((sum, { cost }) => sum + (cost?.reReadTokens || 0), 0);
  // Here a missing cost counts as cold, so the note warns too much rather than too little.
  const cold = selectedRows.filter(({ cost }) => !cost?.warm).length;

  // The key holds the selection and the whole view, so a tick or a change from the box asks for a
  // new plan. With no conversations the key is null, as there is nothing to plan. The dry run asks
  // what an apply would do and leaves the doing to the button.
  const plan = useRead(
    view?.totalCount ? JSON.stringify([selected, view]) : null,
    () => boxApi().usageStoppedApply({ selected, dryRun: true }),
    { debounceMs: PLAN_DEBOUNCE_MS },
  );
  // The last plan stays while the next is asked for, or the button would blink at every tick.
  const [planned, setPlanned] = useState(plan.data);
  // A failed plan counts as none, so the button doesn't keep the title of a plan that no longer
  // fits.
  const latest = plan.error ? null : plan.data;
  // Set during rendering, which React follows with another render at once; it ends as soon as both
  // values are the same. While a plan is loading the old one is kept.
  if (!plan.loading && planned !== latest) setPlanned(latest);

  const apply = useAction(
    null,
    async () => {
      const reply = await boxApi().usageStoppedApply({ selected });
      // A partly failed apply is treated as a failure although the reply says ok: throwing puts
      // the message above the foot and keeps the dialog open with the selection as it was.
      if (!reply?.ok || listOf(reply.failed).length > 0)
        throw new Error(reply?.message || "Couldn't update.");
    },
    {
      reload: list.reload,
      // Compares both ways: with a chosen and b not, it takes a armed and b unarmed. A
      // conversation that is still armed though unticked means that it isn't done.
      isDone: ({ groups }: UsageResumeView) =>
        groups.every(({ rows }) =>
          rows.every(({ armed, conversation }) => armed === selected.includes(conversation)),
        ),
    },
  );

  // Starts from the selection in force, not from the user's earlier choice, which may still be
  // null. With a armed by the box, a first tick on b gives a and b, not b alone. Setting it also
  // ends the following of the box.
  const choose = (id: string, on: boolean) =>
    setChosen(new Set(on ? [...selected, id] : selected.filter(each => each !== id)));

  // The main button takes its words from the plan; before the first one arrives, three ticked rows
  // give "Resume 3 at reset", or "Update" if something is armed already. It closes the dialog only
  // when the run reports that it is done. The cold note puts the count in place of "{n}", except
  // for one row, which has a sentence of its own.
  return (
    <>
      <div className={styles.head}>
        <h2 className={styles.title} tabIndex={-1}>
          {title}
        </h2>
        {view && <p className={looks.faint}>{view.header}</p>}
      </div>
      <div className={classes(looks.pile, styles.body)}>
        {list.loading && <p className={looks.faint}>Loading…</p>}
        {list.error &&
          (isUnknownChannelError(list.error) ? (
            <UpdateBoxNote />
          ) : (
            <ErrorLine message={`Couldn't load the list — ${failureText(list.error)}`} />
          ))}
        {view && (
          <>
            <div className={looks.line}>
              <Button
                tone="default"
                size="sm"
                disabled={rows.length === 0}
                onClick={() => setChosen(new Set(allSelected ? [] : ids))}
              >
                {allSelected ? 'Uncheck all' : 'Check all'}
              </Button>
              <span className={classes(looks.help, looks.push)}>
                {selected.length} of {rows.length} selected
              </span>
            </div>
            {view.groups.length === 0 && <p className={looks.faint}>{view.emptyText}</p>}
            {view.groups.map(({ workspace, rows }, at) => (
              <section key={at} className={classes(looks.pile, looks.tight)}>
                <h3 className={classes(looks.caps, styles.workspace)}>{workspace}</h3>
                {rows.map(row => (
                  <StoppedRow
                    key={row.conversation}
                    row={row}
                    checked={selection.has(row.conversation)}
                    onChange={on => choose(row.conversation, on)}
                  />
                ))}
              </section>
            ))}
            {cold > 0 && view.coldNote && (
              <Callout tone="warn" size="note">
                {cold === 1 ? view.coldNote.one : view.coldNote.many?.replace('{n}', String(cold))}
              </Callout>
            )}
          </>
        )}
      </div>
      {apply.error && (
        <div className={styles.result}>
          <ErrorLine message={apply.error} />
        </div>
      )}
      <div className={classes(looks.line, styles.foot)}>
        <p className={styles.sum}>
          <b>{selected.length} selected</b>
          <span className={looks.faint}>
            {batchTotal > 0 ? ` · ≈ ${formatTokens(batchTotal)} re-read` : ' · no extra cost'}
          </span>
        </p>
        <Button tone="default" onClick={onClose}>
          {view?.hasArmed ? 'Close' : 'Cancel'}
        </Button>
        <Button
          tone="primary"
          ariaDisabled={!planned?.canApply || apply.busy}
          onClick={() => void apply.run().then(done => done && onClose())}
        >
          {planned?.title ?? (view?.hasArmed ? 'Update' : `Resume ${selected.length} at reset`)}
        </Button>
      </div>
    </>
  );
}

/**
 * Without a finite reset time only the label is left, as "5-hour" for a window whose resetsAt is
 * null.
 */
function limitWords({ label, resetsAt }: UsageResumeRow['window'], now: number): string {
  if (!isFiniteNum(resetsAt)) return label;
  // Both parts use the same moment, so the hour and the distance can't disagree.
  return `${label} · ${formatResetAt(resetsAt, now)} · in ${formatResetDistance(resetsAt - now)}`;
}

interface StoppedRowProps {
  row: UsageResumeRow;
  checked: boolean;
  onChange: (checked: boolean) => void;
}

/**
 * Keeps no tick of its own: checked comes from the list's selection, and a change goes up through
 * onChange and returns as a prop.
 */
function StoppedRow({ row, checked, onChange }: StoppedRowProps) {
  const { name, armed, isNew, snippet, provider, model, window, cost } = row;
  // Each row has its own clock, so a passing minute redraws the rows and not the whole list with
  // its plan.
  const now = useNow();
  // Parts that the box left out are skipped, save provider and model, which show a dash so that
  // their pill keeps its form.
  return (
    <Choice
      type="checkbox"
      className={styles.stopped}
      aria-label={`Resume ${name}`}
      checked={checked}
      onChange={event => onChange(event.target.checked)}
    >
      <span className={looks.line}>
        <span className={classes(looks.medium, looks.cut)} title={name}>
          {name}
        </span>
        {armed && <Pill tone="accent">armed</Pill>}
        {isNew && <PlainPill>new</PlainPill>}
      </span>
      {snippet && (
        <span className={classes(looks.help, looks.cut, styles.under)} title={snippet}>
          {snippet}
        </span>
      )}
      <span className={classes(styles.facts, styles.under)}>
        <PlainPill>
          <code>{provider || '—'}</code> {model || '—'}
        </PlainPill>
        {window && <Pill tone="warn">{limitWords(window, now)}</Pill>}
        {cost && (cost.warm ? <Pill tone="ok">{cost.label}</Pill> : <PlainPill>{cost.label}</PlainPill>)}
      </span>
    </Choice>
  );
}
