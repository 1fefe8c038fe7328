/*
 * Draws one skill as a row: names at the left, a scale from 0 to 1 with the uncertainty band, the
 * expertise bar and a marker at μ, then the figures and an editor. The row holds no state. The
 * text being typed comes in as `typed`, and each change goes back through `onType`, so the parent
 * decides whether the editor is open and what Save does.
 */
import { Check, X } from 'lucide-react';
import type { Skill } from '../../../shared/cto-details.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { INPUT_BASE } from '../../foundation/kit/form.tsx';
import styles from './page.module.css';
import { copyRef } from './telling.ts';
import { clampUnit } from './wording.ts';

interface SkillRowProps {
  skill: Skill;
  /** The editor's text, while it is open. */
  typed: string | null;
  /**
   * Text opens the editor or replaces its content; null closes it, which is how Cancel drops the
   * edit.
   */
  onType: (text: string | null) => void;
  onSave: () => void;
}

/**
 * Clamped first, so no share can draw outside the scale: 1.2 gives 100% and -0.1 gives 0%.
 */
const percent = (share: number) => `${clampUnit(share) * 100}%`;

export function SkillRow({ skill, typed, onType, onSave }: SkillRowProps) {
  const { dimension, label, mu, sigma, expertise, statedValue, topEvidence } = skill;
  // Chooses between two faces: a stated skill shows its value and offers Edit, any other shows up
  // to three evidence refs and offers State.
  const stated = skill.source === 'stated';
  // The band is set by its two edges: μ 0.6 with σ 0.1 starts 50% from the left and ends 30% from
  // the right, so it covers 50% to 70%. With σ 0 it is left out. The expertise bar keeps at least
  // 2% width, so that 0 can still be seen. Edit starts from the stated value unrounded, or μ if
  // there is none, and State from the expertise at two decimals.
  return (
    <div className={styles.skill}>
      <div>
        <div className={styles.name}>{dimension}</div>
        <div className={styles.small}>{label}</div>
      </div>
      <div className={styles.lines}>
        <div className={styles.scale}>
          {sigma > 0 && (
            <i
              className={styles.band}
              style={{ left: percent(mu - sigma), right: percent(1 - mu - sigma) }}
            />
          )}
          <i className={styles.filled} style={{ width: percent(Math.max(0.02, expertise)) }} />
          <i className={styles.marker} style={{ left: percent(mu) }} title={`μ ${mu.toFixed(2)}`} />
        </div>
        <div className={classes(styles.wrap, styles.small)}>
          {stated &&
            `stated: ${typeof statedValue === 'number' ? statedValue.toFixed(2) : (statedValue ?? '')}`}
          {!stated && topEvidence.length === 0 && 'no evidence yet'}
          {!stated &&
            topEvidence.slice(0, 3).map(ref => (
              <button
                key={ref}
                type="button"
                className={styles.ref}
                title={`Copy evidence ref ${ref}`}
                onClick={() => copyRef(ref)}
              >
                {ref}
              </button>
            ))}
        </div>
      </div>
      <span className={classes(styles.mono, styles.small)}>
        μ{mu.toFixed(2)} σ{sigma.toFixed(2)}
      </span>
      <div className={styles.end}>
        {typed === null ? (
          <Button
            tone="default"
            size="sm"
            title={stated ? 'Edit stated value' : 'State a value (wins over inference)'}
            onClick={() => onType(stated ? String(statedValue ?? mu) : expertise.toFixed(2))}
          >
            {stated ? 'Edit' : 'State'}
          </Button>
        ) : (
          <>
            <input
              // biome-ignore lint/a11y/noAutofocus: it opens at a press, to be typed in.
              autoFocus
              type="number"
              min={0}
              max={1}
              step={0.05}
              className={INPUT_BASE}
              aria-label={`Stated value of ${dimension}`}
              value={typed}
              onChange={event => onType(event.target.value)}
              onKeyDown={event => event.key === 'Enter' && onSave()}
            />
            <IconButton label="Save" icon={<Check />} onClick={onSave} />
            <IconButton label="Cancel" icon={<X />} onClick={() => onType(null)} />
          </>
        )}
      </div>
    </div>
  );
}
