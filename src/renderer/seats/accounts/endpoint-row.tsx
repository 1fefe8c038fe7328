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
import { discoverModels, withModels, writeEndpoints } from './endpoints.ts';
import { ModelChecklist } from './model-checklist.tsx';
import { outcomeOf, RowHead, type RowProps } from './row-controls.tsx';

export function EndpointRow({
  endpoint,
  accounts,
  ...props
}: RowProps & { endpoint: CustomEndpoint; accounts: Accounts }) {
  const { state, list } = props;
  const { id, name, baseURL, enabledModels } = endpoint;
  const [discovered, setDiscovered] = useState<string[] | null>(null);
  const [discoveryError, setDiscoveryError] = useState('');
  const [probed, setProbed] = useState<Outcome | null>(null);
  const busy = list.busy === id;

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
    const key = accounts.probeKeys.get(id)?.key ?? (enabledModels[0] && `${id}/${enabledModels[0]}`);
    if (!key) return;
    setProbed(
      await outcomeOf(boxApi().accountsEndpointProbe(key), 'Probe passed.', 'Probe failed — try again.'),
    );
    await list.reload();
  }
  async function toggle(model: string) {
    const next = withModels(enabledModels, [model], !enabledModels.includes(model));
    await writeEndpoints({ upsert: [{ id, name, baseURL, enabledModels: next }] }, 'Save failed');
    useStore.getState().setOpencodeRestartNeeded(true);
    await list.reloadModels();
  }
  async function remove() {
    await writeEndpoints({ remove: [id] }, 'Remove failed');
    await list.reloadModels();
  }

  const models = discovered ?? enabledModels;
  return (
    <>
      <RowHead {...props} removal={{ label: 'Remove', act: remove }}>
        <Button tone="default" ariaDisabled={busy} onClick={() => void list.run(id, discover)}>
          {busy ? '…' : 'Refresh'}
        </Button>
        <IconButton
          label={`Remove ${name}`}
          title="Remove endpoint"
          icon={<X size={14} />}
          hook={styles.edgeIcon}
          disabled={list.busy !== null}
          onClick={() => list.setConfirming(id)}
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
              onClick={() => void list.run(id, probe)}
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
        onToggle={model => void list.change(id, () => toggle(model))}
      />
    </>
  );
}
