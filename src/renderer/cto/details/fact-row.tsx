/*
 * Draws one fact with its confidence, origin, age and the references that support it. A reference
 * to an openable session leads there when pressed; any other opens a list below, in which it can
 * be copied. The row holds no more than the open state of that list. Buttons and an editor come
 * from the caller, so live, superseded and archived facts can share the row.
 */
import { type ReactNode, useState } from 'react';
import type { CtoFact } from '../../../shared/cto-details.ts';
import { LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { formatAge } from '../../rules/format.ts';
import { evidenceExpansion } from '../cto.ts';
import styles from './page.module.css';
import { copyRef } from './telling.ts';
import { clampUnit } from './wording.ts';

export interface EvidenceProps {
  /**
   * May be left out; a press on an openable reference then does nothing.
   */
  onOpenSession?: (sessionId: string) => void;
  openableSessions: ReadonlySet<string>;
}

interface FactRowProps extends EvidenceProps {
  fact: CtoFact;
  /**
   * Set for displaced facts: strikes the statement through and lets the line below name the fact
   * that took its place.
   */
  struck?: boolean;
  actions?: ReactNode;
  /**
   * Drawn at the very end of the row, below the evidence, as the correction editor is.
   */
  children?: ReactNode;
}

export function FactRow({ fact, struck, onOpenSession, openableSessions, actions, children }: FactRowProps) {
  // One flag for the whole row: pressing any reference that can't be opened shows or hides the
  // evidence of all of them.
  const [open, setOpen] = useState(false);
  // Clamped before rounding, because the number is also the width of the bar. A confidence of
  // 0.876 gives 88.
  const percent = Math.round(clampUnit(fact.confidence) * 100);
  const evidence = evidenceExpansion(fact.refs, openableSessions);
  // Parts that don't apply are false or empty and are filtered out before joining, so no stray
  // dots appear between the others.
  const about = [
    fact.senderLabel,
    `${formatAge(fact.ageMs)} old`,
    fact.expired && 'expired',
    struck && fact.supersededBy && `superseded by ${fact.supersededBy}`,
  ];
  // References serve as keys in both lists and so must not repeat within a fact. Only those that
  // toggle the list carry aria-expanded, since a jump expands nothing.
  return (
    <div className={styles.fact}>
      <div className={styles.row}>
        <span className={styles.kind} data-kind={fact.kind}>
          {fact.kind}
        </span>
        <span className={classes(styles.main, struck && styles.struck)} title={fact.statement}>
          {fact.statement}
        </span>
        <span className={styles.small} title={`confidence ${percent}%`}>
          {percent}%
        </span>
      </div>
      <div className={styles.confidence}>
        <i style={{ width: `${percent}%` }} />
      </div>
      <div className={styles.between}>
        <div className={styles.wrap}>
          <span className={styles.small}>{about.filter(Boolean).join(' · ')}</span>
          {evidence.map(({ ref, kind, title }) => (
            <button
              key={ref}
              type="button"
              className={styles.ref}
              title={kind === 'jump' ? title : `${open ? 'Hide' : 'Show'} evidence for ${ref}`}
              aria-expanded={kind === 'jump' ? undefined : open}
              onClick={() => (kind === 'jump' ? onOpenSession?.(ref) : setOpen(!open))}
            >
              {ref}
            </button>
          ))}
        </div>
        {actions}
      </div>
      {open && (
        <div className={styles.evidence}>
          <div className={styles.small}>Evidence</div>
          {evidence.map(({ ref, kind, title }) => (
            <div key={ref} className={styles.row}>
              <span className={classes(styles.main, styles.mono)}>{ref}</span>
              <button
                type="button"
                className={LINK_BTN}
                title={kind === 'jump' ? title : `Copy ${ref}`}
                onClick={() => (kind === 'jump' ? onOpenSession?.(ref) : copyRef(ref))}
              >
                {kind === 'jump' ? 'open' : 'copy'}
              </button>
            </div>
          ))}
        </div>
      )}
      {children}
    </div>
  );
}
