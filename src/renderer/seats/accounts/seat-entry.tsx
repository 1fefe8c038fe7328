/** One seat in the seats panel: who it is, what can be done with it, how much of it is used. */
import { Pencil } from 'lucide-react';
import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react';
import type { ProviderView, Seat } from '../../../shared/box-services.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { INPUT_BASE } from '../../foundation/kit/form.tsx';
import { Pill } from '../../foundation/kit/labels.tsx';
import { isSomebodyWriting, useNameRef } from '../../foundation/kit/take-focus.ts';
import looks from '../looks.module.css';
import { ownEscape, QuestionInPlace } from '../pieces.tsx';
import { hasSeatChoice, type SeatPlace } from '../places.ts';
import { seatLoad } from '../ranking.ts';
import { liveSeatNoteParts, seatStateText } from '../seat-words.ts';
import { UsageWindowRow } from '../usage/meters.tsx';
import { type SeatSwitcher, SwitchQuestion } from '../usage/seat-switch.tsx';
import { seatBarWindows, usageWindowBlocker } from '../usage-windows.ts';
import styles from './accounts.module.css';
import {
  conversationCount,
  type Renaming,
  removeBlockReason,
  removeConfirmText,
  type SeatEdits,
} from './seat-edits.ts';

/**
 * Title of the buttons that would start a second sign-in while one is under way.
 */
export const SIGN_IN_UNDER_WAY = 'Finish or cancel the sign-in first';

const LABEL_MAX_LENGTH = 40;

interface RenamableProps extends Pick<Renaming, 'kind' | 'id'> {
  /**
   * The name as the box holds it. The editor starts from it, and a draft equal to it counts as
   * untouched.
   */
  label: string;
  edits: SeatEdits;
  /**
   * Styles the name while it is shown, not the editor.
   */
  className?: string;
  /** The rest of the line, which gives way to the editor. */
  children: ReactNode;
}

/** It stays open when it is left, and moves to another row when its account gets a second seat. */
const NameField = ({ isUntouched, ...field }: ComponentProps<'input'> & { isUntouched: boolean }) => (
  <input
    ref={useNameRef(isUntouched && !isSomebodyWriting())}
    className={INPUT_BASE}
    spellCheck={false}
    {...field}
  />
);

/**
 * A name with a pencil that turns it into an editor. The draft lives in the shared `edits`, not
 * here, so it outlasts this component when the editor moves to another row.
 */
export function Renamable({ kind, id, label, edits, className, children }: RenamableProps) {
  const { renaming, setRenaming, busy } = edits;
  // Kind and id must both match. TypeScript follows this check, so `renaming` is known not to be
  // null after the early return below.
  const isOpen = renaming?.kind === kind && renaming.id === id;
  const pencil = useRef<HTMLButtonElement>(null);
  // The cleanup does the work: it runs once the editor has closed, when the pencil is back on the
  // page and its ref is set again. When the whole component unmounts the ref is null, and nothing
  // happens.
  useEffect(() => {
    if (!isOpen) return;
    return () => {
      // Removing the focused input or button leaves the focus on the body, and a keyboard user
      // would lose their place. If the user has already focused something else, it stays there.
      if (document.activeElement === document.body) pencil.current?.focus();
    };
  }, [isOpen]);

  if (!isOpen) {
    return (
      <>
        <span className={classes(className, looks.cut)} title={label}>
          {label}
        </span>
        <IconButton
          label={`Rename ${label}`}
          icon={<Pencil size={14} />}
          buttonRef={pencil}
          onClick={() => setRenaming({ kind, id, draft: label })}
        />
        {children}
      </>
    );
  }
  const close = () => setRenaming(null);
  return (
    <form
      className={classes(looks.line, styles.rename)}
      {...ownEscape(close)}
      onSubmit={event => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Nothing is closed here: `rename` skips a blank name, and closes the editor only after
        // success and only if the draft is still the one sent.
        edits.rename(renaming);
      }}
    >
      <NameField
        isUntouched={renaming.draft === label}
        aria-label={`Rename ${label}`}
        maxLength={LABEL_MAX_LENGTH}
        value={renaming.draft}
        onChange={event => setRenaming({ kind, id, draft: event.target.value })}
      />
      <Button tone="primary" size="sm" type="submit" ariaDisabled={busy !== null || !renaming.draft.trim()}>
        {busy === `rename:${id}` ? '…' : 'Save'}
      </Button>
      <Button tone="ghost" size="sm" hook={looks.flushEnd} onClick={close}>
        Cancel
      </Button>
    </form>
  );
}

interface SeatEntryProps extends SeatPlace {
  /**
   * The whole provider, as removal and choice depend on its other seats too.
   */
  view: ProviderView;
  edits: SeatEdits;
  switcher: SeatSwitcher;
  /** A seat of this provider is being added or signed back in. */
  signingIn: boolean;
  /**
   * The panel's clock reading, the same for all usage rows, so that they count from one moment.
   */
  nowMs: number;
  /**
   * Asks the panel to open its sign-in flow; the entry holds none of its own.
   */
  onResign: () => void;
}

/**
 * Draws one seat. `edits` and `switcher` are shared by the panel's entries, so each entry compares
 * the ids in them with its own seat's to know whether a question or a wait is its own.
 */
