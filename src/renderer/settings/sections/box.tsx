/*
 * Shows how this client stands with its box and holds what can be done about it: adding a phone,
 * running the setup again, changing the opencode port and removing the server. Pairing,
 * reachability and the address come from the store, while the version and the state of a removal
 * come from the parent. The port is edited as a draft that is saved through the shared settings
 * path.
 */
import { Button } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { StatusDot } from '../../foundation/kit/labels.tsx';
import { canReachBox } from '../../foundation/store/selectors.ts';
import { useStore } from '../../foundation/store/store.ts';
import { AddPhonePanel } from '../../onboarding/add-phone-panel.tsx';
import { saveSetting } from '../apply-setting.ts';
import { useConfigValue } from '../config-values.ts';
import { SaveStatus } from '../fields/entry-field.tsx';
import { useDraft } from '../fields/use-draft.ts';
import { Fold, GroupCard, Line, Offer, Zone } from '../page-parts.tsx';
import { fieldId } from '../schema.ts';
import { type Removal, RemoveServer } from './remove-server.tsx';
import styles from './sections.module.css';

interface BoxSectionProps {
  serverVersion: string | null;
  /**
   * Held by the parent and shared by two parts here: RemoveServer works with it, and the setup
   * can't be run again while a removal is under way.
   */
  removal: Removal;
  onClose: () => void;
}

export function BoxSection({ serverVersion, removal, onClose }: BoxSectionProps) {
  // An empty token means not paired, and that outranks reachability: the dot is idle then,
  // whatever isThere says. Only a paired box is shown as connected or without connection.
  const isPaired = useStore(state => state.boxToken !== '');
  const isThere = useStore(canReachBox);
  const serverUrl = useStore(state => state.serverUrl);

  function runSetupAgain(): void {
    // Not awaited, so the settings close at once and don't cover the setup while it starts.
    void useStore.getState().relaunchOnboarding();
    onClose();
  }

  return (
    <>
      <GroupCard>
        <Line>
          <StatusDot tone={!isPaired ? 'idle' : isThere ? 'ok' : 'warn'} />
          <b role="status">{!isPaired ? 'Not paired' : isThere ? 'Connected' : 'No connection'}</b>
        </Line>
        <dl className={styles.terms}>
          <dt>Server URL</dt>
          <dd>
            <code>{serverUrl || '—'}</code>
          </dd>
          {serverVersion && (
            <>
              <dt>Server</dt>
              <dd>v{serverVersion}</dd>
            </>
          )}
        </dl>
      </GroupCard>
      <GroupCard title="Devices">
        <Zone>
          <AddPhonePanel />
        </Zone>
        <Zone slim>
          <Offer text="Re-run the guided setup (pairing, providers, first project).">
            <Button tone="default" disabled={removal.underWay} onClick={runSetupAgain}>
              Run setup again
            </Button>
          </Offer>
        </Zone>
      </GroupCard>
      <GroupCard title="Advanced">
        <Fold title="Advanced">
          <PortField />
        </Fold>
      </GroupCard>
      <GroupCard title="Danger zone" danger>
        <RemoveServer removal={removal} />
      </GroupCard>
    </>
  );
}

const MAX_PORT = 65_535;

/**
 * Works on the raw text of the field: '65535' passes, while '65536', '1.5' and 'abc' don't. An
 * empty text turns into 0 and fails the lower bound.
 */
const isPort = (text: string) =>
  Number.isInteger(Number(text)) && Number(text) > 0 && Number(text) <= MAX_PORT;

/**
 * The same Number conversion as in isPort, so what is saved is the number that was checked.
 */
const commitOpencodePort = (text: string) =>
  saveSetting({ opencodePort: Number(text) }, 'err-port', "Couldn't save the opencode port.");

function PortField() {
  const port = String(useConfigValue('opencodePort'));
  // The check serves twice: here it decides which drafts may be saved, and below it marks the
  // field while an unfinished number stands in it.
  const { input, status } = useDraft(port, commitOpencodePort, { accepts: isPort });
  return (
    <div className={styles.port}>
      <Field
        {...input}
        id={fieldId({ id: 'opencodePort' })}
        label="opencode port"
        type="number"
        min={1}
        max={MAX_PORT}
        invalid={!isPort(input.value)}
        help="Local port forwarded to the server's opencode serve instance. Defaults to 14096 to avoid colliding with a local opencode on 4096."
        footer={<SaveStatus status={status} />}
      />
    </div>
  );
}
