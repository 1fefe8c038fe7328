/*
 * Shows the GitHub connection and, beneath it, the forge rules with the switch that lets them
 * start agents. The two halves share no state: the first reads its status and lays a local
 * amendment over it after a disconnect, the second takes its switch from the configuration and its
 * rows from a polled list. Each row turns what it was told into a dot and a line of text, so a
 * failing token or a broken rule file shows in place.
 */
import type { BoxReply } from '../../../shared/box-calls.ts';
import { boxApi } from '../../foundation/api.ts';
import { carryOutStep } from '../../foundation/carry-out.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Checkbox } from '../../foundation/kit/form.tsx';
import { StatusDot } from '../../foundation/kit/labels.tsx';
import { ListRow } from '../../foundation/kit/layout.tsx';
import { useBusy } from '../../foundation/use-busy.ts';
import { useRead } from '../../foundation/use-read.ts';
import { carriedOut } from '../../header/forge/carried-out.ts';
import { countOf } from '../../rules/format.ts';
import { saveSetting } from '../apply-setting.ts';
import { useConfigValue } from '../config-values.ts';
import { reported, toast } from '../failure-notice.tsx';
import { Literal, Zone } from '../page-parts.tsx';
import { useAmended } from '../use-amended.ts';
import { listStandIn, usePolledList } from './polled-list.tsx';
import styles from './sections.module.css';

const NO_RULES = (
  <>
    No forge rules yet. The AI authors them on the server with <Literal>forge_rules.save</Literal>; each is a
    YAML file at <Literal>~/.brelo/forge-rules/</Literal>.
  </>
);

export const Forge = () => (
  <>
    <Zone slim>
      <GitHubRow />
    </Zone>
    <Zone>
      <ForgeRules />
    </Zone>
  </>
);

/**
 * The order of the checks decides: no answer yet comes before not connected, and both come before
 * the token's validity.
 */
function describeStatus(status: BoxReply<'forge:status'> | null): { tone: string; text: string } {
  if (!status) return { tone: 'idle', text: 'Checking…' };
  const { connected, valid, secondary, login } = status;
  if (!connected) return { tone: 'idle', text: 'Not connected.' };
  return { tone: valid === false ? 'warn' : 'ok', text: secondary || (login ? `@${login}` : 'connected') };
}

function GitHubRow() {
  // Asks for validation with the read, which is where the `valid` that describeStatus looks at
  // comes from.
  const { data, reload } = useRead('forge-status', () => boxApi().forgeStatus({ validate: true }));
  // The row draws the amended status, not the raw answer, so a disconnect can show before a later
  // read agrees with it.
  const [status, amend] = useAmended(data);

  async function disconnectForge(): Promise<void> {
    // The amendment comes after the call has been checked by `carriedOut`; if either throws, the
    // row keeps showing the connection.
    const act = async () => {
      carriedOut(await boxApi().forgeDisconnect());
      // GitHub may take its time to say the same.
      amend(() => ({ connected: false }));
    };
    // A status counts as done when it no longer says connected. The toast below waits for this
    // step, and a rejection skips it and reaches `reported` instead.
    await carryOutStep(act, { reload, isDone: ({ connected }) => !connected });
    toast(
      'forge',
      'Disconnected GitHub. Your gh CLI is untouched — Brelo will ignore it until you reconnect.',
    );
  }
  const disconnect = useBusy(() => reported(disconnectForge(), 'err-forge', "Couldn't disconnect GitHub."));

  const { tone, text } = describeStatus(status);
  return (
    <ListRow
      className={classes(styles.entry, styles.account)}
      leading={<StatusDot tone={tone} />}
      name="GitHub"
      secondary={text}
      trailing={
        status?.connected && (
          <Button tone="default" size="sm" ariaDisabled={disconnect.busy} onClick={() => disconnect.run()}>
            Disconnect
          </Button>
        )
      }
    />
  );
}

const toggleForgeRules = (forgeRulesEnabled: boolean) =>
  saveSetting({ forgeRulesEnabled }, 'err-forge-rules', "Couldn't toggle forge rules.");

function ForgeRules() {
  // Anything but a literal true, including a configuration that has no such value yet, leaves the
  // box unticked.
  const enabled = useConfigValue('forgeRulesEnabled') === true;
  // Rows are named by `repoKey`, which is also their React key; records without a string there
  // never reach the list. An invalid row shows its error where a valid one shows its rule count.
  const list = usePolledList('forgeRules', 'repoKey', () => boxApi().forgeRulesList());
  return (
    <>
      <div className={styles.check}>
        <Checkbox
          label="Let forge rules start agents on this server"
          checked={enabled}
          onChange={toggleForgeRules}
        />
      </div>
      {listStandIn(list, 'forge rules', NO_RULES) ?? (
        <div className={styles.entries}>
          {list.data?.map(({ repoKey, valid, ruleCount, error }) => (
            <ListRow
              key={repoKey}
              className={classes(styles.entry, !valid && styles.invalid)}
              leading={<StatusDot tone={valid ? 'ok' : 'error'} />}
              name={repoKey}
              secondary={valid ? countOf(ruleCount ?? 0, 'rule') : error}
              trailing={valid && 'valid'}
            />
          ))}
        </div>
      )}
    </>
  );
}
