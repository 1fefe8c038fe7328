import { type ReactNode, useEffect, useRef } from 'react';
import { normalizeCode } from '../../shared/claim.ts';
import { isValidBoxToken } from '../../shared/transport.ts';
import { LINK_BTN } from '../foundation/kit/buttons.tsx';
import { Field } from '../foundation/kit/form.tsx';
import { canConnectSetup, normalizeServerUrl } from '../rules/pairing.ts';
import styles from './pair-form.module.css';

/** As typed. */
export interface PairFields {
  serverUrl: string;
  boxId: string;
  code: string;
}

export type PairField = keyof PairFields;

/** Where a box is named: by its id when that is all there is. */
export const addressField = ({ serverUrl, boxId }: PairFields): PairField =>
  boxId && !serverUrl.trim() ? 'boxId' : 'serverUrl';

/** Where the user goes on: at the box's address until there is one, then at the code. */
export const nextField = (fields: PairFields): PairField =>
  canConnectSetup({ ...fields, code: '000000', submitting: false }) ? 'code' : addressField(fields);

/** An address whose scheme is still being typed isn't wrong yet. */
function isWrongAddress(text: string): boolean {
  const typed = text.trim();
  const isBegun = ['http://', 'https://'].some(scheme => scheme.startsWith(typed));
  return !isBegun && normalizeServerUrl(typed) === null;
}

interface PairFormProps {
  fields: PairFields;
  onEdit: (change: Partial<PairFields>) => void;
  onSubmit: () => void;
  /** Each new record puts the focus there. */
  focus: { on: PairField };
  /** What the box, or the way to it, has refused. */
  refused: PairField | undefined;
  fromClipboard: boolean;
  /** Given when there is a pairing to go back to. */
  onKeep?: () => void;
  onBackToPicker?: () => void;
}

export function PairForm(props: PairFormProps) {
  const { fields, onEdit, onSubmit, focus, refused, fromClipboard, onKeep, onBackToPicker } = props;
  const inputs = useRef<Partial<Record<PairField, HTMLInputElement | null>>>({});
  useEffect(() => {
    // Selected, so that a new code takes the refused one's place.
    inputs.current[focus.on]?.focus();
    inputs.current[focus.on]?.select();
  }, [focus]);

  const bind = (name: PairField, clean = (text: string) => text) => ({
    value: fields[name],
    inputRef: (input: HTMLInputElement | null) => {
      inputs.current[name] = input;
    },
    onChange: (event: { target: { value: string } }) => onEdit({ [name]: clean(event.target.value) }),
    onKeyDown: (event: { key: string; nativeEvent: KeyboardEvent }) => {
      if (event.key === 'Enter' && !event.nativeEvent.isComposing) onSubmit();
    },
  });

  const isAddressWrong = isWrongAddress(fields.serverUrl);
  const isIdWrong = addressField(fields) === 'boxId' && !isValidBoxToken(fields.boxId);
  return (
    <div className={styles.form}>
      <div className={styles.wide}>
        <Field
          {...bind('serverUrl')}
          label={<Label name="Host" aside={fromClipboard && 'from clipboard'} />}
          placeholder="https://box.example.com"
          invalid={isAddressWrong || refused === 'serverUrl'}
          footer={
            isAddressWrong && (
              <p className={styles.alert} role="alert">
                Server URL must start with http:// or https://
              </p>
            )
          }
        />
      </div>
      <Field
        {...bind('boxId', text => text.trim())}
        label={<Label name="Server ID" aside="(optional if Host set)" />}
        placeholder="0123456789abcdef0123456789abcdef"
        invalid={isIdWrong || refused === 'boxId'}
      />
      {/* Its length has no limit, since a pasted "123 456" is a code too. */}
      <Field
        {...bind('code', normalizeCode)}
        label="Code"
        ariaLabel="Pairing code"
        placeholder="000000"
        inputMode="numeric"
        autoComplete="one-time-code"
        invalid={refused === 'code'}
      />
      <div className={styles.ways}>
        {onBackToPicker && (
          <button type="button" className={LINK_BTN} onClick={onBackToPicker}>
            Back to the host picker
          </button>
        )}
        {onKeep && (
          <button type="button" className={LINK_BTN} onClick={onKeep}>
            Keep the current server
          </button>
        )}
      </div>
    </div>
  );
}

const Label = ({ name, aside }: { name: string; aside: ReactNode }) => (
  <span className={styles.label}>
    {name} {aside && <small>{aside}</small>}
  </span>
);
