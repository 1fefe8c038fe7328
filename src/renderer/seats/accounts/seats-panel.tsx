/** One provider's accounts and seats, folded out under its row. */
import { Plus } from 'lucide-react';
import { useEffect, useLayoutEffect, useState } from 'react';
import type { ProviderView } from '../../../shared/box-services.ts';
import { consumeAccountsFocus, refreshAccounts } from '../../foundation/accounts.ts';
import { useNow } from '../../foundation/clock.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ChipGroup } from '../../foundation/kit/chips.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { usePageEvent } from '../../foundation/page-events.ts';
import looks from '../looks.module.css';
import { bringIntoView, Fold, type Outcome, OutcomeLine } from '../pieces.tsx';
import { allSeats, hasSeatChoice } from '../places.ts';
import { providerLabel } from '../seat-words.ts';
import { AddSeatGate } from '../sign-in/add-seat-flow.tsx';
import { ResignSeatFlow, type ResignTarget, resignTarget } from '../sign-in/late-resign.ts';
import { useSeatSwitch } from '../usage/seat-switch.tsx';
import styles from './accounts.module.css';
import { useSeatEdits } from './seat-edits.ts';
import { Renamable, SeatEntry, SIGN_IN_UNDER_WAY } from './seat-entry.tsx';

/**
 * `as const` keeps the values as the literals `auto` and `manual`; as plain strings they wouldn't
 * fit the mode that `setMode` takes.
 */
const MODES = [
  { value: 'auto', label: 'Automatic' },
  { value: 'manual', label: 'Manual' },
] as const;

/** Each new `openSignal` but 0 opens it. */
export function SeatsPanel({ view, openSignal }: { view: ProviderView; openSignal?: number }) {
  const { provider } = view;
  const label = providerLabel(provider);
  const [open, setOpen] = useState(false);
  // Tied to the fold, since the time is needed only by the entries inside it.
  const now = useNow(open);
  // One line for the whole panel: edits, seat switches and finished sign-ins write to it, and the
  // latest replaces the one before.
  const [notice, setNotice] = useState<Outcome | null>(null);
  // Null when nothing is being added. An empty object starts another account; with `accountId` the
  // new seat goes to that account.
  const [adding, setAdding] = useState<{ accountId?: string; accountLabel?: string } | null>(null);
  // Built at the click, so the flow keeps its target even if the view changes meanwhile.
  const [resigning, setResigning] = useState<ResignTarget | null>(null);
  const edits = useSeatEdits(view, setNotice);
  const switcher = useSeatSwitch(view, setNotice);

  // A layout effect runs before the browser paints, so a panel that is asked for doesn't flash
  // shut first.
  useLayoutEffect(() => {
    // The call stands first because it also uses up the pending request. After a set `openSignal`,
    // `||` would skip it and leave the request for a later run.
    if (consumeAccountsFocus(provider) || openSignal) setOpen(true);
  }, [provider, openSignal]);
  // Reaches a panel that is already mounted, where the effect above has no reason to run again.
  // Requests for another provider are left to that provider's panel.
  usePageEvent('brelo-open-settings', request => {
    if (request?.provider !== provider) return;
    // The event has answered the request; left pending, it could open the fold again at a later
    // mount.
    consumeAccountsFocus(provider);
    setOpen(true);
  });
  // Each opening asks for fresh accounts, while closing asks for nothing. The panel doesn't wait
  // for them and shows the view it has.
  useEffect(() => {
    if (open) void refreshAccounts();
  }, [open]);

  // One sign-in at a time for the provider: either flow blocks the buttons that would start
  // another, in all of its accounts.
  const signingIn = adding !== null || resigning !== null;
  // Clears both, so that the same two handlers serve either flow.
  const onCancel = () => {
    setAdding(null);
    setResigning(null);
  };
  // The flow closes at once, but its message stays, as the notice belongs to the panel.
  const onDone = (text: string) => {
    setNotice({ ok: true, text });
    onCancel();
  };

  // The notice at the end is keyed by its text. A different text mounts a new element, so the ref
  // of a failure is called afresh and brings it into view; a success doesn't move the page.
  return (
    <>
      <Fold open={open} onToggle={setOpen}>
        {label} accounts & seats ({allSeats(view).length})
      </Fold>
      {/* Only hidden, so that a sign-in under way goes on. */}
      <div hidden={!open} className={looks.pile}>
        {hasSeatChoice(view) && (
          <div className={styles.modes}>
            <ChipGroup
              label={`${label} seat choice`}
              value={view.mode}
              options={MODES}
              onChange={edits.setMode}
            />
            <p className={looks.help}>
              {view.mode === 'auto'
                ? 'Brelo picks the least-used seat for each new conversation and moves a conversation when its seat runs out.'
                : 'Every conversation uses the seat you choose, from its next message.'}
            </p>
          </div>
        )}
        {view.accounts.map(account => (
          <div key={account.id} className={classes(looks.nest, styles.account)}>
            {account.seats.length > 1 && (
              <div className={classes(styles.head, styles.slim)}>
                <Renamable
                  kind="account"
                  id={account.id}
                  label={account.label}
                  edits={edits}
                  className={looks.heading}
                >
                  <span className={classes(looks.help, looks.cut)}>
                    {[account.orgName, account.plan].filter(Boolean).join(' · ')}
                  </span>
                </Renamable>
              </div>
            )}
            {account.seats.map(seat => (
              <SeatEntry
                key={seat.id}
                {...{ view, account, seat, edits, switcher, signingIn }}
                nowMs={now}
                onResign={() => setResigning(resignTarget(provider, seat, account.label))}
              />
            ))}
            <div className={styles.slim}>
              <Button
                tone="ghost"
                size="sm"
                hook={looks.flushStart}
                ariaDisabled={signingIn}
                title={signingIn ? SIGN_IN_UNDER_WAY : undefined}
                onClick={() => setAdding({ accountId: account.id, accountLabel: account.label })}
              >
                <Plus size={12} aria-hidden />
                Add seat to {account.label}
              </Button>
            </div>
          </div>
        ))}
        <Button
          tone="default"
          ariaDisabled={signingIn}
          title={signingIn ? SIGN_IN_UNDER_WAY : `Sign in another ${label} account`}
          onClick={() => setAdding({})}
        >
          Add {label} account
        </Button>
        {resigning && <ResignSeatFlow {...resigning} onDone={onDone} onCancel={onCancel} />}
        {adding && (
          <AddSeatGate {...adding} provider={provider} view={view} onDone={onDone} onCancel={onCancel} />
        )}
        {notice && (
          <div key={notice.text} ref={notice.ok ? undefined : bringIntoView}>
            <OutcomeLine {...notice} />
          </div>
        )}
      </div>
    </>
  );
}
