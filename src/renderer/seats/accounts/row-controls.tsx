/** What the rows of subscriptions and of endpoints have in common. */
import { type Dispatch, type ReactNode, type SetStateAction, useState } from 'react';
import type { AccountRowState } from '../../../shared/accounts.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { ConfirmInline } from '../../foundation/kit/confirm-inline.tsx';
import { SettingsRow } from '../../foundation/kit/settings-row.tsx';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import type { RowTurns } from '../../foundation/row-turns.ts';
import { useLasting } from '../../foundation/use-lasting.ts';
import { failureText } from '../../rules/failures.ts';
import looks from '../looks.module.css';
import { type Outcome, OutcomeLine, ownEscape } from '../pieces.tsx';
import type { AccountListRow, Accounts } from './account-rows.ts';
import styles from './accounts.module.css';

/** Something that changes which models are on offer. */
export interface AccountChange {
  act: () => Promise<unknown>;
  /** Finds the change in what the box holds, for when its answer was lost. */
  isDone: (held: Accounts) => boolean;
  /** Runs once it is done. */
  follow?: () => void;
}

/** The card, to its rows. All keys are row ids. */
export interface AccountList extends RowTurns {
  reload: () => Promise<unknown>;
  /** To be called instead of `reload` when other models may be on offer. */
  reloadModels: () => Promise<unknown>;
  /** A failure is told at the top of the card. */
  change: (id: string, change: AccountChange) => Promise<void>;
  connecting: string | null;
  setConnecting: (id: string | null) => void;
  confirming: string | null;
  setConfirming: Dispatch<SetStateAction<string | null>>;
}

export interface RowProps {
  row: AccountListRow;
  state: AccountRowState;
  list: AccountList;
}

/** For a call that tests something and says how it went. */
export async function outcomeOf(
  call: Promise<{ ok: boolean; message?: string }>,
  passed: string,
  failed: string,
): Promise<Outcome> {
  try {
    const reply = await call;
    const ok = reply?.ok === true;
    return { ok, text: reply?.message || (ok ? passed : failed) };
  } catch (error) {
    return { ok: false, text: failureText(error) || failed };
  }
}

/** What the box does at once needs no words. */
const WAITING_MS = 2000;

const STATE_TONE_CLASS = new Map([
  ['ok', looks.ok],
  ['warn', looks.warn],
  ['danger', looks.danger],
]);

const RETRY_TITLES = {
  endpoint: "I've topped this up — clears the flag, sends no traffic.",
  subscription: 'Re-read the meter and clear the out-of-credit flag if it reports funds.',
};

interface RowHeadProps extends RowProps {
  /** What the row takes away once the user has confirmed it; null when it offers nothing of the kind. */
  removal: (AccountChange & { label: string }) | null;
  /** The row's own buttons. They give way to a retry and to the question before a removal. */
  children: ReactNode;
}

export function RowHead({ row, state, list, removal, children }: RowHeadProps) {
  const [retried, setRetried] = useState<Outcome | null>(null);
  const canRetry = state.control === 'retry';
  if (retried && !canRetry) setRetried(null);
  const busy = list.busy.has(row.id);
  const isWaiting = useLasting(busy, WAITING_MS);
  const asked = !canRetry && list.confirming === row.id ? removal : null;
  // By the time that the box answers, another row may ask.
  const stopAsking = () => list.setConfirming(held => (held === row.id ? null : held));

  const retry = async () => {
    setRetried(await outcomeOf(boxApi().accountsRetry(row.id), 'Retry done.', 'Retry failed — try again.'));
    await list.reload();
  };
  const remove = (removal: AccountChange) => void list.change(row.id, removal).then(stopAsking);

  return (
    <>
      <SettingsRow name={row.name} help={row.help}>
        <div className={styles.control}>
          <div className={looks.line}>
            <span className={classes(styles.state, STATE_TONE_CLASS.get(state.tone) ?? looks.faint)}>
              {state.text}
            </span>
            {canRetry && (
              <Button
                tone="default"
                title={RETRY_TITLES[row.kind]}
                ariaDisabled={busy}
                onClick={() => void list.run(row.id, retry)}
              >
                {busy ? '…' : 'Try again'}
              </Button>
            )}
            {asked && (
              <div
                className={classes(looks.line, looks.flushEnd)}
                ref={focusLastButton}
                {...ownEscape(stopAsking)}
              >
                <ConfirmInline
                  label={asked.label}
                  busy={busy}
                  onConfirm={() => remove(asked)}
                  onCancel={stopAsking}
                />
              </div>
            )}
            {!canRetry && !asked && children}
          </div>
          {asked && (
            <p className={classes(looks.help, styles.warning)}>
              This restarts opencode and interrupts every running session.
            </p>
          )}
        </div>
      </SettingsRow>
      {isWaiting && (
        <p role="status" className={looks.help}>
          Waiting for your box to answer…
        </p>
      )}
      {retried && <OutcomeLine {...retried} />}
    </>
  );
}

const focusLastButton = (buttons: HTMLElement | null) =>
  takeFocus((buttons?.lastElementChild ?? null) as HTMLElement | null);
