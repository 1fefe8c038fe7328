/*
 * Shows the facts held for one project, with a tab for its archive and chips to switch project.
 * The board is read once for the whole view and passed to the live facts, where a fact can be
 * corrected or pinned; the archive is read in pages of its own once its tab is opened. A ref holds
 * the picked project, and the reader looks at it at the time of each read, so it has to be set
 * before a reload or an adopted answer. A correction drops that pick and reads the board again.
 */
import { useRef, useState } from 'react';
import type { BlackboardRender } from '../../../shared/cto-details.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { INPUT_BASE, Segmented } from '../../foundation/kit/form.tsx';
import { useBusy } from '../../foundation/use-busy.ts';
import type { Read } from '../../foundation/use-read.ts';
import { useWriting } from '../../foundation/writing.ts';
import { failureText } from '../../rules/failures.ts';
import { attempt } from '../attempt.ts';
import { useAdoptingRead } from '../budget/use-adopting-read.ts';
import { Section } from '../frame.tsx';
import panel from '../panel.module.css';
import { type EvidenceProps, FactRow } from './fact-row.tsx';
import styles from './page.module.css';
import { ChipRow, Faint, LoadMore, Page, Unread } from './page.tsx';
import { tell, tellFailure, toldRead } from './telling.ts';
import { usePages } from './use-pages.ts';

const TABS = [
  { id: 'facts', label: 'Facts' },
  { id: 'archive', label: 'Archive' },
] as const;
/**
 * In characters, enforced by the input's maxLength while typing.
 */
const CORRECTION_MAX = 200;

/**
 * Without a project the box chooses one and names it in its answer.
 */
const readBoard = (project?: string) => boxApi().ctoFactsGet({ project });

export function BlackboardView({ onBack, ...evidence }: EvidenceProps & { onBack: () => void }) {
  const [tab, setTab] = useState<'facts' | 'archive'>('facts');
  // Undefined leaves the choice to the box. A ref suits it because the reader needs the current
  // value when it runs, and a change need not draw anything by itself.
  const picked = useRef<string>(undefined);
  // Numbers the project switches, so that an answer can tell whether a later switch has begun.
  const switches = useRef(0);
  // The inner function reads the ref when called, not when rendered, so a reload after a switch
  // asks for the newly picked project.
  const read = useAdoptingRead(
    'cto-facts',
    toldRead('the blackboard', () => readBoard(picked.current)),
  );
  // After a failed read this is null even if older data is still held. The error then takes the
  // visible place, while the parts drawn from read.data stay mounted.
  const board = read.error ? null : read.data;
  const project = read.data?.project ?? null;

  /** The project whose archive has been opened. */
  const [opened, setOpened] = useState<string | null>(null);
  // Setting state during render makes React render again at once, before the children. The
  // comparison ends that loop: once opened equals project, nothing is set. Going back to Facts
  // leaves opened as it is, so the pages already read stay in use.
  if (tab === 'archive' && opened !== project) setOpened(project);
  // The key is null until the archive of the current project has been opened, and it names the
  // project so that the pages of two projects are kept apart.
  const archive = usePages(
    project !== null && opened === project ? `cto-archive ${project}` : null,
    'the archive',
    async (before?: number) => {
      const { ok, error, entries, nextBefore, total } = await boxApi().ctoFactsArchiveGet({
        project: project ?? undefined,
        before,
      });
      // A refusal comes as an ordinary answer with ok false. Throwing turns it into a failed read,
      // like a lost connection, so it is not taken for an empty page.
      if (!ok) throw new Error(error || 'Your box refused it');
      return { rows: entries, nextBefore, total };
    },
  );

  // Reads the new board first and changes the view only when the answer is there, so a failed
  // switch leaves the old project in place.
  async function switchProject(next: string): Promise<void> {
    const turn = ++switches.current;
    try {
      const answer = await readBoard(next);
      // Lets the last pick win. Pick A (turn 1), then B (turn 2): if A's answer arrives last, 1 no
      // longer equals 2 and it is dropped before it touches the ref or the board.
      if (turn !== switches.current) return;
      // Set before the answer is adopted, so a read from here on asks for the same project as the
      // board that is shown.
      picked.current = next;
      await read.adopt(answer);
      // Closes the archive. If its tab is showing, the check during render opens it again for the
      // project now on the board.
      setOpened(null);
      // Picking the current project again leaves the archive's key as it was, so a fresh read has
      // to be asked for. Here project is still the one from the render in which the chip was
      // pressed.
      if (next === project && tab === 'archive') void archive.reload();
    } catch (error) {
      tellFailure(failureText(error, `Couldn't switch to ${next}`));
    }
  }

  /** As on opening, the box chooses the project. Only a line that comes back keeps the picked one. */
  function readAnew(): Promise<unknown> {
    // Must come before the reload, which reads the ref as it starts.
    picked.current = undefined;
    return read.reload();
  }

  function openTab(next: typeof tab): void {
    setTab(next);
    // An archive that was empty or failed is asked for again at each opening; one that has rows is
    // shown as it is.
    if (next === 'archive' && archive.rows.length === 0) void archive.reload();
  }

  // The live facts are hidden rather than removed, so an open correction survives a look at the
  // archive or a failed read. The archive's row key joins id and archive time, which keeps two
  // entries of one fact apart if their times differ.
  return (
    <Page
      title="Blackboard"
      onBack={onBack}
      tabs={<Segmented label="Blackboard" options={TABS} value={tab} onChange={openTab} />}
    >
      {read.data && read.data.projects.length > 0 && (
        <ChipRow label="Project" values={read.data.projects} current={project} onPick={switchProject} />
      )}
      {!board && <Unread what="the blackboard" error={read.error} reload={readAnew} />}
      {read.data && (
        <div className={styles.parts} hidden={!board || tab !== 'facts'}>
          <LiveFacts board={read.data} reload={read.reload} onCorrected={readAnew} {...evidence} />
        </div>
      )}
      {board && tab === 'archive' && (
        <>
          <Faint>Displaced facts, newest first ({archive.total} total).</Faint>
          {archive.rows.length > 0 && (
            <Section>
              {archive.rows.map(fact => (
                <FactRow key={`${fact.id} ${fact.archivedAt}`} fact={fact} struck {...evidence} />
              ))}
            </Section>
          )}
          {archive.rows.length === 0 &&
            (archive.error || archive.loading ? (
              <Unread what="the archive" {...archive} />
            ) : (
              <Faint>The archive is empty.</Faint>
            ))}
          <LoadMore {...archive} />
          <p className={styles.small}>Read-only — displaced facts stay out of the live board.</p>
        </>
      )}
    </Page>
  );
}