export function SeatEntry({
  view,
  account,
  seat,
  edits,
  switcher,
  signingIn,
  nowMs,
  onResign,
}: SeatEntryProps) {
  // The panel draws an account heading only from two seats on. A sole seat therefore stands for
  // its account: the name shown and renamed here is the account's, and with a second seat it
  // becomes the seat's.
  const isSole = account.seats.length === 1;
  const named = isSole ? account : seat;
  // In automatic mode the user has nothing to pick, so both the “in use” pill and the button are
  // left out.
  const canChoose = hasSeatChoice(view) && view.mode === 'manual';
  const isActive = seat.id === view.activeSeatId;
  // A text here is shown as a warning, and it makes “Sign back in” stand out with the default tone
  // in place of the ghost one.
  const broken = seatStateText(seat.status);
  // Serves twice: it blocks Remove, and as the button's title it tells the user why.
  const blockReason = removeBlockReason(view, seat);
  // Decides just what is drawn. What blocks a window is looked up in all of the seat's windows,
  // not in these bars.
  const bars = seatBarWindows(seat.windows);
  return (
    <section aria-label={named.label} className={classes(looks.pile, looks.tight, styles.seat)}>
      <div className={styles.head}>
        <Renamable
          kind={isSole ? 'account' : 'seat'}
          id={named.id}
          label={named.label}
          edits={edits}
          className={looks.medium}
        >
          {seat.live && (
            <span className={looks.line} title="This is the login the box itself uses">
              <Pill tone="ok">live</Pill>
            </span>
          )}
          {canChoose && isActive && <Pill tone="accent">in use</Pill>}
          <div className={classes(styles.actions, looks.flushEnd)}>
            {canChoose && <UseSeatButton seat={seat} isActive={isActive} switcher={switcher} />}
            {!seat.live && (
              <Button
                tone={broken ? 'default' : 'ghost'}
                size="sm"
                ariaDisabled={signingIn}
                title={signingIn ? SIGN_IN_UNDER_WAY : `Sign ${seat.label} back in (same account only)`}
                onClick={onResign}
              >
                Sign back in
              </Button>
            )}
            <Button
              tone="ghost"
              size="sm"
              ariaDisabled={edits.busy !== null || blockReason !== null}
              title={blockReason ?? `Remove ${seat.label}`}
              onClick={() => edits.setRemovingId(seat.id)}
            >
              Remove
            </Button>
          </div>
        </Renamable>
      </div>
      <p className={looks.help}>
        {[seat.email, account.plan, conversationCount(seat)].filter(Boolean).join(' · ')}
        {broken && ' · '}
        {broken && <span className={looks.warn}>{broken}</span>}
      </p>
      {seat.live && <LiveNote provider={view.provider} />}
      {edits.removingId === seat.id && (
        <QuestionInPlace
          text={removeConfirmText(view, seat)}
          label="Remove"
          tone="danger"
          busy={edits.busy === `remove:${seat.id}`}
          blocked={edits.busy !== null}
          onConfirm={() => edits.remove(seat)}
          onCancel={() => edits.setRemovingId(null)}
        />
      )}
      {switcher.confirmId === seat.id && <SwitchQuestion view={view} seat={seat} switcher={switcher} />}
      {bars.length === 0 ? (
        <p className={looks.help}>No usage reading yet.</p>
      ) : (
        <div className={classes(looks.halves, styles.meters)}>
          {bars.map((window, at) => (
            <UsageWindowRow
              key={at}
              usageWindow={window}
              nowMs={nowMs}
              blockedBy={usageWindowBlocker(seat.windows, window)}
            />
          ))}
        </div>
      )}
      {(seatLoad(seat) ?? 0) >= 100 && <p className={classes(looks.help, looks.danger)}>At its limit.</p>}
    </section>
  );
}

/**
 * Blocked while the seat is already in use, while a switch to any seat is under way, and while its
 * status calls for a new sign-in. A click goes to the switcher, and the entry shows the question
 * once `confirmId` is this seat's.
 */
function UseSeatButton({
  seat,
  isActive,
  switcher,
}: {
  seat: Seat;
  isActive: boolean;
  switcher: SeatSwitcher;
}) {
  const broken = seatStateText(seat.status);
  // Read only for a seat that isn't active; the active one has a title of its own.
  const offer = broken
    ? `${seat.label} is ${broken} — sign it in again first`
    : `Use ${seat.label} for every conversation`;
  return (
    <Button
      tone="default"
      size="sm"
      ariaDisabled={isActive || switcher.busyId !== null || broken !== null}
      title={isActive ? 'Every conversation already uses this seat' : offer}
      onClick={() => switcher.request(seat)}
    >
      {switcher.busyId === seat.id ? '…' : isActive ? 'In use' : 'Use this seat'}
    </Button>
  );
}

/**
 * The note comes in three parts so that the command, if there is one, can be set as code between
 * the words.
 */
function LiveNote({ provider }: { provider: string }) {
  const { before, command, after } = liveSeatNoteParts(provider);
  return (
    <p className={looks.help}>
      {before}
      {command && <code className={looks.literal}>{command}</code>}
      {after}
    </p>
  );
}
