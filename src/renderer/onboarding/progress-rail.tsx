/*
 * Draws the setup steps as a numbered list, with a tick in place of the number on steps already
 * passed.
 */
import { Check } from 'lucide-react';
import { classes } from '../foundation/kit/classes.ts';
import styles from './progress-rail.module.css';

/**
 * Order is step order, and each label doubles as a React key, so no two may match. With `current`
 * 2, the first shows a tick.
 */
const STEP_LABELS = ['Connect', 'Connect a provider'];

/** `current` counts from 1. */
export const ProgressRail = ({ current }: { current: number }) => (
  <ol className={styles.rail} aria-label="Setup steps">
    {STEP_LABELS.map((label, index) => (
      <li
        key={label}
        className={classes(index < current && styles.reached)}
        aria-current={index + 1 === current ? 'step' : undefined}
      >
        <span className={styles.circle} aria-hidden="true">
          {index + 1 < current ? <Check size={14} strokeWidth={2.5} /> : index + 1}
        </span>
        {label}
      </li>
    ))}
  </ol>
);
