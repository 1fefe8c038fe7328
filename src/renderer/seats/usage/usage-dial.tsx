/** The ring beside a composer that tells how much of the plan is used, and the table of seats behind it. */
import { type CSSProperties, memo, useEffect, useMemo, useRef, useState } from 'react';
import { openAccountsSettings, refreshAccounts, refreshSessionSeat } from '../../foundation/accounts.ts';
import { useNow } from '../../foundation/clock.ts';
import { IconButton, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { Popover } from '../../foundation/kit/popover.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { listOf } from '../../rules/values.ts';
import looks from '../looks.module.css';
import { nextSeatHint } from '../next-seat.ts';
import { PlainPill } from '../pieces.tsx';
import { hasSeatChoice } from '../places.ts';
import { selectProviderView, selectUsageSnapshot } from '../seat-choice.ts';
import { providerLabel } from '../seat-words.ts';
import { ResignSeatFlow, type ResignTarget, resignTarget } from '../sign-in/late-resign.ts';
import { clampPct, formatUpdatedAgo, usagePopoverMinWidth, usageStale } from '../usage-windows.ts';
import { type Dial, deriveDial, dialTooltip, layOutSeatTable, type SeatTableLayout } from './dial-state.ts';
import { toneRingColor } from './meters.tsx';
import { useSeatSwitch } from './seat-switch.tsx';
import { SeatTable } from './seat-table.tsx';
import styles from './usage-dial.module.css';

interface UsageDialProps {
  /** The chat engine's provider of the model in use. */
  providerID: string | null | undefined;
  sessionId?: string | null;
}

/** In an error boundary of its own, so that figures which can't be drawn don't take the composer with them. */
export const UsageDial = memo((props: UsageDialProps) => (
  <ErrorBoundary store={useStore} fallback={() => null}>
    <DialButton {...props} />
  </ErrorBoundary>
));

/**
 * Turns the stored figures into a dial in steps: usage and accounts give the snapshot and the
 * view, deriveDial joins them, and the table is laid out from the result. A step without input
 * yields nothing, and then no ring is drawn.
 */
function DialButton({ providerID, sessionId }: UsageDialProps) {
  const usage = useStore(state => state.usage);
  const accounts = useStore(state => state.accounts);
  const alwaysShow = useStore(state => state.alwaysShowUsage);
  // Without a session this is null; a session that has no entry in the store yet gives undefined.
  const sessionSeat = useStore(state => (sessionId ? state.sessionSeats[sessionId] : null));
  const [open, setOpen] = useState(false);
  const [pointed, setPointed] = useState(false);
  // The clock is wanted only while someone can see the time count: with the table open or the
  // pointer on the ring.
  const now = useNow(open || pointed);
  // Kept here and not in the popover, because the popover closes when the flow starts and would
  // take the flow's state with it.
  const [resigning, setResigning] = useState<ResignTarget | null>(null);
  const button = useRef<HTMLButtonElement>(null);

  const view = useMemo(() => selectProviderView(accounts, usage, providerID), [accounts, usage, providerID]);
  const multi = hasSeatChoice(view);
  // The seat of a session matters only where there are several to choose from, so a single seat
  // causes no request. It is asked for again when the conversation changes.
  useEffect(() => {
    if (multi) void refreshSessionSeat(sessionId);
  }, [multi, sessionId]);

  const base = selectUsageSnapshot(usage, providerID);
  // No snapshot for this provider means no dial, however the other settings stand.
  const dial = base && deriveDial(base, view, sessionSeat, alwaysShow, now);
  // An open table stays, also when a switch of seats takes the ring's reason away.
  const shown = dial && (dial.ring.visible || open) ? dial : null;
  // Setting state while rendering makes React render again at once, and the condition ends it
  // after one round because open is then false. Without this, open would stay true after the
  // figures vanished, and the table would spring up unasked when they came back.
  if (open && !shown) setOpen(false);
  // Laid out only for an open table, so a closed dial doesn't pay for it when the figures change.
  const table = shown && open ? layOutSeatTable(shown) : null;

  // Opening asks for fresh accounts and the session's seat but waits for neither: the table opens
  // with what the store holds and follows when the answers arrive. Closing asks for nothing.
  const toggle = () => {
    if (!open) {
      void refreshAccounts();
      void refreshSessionSeat(sessionId);
    }
    setOpen(!open);
  };
  const close = () => setOpen(false);
  const endResign = () => setResigning(null);

  // The popover is mounted only while there is a table, hence its fixed open prop, and its width
  // follows the number of window columns. ResignSeatFlow is its sibling, not its child, so it
  // stays when the popover goes.
  return (
    <>
      {shown && (
        // The dial may have stood for hours: its tooltip counts while it is pointed at.
        <span
          className={styles.place}
          onPointerEnter={() => setPointed(true)}
          onPointerLeave={() => setPointed(false)}
        >
          <IconButton
            label="plan usage"
            title={dialTooltip(shown, now)}
            icon={<Ring dial={shown} />}
            ariaHaspopup="dialog"
            ariaExpanded={open}
            buttonRef={button}
            onClick={toggle}
          />
        </span>
      )}
      {shown && table && (
        <Popover
          open
          onClose={close}
          anchorRef={button}
          placement="above"
          ariaLabel="Plan usage"
          surfaceClassName={classes(looks.pile, styles.popover)}
          surfaceStyle={{ width: usagePopoverMinWidth(table.columns.length) }}
        >
          <UsagePopoverBody
            dial={shown}
            table={table}
            nowMs={now}
            onNavigate={close}
            onResign={target => {
              // Both updates belong to one event: the table goes and the sign-in flow takes its
              // place.
              close();
              setResigning(target);
            }}
          />
        </Popover>
      )}
      {resigning && <ResignSeatFlow {...resigning} onDone={endResign} onCancel={endResign} />}
    </>
  );
}

/**
 * Colour and share reach the stylesheet as custom properties: a pct of 40 becomes a --used of
 * "40%". The cast is needed because CSSProperties doesn't know such names.
 */
const Ring = ({ dial: { ring, moveComing } }: { dial: Dial }) => (
  <span className={styles.ring}>
    <i
      className={classes(
        styles.disc,
        ring.tone === 'over' && styles.over,
        ring.awaitingReset && styles.resetting,
      )}
      style={{ '--tone': toneRingColor(ring.tone), '--used': `${clampPct(ring.pct)}%` } as CSSProperties}
    />
    {moveComing && <i className={styles.moving}>↷</i>}
  </span>
);

interface UsagePopoverBodyProps {
  dial: Dial;
  table: SeatTableLayout;
  nowMs: number;
  /**
   * Called before leaving for the settings, so that the popover doesn't stay open over them.
   */
  onNavigate: () => void;
  onResign: (target: ResignTarget) => void;
}

/**
 * Mounted only while the table is open, so the state of the seat switcher, such as an unanswered
 * question, ends with the popover.
 */
function UsagePopoverBody({ dial, table, nowMs, onNavigate, onResign }: UsagePopoverBodyProps) {
  const { snapshot, state, current } = dial;
  // With a single seat the view is withheld. That one null removes the mode pill, the "Manage
  // seats" button and the rows' switch buttons, and makes the switcher ignore requests.
  const view = dial.multi ? dial.view : null;
  const switcher = useSeatSwitch(view);
  // False without a view too, so the hint about the next seat is worked out only for several seats
  // in automatic mode.
  const isAuto = view?.mode === 'auto';
  const manage = () => {
    onNavigate();
    openAccountsSettings(snapshot.provider);
  };
  // One window without a tone is enough to show the update note, as its colour can't be told.
  // Entries among the extras are read with optional chaining, so an empty one gives a blank line
  // instead of an error.
  return (
    <>
      <div className={looks.line}>
        <h2 className={looks.heading}>{providerLabel(snapshot.provider)}</h2>
        <span className={classes(looks.help, looks.push, looks.cut)}>{snapshot.planLabel}</span>
        {view && (
          <PlainPill
            title={
              isAuto
                ? 'Automatic: Brelo picks a seat per conversation'
                : 'Manual: every conversation uses the seat you chose'
            }
          >
            {isAuto ? 'Automatic' : 'Manual'}
          </PlainPill>
        )}
      </div>
      {state.awaitingReset && (
        <p className={looks.help}>Quota is being reset. Usage numbers might look off for a few minutes.</p>
      )}
      <SeatTable
        {...table}
        view={view}
        nextId={isAuto ? nextSeatHint(view, current?.seat.id, nowMs) : null}
        nowMs={nowMs}
        switcher={switcher}
        onResign={(seat, accountLabel) => onResign(resignTarget(snapshot.provider, seat, accountLabel))}
      />
      {snapshot.windows.some(({ tone }) => !tone) && (
        <UpdateBoxNote text="Update your box to see usage colours." />
      )}
      {listOf(snapshot.extras).map((extra, at) => (
        <p key={at} className={looks.line}>
          <span className={looks.faint}>{extra?.label}</span>
          <span className={classes(looks.figure, looks.push)}>{extra?.value}</span>
        </p>
      ))}
      <div className={classes(looks.line, looks.help)}>
        {view && (
          <button type="button" className={LINK_BTN} onClick={manage}>
            Manage seats
          </button>
        )}
        <span className={classes(looks.push, usageStale(snapshot.fetchedAt, nowMs) && looks.warn)}>
          {formatUpdatedAgo(snapshot.fetchedAt, nowMs)}
        </span>
      </div>
    </>
  );
}
