/*
 * Shows a custom endpoint with its address, its models and the actions on them. Refreshing and
 * probing run as turns of the row, so `list.busy` locks its controls meanwhile, and their outcomes
 * are kept in the row's own state. Ticking a model goes through `list.change`: it reads the
 * endpoints anew, writes the one changed and then notes that the chat engine needs a restart.
 * Removal is only described here and handed to `RowHead`, once the button has set the row as the
 * one being confirmed.
 */
import { X } from 'lucide-react';
import { useState } from 'react';
import type { CustomEndpoint } from '../../../shared/accounts.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button, IconButton, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { useStore } from '../../foundation/store/store.ts';
import { failureText } from '../../rules/failures.ts';
import { countOf } from '../../rules/format.ts';
import looks from '../looks.module.css';
import { type Outcome, OutcomeLine } from '../pieces.tsx';
import type { Accounts } from './account-rows.ts';
import styles from './accounts.module.css';
import { discoverModels, readEndpoints, withModels, writeEndpoints } from './endpoints.ts';
import { ModelChecklist } from './model-checklist.tsx';
import { outcomeOf, RowHead, type RowProps } from './row-controls.tsx';

export function EndpointRow({
  endpoint,
  accounts,
  ...props
}: RowProps & { endpoint: CustomEndpoint; accounts: Accounts }) {
  const { row, state, list } = props;
  const { id, name, baseURL, enabledModels } = endpoint;
  // Null until a refresh succeeds. From then on the checklist shows these first and then the
  // ticked ones they lack: with a and b discovered and b and c enabled, it lists a, b, c.
  const [discovered, setDiscovered] = useState<string[] | null>(null);
  const [discoveryError, setDiscoveryError] = useState('');
  const [probed, setProbed] = useState<Outcome | null>(null);
  const busy = list.busy.has(row.id);

  // Catches its own failure to show it under the address. Models from an earlier refresh stay
  // listed. The box's code is shown as it is, not put into words as in the form for new endpoints.
  async function discover() {
    setDiscoveryError('');
    try {
      // The box has the key.
      setDiscovered(await discoverModels(baseURL, '', code => code));
    } catch (error) {
      setDiscoveryError(failureText(error));
    }
  }
  async function probe() {
    // Without a key from the box, the first enabled model serves: endpoint `lab` with `known`
    // gives "lab/known". With no model either, nothing is sent.
    const key = accounts.probeKeys.get(id)?.key ?? (enabledModels[0] && `${id}/${enabledModels[0]}`);
    if (!key) return;
    setProbed(
      await outcomeOf(boxApi().accountsEndpointProbe(key), 'Probe passed.', 'Probe failed — try again.'),
    );
    // Reads the accounts again after the probe, whether it passed or failed, so that the row shows
    // the health that the box holds now.
    await list.reload();
  }
  /** In what the box holds by now: another window may have changed or removed the endpoint. */
  async function turn(model: string, on: boolean) {
    // Not the `endpoint` of this render, which may be out of date.
    const held = findIn(await readEndpoints());
    if (!held) throw new Error(`${name} was removed meanwhile.`);
    // Changes this one model in the list that the box holds, so ticks made elsewhere in the
    // meantime survive.
    const next = withModels(held.enabledModels, [model], on);
    // Nothing else that the box tells of it: a masked key would replace the real one.
    const endpoint = { id, name: held.name, baseURL: held.baseURL, enabledModels: next };
    await writeEndpoints({ upsert: [endpoint] }, 'Save failed');
  }
  // Undefined both for a list that couldn't be read and for an endpoint that isn't in it. Callers
  // that need to tell the two apart must check for null themselves.
  const findIn = (endpoints: Accounts['endpoints']) => endpoints?.find(held => held.id === id);
  const toggle = (model: string) => {
    // Settled at the click and used by both the write and the check. If another window has ticked
    // the model already, it stays ticked instead of being switched back.
    const on = !enabledModels.includes(model);
    void list.change(row.id, {
      act: () => turn(model, on),
      // An endpoint that is gone or a list that is null gives undefined, which equals neither true
      // nor false, so the change doesn't count as done.
      isDone: ({ endpoints }) => findIn(endpoints)?.enabledModels.includes(model) === on,
      // Only a change that went through asks for a restart. The row doesn't restart anything
      // itself, so several models can be ticked before it.
      follow: () => useStore.getState().setOpencodeRestartNeeded(true),
    });
  };
  const removal = {
    label: 'Remove',
    act: () => writeEndpoints({ remove: [id] }, 'Remove failed'),
    // A list that couldn't be read holds no endpoint either; without the check for null it would
    // pass for a successful removal.
    isDone: ({ endpoints }: Accounts) => endpoints !== null && !findIn(endpoints),
  };

  // The endpoint may no longer offer a model that is ticked.
  const models = discovered ? withModels(discovered, enabledModels, true) : enabledModels;
  return (
    <>
      <RowHead {...props} removal={removal}>
        <Button tone="default" ariaDisabled={busy} onClick={() => void list.run(row.id, discover)}>
          {busy ? '…' : 'Refresh'}
        </Button>
        <IconButton
          label={`Remove ${name}`}
          title="Remove endpoint"
          icon={<X size={14} />}
          hook={styles.edgeIcon}
          disabled={busy}
          onClick={() => list.setConfirming(row.id)}
        />
      </RowHead>
      <div className={classes(looks.pile, looks.tight)}>
        <code className={classes(looks.figure, looks.muted, looks.cut)} title={baseURL}>
          {baseURL}
        </code>
        {state.registerLine && (
          <p className={looks.help}>
            {state.registerLine}{' '}
            <button
              type="button"
              className={LINK_BTN}
              disabled={busy}
              onClick={() => void list.run(row.id, probe)}
            >
              Send probe
            </button>
          </p>
        )}
        {probed && <OutcomeLine {...probed} />}
        {discoveryError && <OutcomeLine ok={false} text={discoveryError} />}
        {!!discovered?.length && (
          <p className={looks.help}>Discovered {countOf(discovered.length, 'model')}</p>
        )}
      </div>
      <ModelChecklist
        models={models}
        checked={new Set(enabledModels)}
        disabled={busy}
        stateOf={model => accounts.modelHealth.get(`${id}/${model}`)?.stateLine}
        onToggle={toggle}
      />
    </>
  );
}
