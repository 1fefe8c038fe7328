/** One look in the morning: what needs an answer, what was found, what runs, and which routines there are. */
import { CircleHelp, type LucideIcon, Plus, Shield } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Routine, RoutineRun, RoutinesSummary } from '../../../shared/routines.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Pill, StatusDot } from '../../foundation/kit/labels.tsx';
import type { Read } from '../../foundation/use-read.ts';
import { signsWrittenOut } from '../../rules/direction-signs.ts';
import { couldNot, useMoveBack } from '../actions.ts';
import { agoText, clockHM } from '../dates.ts';
import { RoutineGlyph, Ticking } from '../pieces.tsx';
import { beginOf, dotted, runElapsed, WAITING_FOR_ANSWER } from '../runs.ts';
import { projectLabel } from '../wording.ts';
import { FaintLine, PageColumn, RoutinesPage, Section } from './frame.tsx';
import styles from './home.module.css';
import { RoutinesTable } from './routines-table.tsx';
import { UnreadSection } from './unread.tsx';

interface RoutinesPaneProps {
  /**
   * The whole read and not just its data, since the pane also needs the error and a way to read
   * again.
   */
  summary: Read<RoutinesSummary | null>;
  onOpenRoutine: (id: string) => void;
  onOpenFinding: (run: RoutineRun) => void;
  onAnswer: (runId: string) => void;
  onNew: () => void;
}

/**
 * Draws the start page from a single summary, with what waits for the user at the top and the list
 * of routines at the end. Opening and answering are left to the parent's callbacks. `reload` goes
 * down to the sections for needs, unread reports and the table, so that they can have the summary
 * read again; the running section only shows.
 */
export function RoutinesPane({
  summary: read,
  onOpenRoutine,
  onOpenFinding,
  onAnswer,
  onNew,
}: RoutinesPaneProps) {
  const { data: summary, error, reload } = read;
  // One element for two places: beside the title, and in the banner that takes the place of an
  // empty table.
  const newRoutine = (
    <Button tone="primary" onClick={onNew}>
      <Plus size={16} />
      New routine
    </Button>
  );
  // Data is asked for before the error, so a summary that is at hand stays on the page even if
  // `error` is set. Only without one does the faint line appear, and there `error` tells a failed
  // read from one that is still under way.
  return (
    <RoutinesPage path={[{ label: 'Routines' }]}>
      <PageColumn>
        <div className={styles.title}>
          <div>
            <h1>Routines</h1>
            <p>
              Recurring work that starts a fresh session each time it runs. Results land here and stay out of
              the sidebar.
            </p>
          </div>
          {newRoutine}
        </div>
        {summary ? (
          <>
            <NeedsYou summary={summary} onAnswer={onAnswer} reload={reload} />
            <UnreadSection summary={summary} onOpen={onOpenFinding} reload={reload} />
            <RunningNow summary={summary} />
            <Section title="Your routines" count={summary.routines.length}>
              {summary.routines.length > 0 ? (
                <RoutinesTable summary={summary} onOpen={onOpenRoutine} reload={reload} />
              ) : (
                <div className={styles.banner}>
                  <RoutineGlyph />
                  <div className={styles.lines}>
                    <b>No routines yet</b>
                    <small>
                      Ask in any chat — “every weekday at 9, summarize yesterday's analytics” — or create one
                      here.
                    </small>
                  </div>
                  {newRoutine}
                </div>
              )}
            </Section>
          </>
        ) : (
          <FaintLine>{error ? couldNot('load routines', error) : 'Loading routines…'}</FaintLine>
        )}
      </PageColumn>
    </RoutinesPage>
  );
}

interface NeedsYouProps extends Pick<RoutinesPaneProps, 'onAnswer'> {
  summary: RoutinesSummary;
  reload: () => Promise<unknown>;
}

/**
 * Brings together runs that wait for an answer and routines that lost their chat, and counts both:
 * two runs and one routine give 3. With neither, the comparison is false and the section is left
 * out, heading included. Runs are answered through the parent, while an orphan is moved back right
 * here and therefore gets `reload`.
 */
const NeedsYou = ({ summary: { needs, orphaned }, onAnswer, reload }: NeedsYouProps) =>
  needs.length + orphaned.length > 0 && (
    <Section title="Needs you" count={needs.length + orphaned.length}>
      {needs.map(run => (
        <NeedsCard key={run.id} run={run} onAnswer={onAnswer} />
      ))}
      {orphaned.map(routine => (
        <OrphanCard key={routine.id} routine={routine} reload={reload} />
      ))}
    </Section>
  );

/**
 * `about` is a node because a run passes a text that ticks, and an orphaned routine a plain one.
 * `children` holds the button.
 */
