/*
 * Shows whether agents act without asking, and lets the user switch it. With `planOn` the button
 * gives way to a plain label, so the setting can't be changed from here during plan mode. The row
 * keeps no state: a click passes the opposite of `chatAutoAllow` to the setter, and the button
 * looks different once the parent renders it with the new value. `status` and `trailing` follow in
 * either case.
 */
import { Shield } from 'lucide-react';
import type { ReactNode } from 'react';
import { classes } from '../foundation/kit/classes.ts';
import styles from './trust-row.module.css';

interface TrustRowProps {
  planOn: boolean;
  /** Agents act without asking. */
  chatAutoAllow: boolean;
  setChatAutoAllow: (on: boolean) => void;
  trailing?: ReactNode;
  /** Has the room that is left, so that nothing moves when it comes. */
  status?: ReactNode;
}

export const TrustRow = ({ planOn, chatAutoAllow, setChatAutoAllow, trailing, status }: TrustRowProps) => (
  <div className={styles.row}>
    {planOn ? (
      <span className={styles.trust}>
        <Shield size={14} />
        Plan mode — edits blocked
      </span>
    ) : (
      <button
        type="button"
        className={classes(styles.trust, chatAutoAllow && styles.bypassed)}
        title={
          chatAutoAllow
            ? 'Bypassing permissions — click to re-enable approval'
            : 'Permissions on — click to bypass'
        }
        onClick={() => setChatAutoAllow(!chatAutoAllow)}
      >
        <Shield size={14} />
        <span className={styles.words}>
          {chatAutoAllow ? 'Bypassing permissions' : 'Permissions on — click to bypass'}
        </span>
      </button>
    )}
    {status && <span className={styles.status}>{status}</span>}
    {trailing}
  </div>
);
