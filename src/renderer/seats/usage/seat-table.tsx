/** A row for each seat, a column for each kind of window. */
import { Fragment, useEffect, useRef } from 'react';
import type { ProviderView, Seat, UsageWindow } from '../../../shared/box-services.ts';
import { LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Pill, Tag } from '../../foundation/kit/labels.tsx';
import looks from '../looks.module.css';
import { seatStateText } from '../seat-words.ts';
import { clampPct, seatCellDisabled, usageColumnHeader, windowResetState } from '../usage-windows.ts';
import type { SeatTableLayout } from './dial-state.ts';
import { toneRingColor, WindowBar } from './meters.tsx';
import { ResetTimer } from './reset-timer.tsx';
import { type SeatSwitcher, SwitchQuestion } from './seat-switch.tsx';
import styles from './seat-table.module.css';

/**
 * What the table hands on to its rows unchanged. SeatTable gathers these fields with a rest
 * parameter and spreads them into each SeatRow, so a field added here reaches the rows without
 * further wiring.
 */
interface RowContext {
  /** Only when it has several seats. */
  view: ProviderView | null;
  /**
   * One sample window for each column. It supplies the heading and the kind by which cells find
   * their own window; the figures in a cell come from the row's seat.
   */
  columns: UsageWindow[];
  nowMs: number;
  switcher: SeatSwitcher;
}

interface SeatTableProps extends RowContext, SeatTableLayout {
  /**
   * The seat to tag as "next" among the grouped rows; null tags none.
   */
  nextId: string | null;
  onResign: (seat: Seat, accountLabel: string) => void;
}