interface CallForHelpProps {
  icon: LucideIcon;
  about: ReactNode;
  question: string;
  children: ReactNode;
}

const CallForHelp = ({ icon, about, question, children }: CallForHelpProps) => (
  <div className={styles.needs}>
    <RoutineGlyph icon={icon} />
    <div className={styles.lines}>
      <small>{about}</small>
      <b>{question}</b>
    </div>
    {children}
  </div>
);

function NeedsCard({ run, onAnswer }: { run: RoutineRun } & Pick<NeedsYouProps, 'onAnswer'>) {
  // A run may wait without having a question on record; a general wording then takes its place.
  const question = run.question ?? WAITING_FOR_ANSWER;
  // A permission is known by its text alone, so whoever words these questions has to keep this
  // beginning. The space counts: "Allow edits?" gets the shield, "Allowed?" doesn't.
  const isPermission = question.startsWith('Allow ');
  // A function of the time, for `Ticking` to call, so that the age in it can grow while the card
  // stands.
  const about = (now: number) =>
    dotted(
      run.routineName,
      run.projectName,
      `asked ${agoText(beginOf(run), now)} ago`,
      'paused until you answer',
    );
  // A permission is shown without quotation marks and goes through `signsWrittenOut` first. Any
  // other question is quoted as it is.
  return (
    <CallForHelp
      icon={isPermission ? Shield : CircleHelp}
      about={<Ticking text={about} />}
      question={isPermission ? signsWrittenOut(question) : `“${question}”`}
    >
      <Button tone="primary" onClick={() => onAnswer(run.id)}>
        Answer
      </Button>
    </CallForHelp>
  );
}

/**
 * A component for each orphan, because `useMoveBack` is a hook and couldn't be called in a loop
 * over a list whose length changes.
 */
function OrphanCard({ routine, reload }: { routine: Routine } & Pick<NeedsYouProps, 'reload'>) {
  const moveBack = useMoveBack(routine, reload);
  return (
    <CallForHelp
      icon={CircleHelp}
      about={dotted(routine.name, projectLabel(routine))}
      question={`${routine.name} lost its chat. Move it back to Routines?`}
    >
      <Button tone="primary" loading={moveBack.busy} onClick={() => void moveBack.run()}>
        Move back
      </Button>
    </CallForHelp>
  );
}

/**
 * Holds just the triggers that get a pill in the queue. A run with another trigger is listed
 * without one.
 */
const WHY_IT_WAITS = new Map([
  ['manual', 'you pressed Run now'],
  ['catch_up', 'caught up'],
]);

/**
 * Left out entirely when nothing runs and nothing waits, so "Nothing waiting" can only appear
 * beside a running one.
 */
function RunningNow({ summary: { running, waiting, concurrency } }: { summary: RoutinesSummary }) {
  if (running.length + waiting.length === 0) return null;
  // Fills the column up to the limit: with a `concurrency` of 3 and one run there are two free
  // slots, 0 and 1, which serve as keys. Should more run than the limit allows, the length is
  // negative, and `Array.from` takes that as 0.
  const freeSlots = Array.from({ length: concurrency - running.length }, (_, slot) => slot);
  // The number before a waiting run is its position in the array plus one, so it is the place in
  // line only if `waiting` comes in the order of the queue.
  return (
    <Section title="Running now" hint={`${concurrency} at a time; the rest wait their turn`}>
      <div className={styles.slots}>
        <div>
          <h2>Running</h2>
          {running.map(run => (
            <p key={run.id} className={styles.slot}>
              <StatusDot tone="running" />
              <b title={run.routineName}>{run.routineName}</b>
              <time>
                <Ticking text={now => runElapsed(run, now)} />
              </time>
            </p>
          ))}
          {freeSlots.map(slot => (
            <p key={slot} className={styles.free}>
              Free
            </p>
          ))}
        </div>
        <div>
          <h2>Waiting</h2>
          {waiting.length === 0 && <p className={styles.nothing}>Nothing waiting</p>}
          {waiting.map((run, at) => (
            <p key={run.id} className={styles.slot}>
              <span className={styles.place}>{at + 1}</span>
              <b title={run.routineName}>{run.routineName}</b>
              {WHY_IT_WAITS.has(run.trigger) && (
                <Pill tone="neutral" border>
                  {WHY_IT_WAITS.get(run.trigger)}
                </Pill>
              )}
              <time>queued {clockHM(run.queuedAt)}</time>
            </p>
          ))}
          <small>
            A run is never skipped because the box is busy; it waits here. A routine that's already waiting
            isn't queued twice. A run waiting on your answer gives up its slot.
          </small>
        </div>
      </div>
    </Section>
  );
}