/**
 * The two ways to read again differ: reload keeps the picked project, while onCorrected lets the
 * box choose.
 */
interface LiveFactsProps extends EvidenceProps, Pick<Read<BlackboardRender>, 'reload'> {
  board: BlackboardRender;
  onCorrected: () => Promise<unknown>;
}

/**
 * Draws the active facts with their buttons and the superseded ones without. At most one fact has
 * its editor open.
 */
function LiveFacts({ board, reload, onCorrected, ...evidence }: LiveFactsProps) {
  const { project, active, superseded } = board;
  // The id of the fact whose editor is open, or null.
  const [correcting, setCorrecting] = useState<string | null>(null);
  // The fact last sent. It is not cleared afterwards, so it means something only together with
  // correction.busy: it locks the input of that fact and leaves another fact's input free.
  const [sent, setSent] = useState<string | null>(null);
  // The draft is named after the fact, so opening another fact's editor does not bring up this
  // one's words. Closing with the "Wrong?" button leaves the draft; Cancel and a successful
  // correction forget it.
  const { value: statement, change, forget } = useWriting(`CTO, correction of ${correcting}`, '');

  function closeEditor(factId = correcting): void {
    // Compares with the state at the time of the update. If another fact's editor was opened while
    // the correction was under way, that one stays open.
    setCorrecting(open => (open === factId ? null : open));
    forget();
  }

  const correction = useBusy(async (fact: { project: string; factId: string }) => {
    setSent(fact.factId);
    const send = () => boxApi().ctoFactCorrect({ ...fact, statement });
    // Tells from a freshly read board whether the correction has taken effect: the fact's id then
    // stands among the superseded ones.
    const isDone = (held: BlackboardRender) => held.superseded.some(({ id }) => id === fact.factId);
    // This reload keeps the picked project, so isDone looks at the board the fact belongs to. If
    // the attempt fails, the editor stays open with its text for another try.
    if (!(await attempt('send the correction', send, { refused: 'Correction failed' }, { reload, isDone })))
      return;
    closeEditor(fact.factId);
    tell('Correction applied — the fact was superseded', `bb-corr-${fact.factId}`);
    // Comes last because it gives up the picked project, so the board may change to another one.
    await onCorrected();
  });

  // The board is not read again after a pin, so the row keeps the age it showed before.
  async function pin(fact: { project: string; factId: string }): Promise<void> {
    const pinned = await attempt('pin', () => boxApi().ctoFactPin(fact), { refused: 'Pin failed' });
    if (pinned) tell('Pinned — the access clock was reset', `bb-pin-${fact.factId}`);
  }

  // Without a project neither the buttons nor the editor appear, since both calls need its name.
  return (
    <>
      <Section>
        {active.length === 0 && <Faint>No facts for this project yet.</Faint>}
        {active.map(fact => (
          <FactRow
            key={fact.id}
            fact={fact}
            {...evidence}
            actions={
              project && (
                <div className={styles.row}>
                  <Button
                    tone="ghost"
                    size="sm"
                    onClick={() => setCorrecting(correcting === fact.id ? null : fact.id)}
                  >
                    Wrong?
                  </Button>
                  <Button
                    tone="ghost"
                    size="sm"
                    hook={panel.flushEnd}
                    onClick={() => pin({ project, factId: fact.id })}
                  >
                    Pin
                  </Button>
                </div>
              )
            }
          >
            {project && correcting === fact.id && (
              <div className={styles.row}>
                <input
                  // biome-ignore lint/a11y/noAutofocus: it opens at a press, to be typed in.
                  autoFocus
                  className={INPUT_BASE}
                  aria-label="The correct statement"
                  placeholder="The correct statement…"
                  maxLength={CORRECTION_MAX}
                  value={statement}
                  readOnly={correction.busy && sent === fact.id}
                  onChange={event => change(event.target.value)}
                />
                <Button
                  tone="primary"
                  size="sm"
                  disabled={statement.trim() === ''}
                  ariaDisabled={correction.busy}
                  onClick={() => correction.run({ project, factId: fact.id })}
                >
                  Supersede
                </Button>
                <Button tone="ghost" size="sm" hook={panel.flushEnd} onClick={() => closeEditor()}>
                  Cancel
                </Button>
              </div>
            )}
          </FactRow>
        ))}
      </Section>
      {superseded.length > 0 && (
        <Section title="Superseded">
          {superseded.map(fact => (
            <FactRow key={fact.id} fact={fact} struck {...evidence} />
          ))}
        </Section>
      )}
      <p className={styles.small}>
        Wrong? sends a correction — the CTO treats your statement as authoritative. Pin resets a fact's decay
        clock.
      </p>
    </>
  );
}