export function SeatTable({ first, groups, nextId, onResign, ...context }: SeatTableProps) {
  const { columns, switcher } = context;
  // A switch takes the pressed button away, and the keys must not reach the chat beneath.
  const table = useRef<HTMLTableElement>(null);
  // Moves the focus when a switch starts, not when it ends, since busyId is null again by then.
  // The tabIndex of -1 lets the table take focus from script without becoming a tab stop.
  useEffect(() => {
    if (switcher.busyId !== null) table.current?.focus();
  }, [switcher.busyId]);
  // Stands below the hooks because React needs the same hooks to run at each render, also when
  // there is nothing to draw.
  if (columns.length === 0) return null;
  // The first row may have no place, and then its seat is undefined. The assertion on first.place
  // in its onResign holds because the row draws the badge that calls it only when there is a seat.
  // Group headings span the name column too: with two window columns the span is 3.
  return (
    <table ref={table} tabIndex={-1} className={classes(styles.seats, looks.holder)}>
      <thead>
        <tr>
          <th scope="col">Seat</th>
          {columns.map(usageColumnHeader).map(({ text, tooltip }, at) => (
            <th key={at} scope="col" className={looks.cut} title={tooltip ?? undefined}>
              {text}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {first && (
          <SeatRow
            {...context}
            seat={first.place?.seat}
            name={first.name}
            sub={first.sub}
            windows={first.windows}
            highlighted
            onResign={seat => onResign(seat, first.place!.account.label)}
          />
        )}
        {groups.map(({ accountId, label, showHeading, seats }) => (
          <Fragment key={accountId}>
            {showHeading && (
              <tr>
                <td colSpan={columns.length + 1} className={classes(looks.caps, looks.cut, styles.group)}>
                  {label}
                </td>
              </tr>
            )}
            {seats.map(seat => (
              <SeatRow
                key={seat.id}
                {...context}
                seat={seat}
                name={seat.label}
                windows={seat.windows}
                isNext={seat.id === nextId}
                onResign={() => onResign(seat, label)}
              />
            ))}
          </Fragment>
        ))}
      </tbody>
    </table>
  );
}

interface SeatRowProps extends RowContext {
  /**
   * Undefined when the figures belong to no known seat; the row then shows its name and windows,
   * without badge, button or question.
   */
  seat: Seat | undefined;
  name: string;
  sub?: string;
  windows: UsageWindow[];
  /**
   * Marks the row as the current one, which also takes away its "Use this seat" button.
   */
  highlighted?: boolean;
  isNext?: boolean;
  onResign: (seat: Seat) => void;
}

function SeatRow({
  seat,
  name,
  sub,
  windows,
  highlighted,
  isNext,
  columns,
  view,
  nowMs,
  switcher,
  onResign,
}: SeatRowProps) {
  // Holds the words for the seat's state, not a boolean. One value thus decides whether the badge
  // shows, disables the button and completes the button's title.
  const broken = seat && seatStateText(seat.status);
  // The button appears only in manual mode and not on the highlighted row. One running switch
  // disables the buttons of all rows, while only the row being switched shows the ellipsis. The
  // question is a table row of its own beneath the seat, so its cell must span the name column and
  // the window columns.
  return (
    <>
      <tr className={classes(highlighted && styles.current)}>
        <td>
          <div className={looks.line}>
            <span className={classes(looks.medium, looks.cut)} title={name}>
              {name}
            </span>
            {broken && <LoggedOutBadge seat={seat} onClick={() => onResign(seat)} />}
            {isNext && (
              <Tag size="sm" title="Where a move would go">
                next
              </Tag>
            )}
          </div>
          {sub && <p className={classes(styles.sub, looks.faint)}>{sub}</p>}
          {seat && !highlighted && view?.mode === 'manual' && (
            <button
              type="button"
              className={classes(LINK_BTN, styles.sub)}
              disabled={switcher.busyId !== null || !!broken}
              title={
                broken
                  ? `${seat.label} is ${broken} — sign it back in first`
                  : `Use ${seat.label} for every conversation`
              }
              onClick={() => switcher.request(seat)}
            >
              {switcher.busyId === seat.id ? '…' : 'Use this seat'}
            </button>
          )}
        </td>
        {columns.map(column => (
          <SeatWindowCell key={column.kind} windows={windows} reference={column} nowMs={nowMs} />
        ))}
      </tr>
      {view && seat && switcher.confirmId === seat.id && (
        <tr>
          <td colSpan={columns.length + 1} className={styles.asking}>
            <SwitchQuestion view={view} seat={seat} switcher={switcher} />
          </td>
        </tr>
      )}
    </>
  );
}

const LoggedOutBadge = ({ seat, onClick }: { seat: Seat; onClick: () => void }) => (
  <button
    type="button"
    className={styles.loggedOut}
    title={`${seat.label}: ${seatStateText(seat.status) ?? 'logged out'} — click to sign it back in`}
    onClick={onClick}
  >
    <Pill tone="warn">Logged out</Pill>
  </button>
);

/**
 * Tones that colour the percentage itself. With another tone the number keeps the text colour and
 * only the bar shows the tone.
 */
const ALARMING_TONES = ['warn', 'danger', 'over'];

interface SeatWindowCellProps {
  windows: UsageWindow[];
  /** The column's window. */
  reference: UsageWindow;
  nowMs: number;
}

/**
 * Draws where one seat's row meets one column. The window's state decides what stands beside the
 * figure: a timer when a reset is scheduled, a word while it is resetting, otherwise nothing.
 */
function SeatWindowCell({ windows, reference, nowMs }: SeatWindowCellProps) {
  // Matched by kind and not by position, since seats may report different windows or another
  // order. If a kind occurs twice, the first one counts.
  const window = windows.find(({ kind }) => kind === reference.kind);
  // A dash means that the seat has readings but none of this kind; "no reading" means that it has
  // no windows at all.
  if (!window) return <td className={looks.help}>{windows.length > 0 ? '—' : 'no reading'}</td>;
  const state = windowResetState(window, nowMs);
  const resetting = state === 'resetting';
  // Judged with all of the seat's windows at hand, not just this one; the reason becomes the
  // cell's tooltip.
  const { disabled, reason } = seatCellDisabled(windows, window, nowMs);
  // During a reset the last tone no longer counts, so the dash that replaces the figure stays
  // uncoloured. A missing tone becomes an empty string, which is not in the list.
  const alarming = !resetting && ALARMING_TONES.includes(window.tone ?? '');
  // A pct of 82.6 with the tone "warn" reads "83%" in the warning colour. The assertion on
  // resetsAt relies on windowResetState answering "scheduled" only for a window that has a reset
  // time.
  return (
    <td className={styles.cell} aria-disabled={disabled || undefined} title={reason ?? undefined}>
      <div className={styles.reading}>
        <b style={{ color: alarming ? toneRingColor(window.tone) : undefined }}>
          {resetting ? '—' : `${Math.round(clampPct(window.pct))}%`}
        </b>
        {state === 'scheduled' && (
          <ResetTimer resetsAt={window.resetsAt!} startedAt={window.startedAt} nowMs={nowMs} />
        )}
        {resetting && <span className={styles.timer}>resetting…</span>}
      </div>
      <WindowBar w={window} nowMs={nowMs} />
    </td>
  );
}
