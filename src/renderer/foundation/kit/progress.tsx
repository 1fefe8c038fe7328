import { LoaderCircle } from 'lucide-react';
import type { AriaAttributes } from 'react';
import { classes } from './classes.ts';
import { breloMark } from './mark.tsx';
import styles from './progress.module.css';

const SIZES = {
  inline: { diameter: 24, stroke: 2 },
  screen: { diameter: 92, stroke: 3 },
};

interface BreloLoaderProps {
  size?: keyof typeof SIZES;
  /** The accessible name; without one the loader is there for the eye only. */
  label?: string;
}

export function BreloLoader({ size = 'inline', label }: BreloLoaderProps) {
  const { diameter, stroke } = SIZES[size];
  const outer = (diameter - stroke) / 2;
  const mark = Math.round(diameter / 2);
  const named = label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true };
  return (
    <span className={styles.loader} style={{ width: diameter, height: diameter }} {...named}>
      <Ring className={styles.outer} {...SIZES[size]} radius={outer} arc={0.28} />
      <Ring className={styles.inner} {...SIZES[size]} radius={0.78 * outer} arc={0.22} />
      <img src={breloMark} width={mark} height={mark} alt="" />
    </span>
  );
}

interface RingProps {
  className?: string;
  diameter: number;
  stroke: number;
  radius: number;
  /** The share of the circle that is drawn. */
  arc: number;
}

/** A picture of its own that turns whole: a shape that turns within one has the page laid out for every frame. */
function Ring({ className, diameter, stroke, radius, arc }: RingProps) {
  const length = 2 * Math.PI * radius;
  return (
    <svg
      className={className}
      viewBox={`0 0 ${diameter} ${diameter}`}
      strokeWidth={stroke}
      aria-hidden="true"
    >
      <circle cx="50%" cy="50%" r={radius} strokeDasharray={`${arc * length} ${(1 - arc) * length}`} />
    </svg>
  );
}

interface BarProps extends AriaAttributes {
  /** The filled pieces, from the left, each a share of 1 and a colour of the theme. Without any the bar sweeps. */
  parts?: readonly { share: number; color?: string }[];
  size?: 'sm' | 'md';
  role?: 'progressbar' | 'img';
}

export const Bar = ({ parts, size = 'sm', ...aria }: BarProps) => (
  <span className={classes(styles.bar, size === 'md' && styles.md)} {...aria}>
    {parts?.map(({ share, color }, index) => (
      <i key={index} style={{ width: `${100 * share}%`, background: color }} />
    )) ?? <i className={styles.sweep} />}
  </span>
);

/** Stands in the place of words that are on their way. */
export const Placeholder = ({ width }: { width: number | string }) => (
  <i className={styles.placeholder} style={{ width }} aria-hidden="true" />
);

/** Takes a percentage as it came; what is no number counts as nothing done. */
export function ProgressBar({ percent, label }: { percent?: unknown; label?: string }) {
  const value = Math.min(100, Math.max(0, Math.round(Number(percent) || 0)));
  return (
    <Bar
      parts={[{ share: value / 100 }]}
      role="progressbar"
      aria-label={label}
      aria-valuenow={value}
      aria-valuemin={0}
      aria-valuemax={100}
    />
  );
}

/** The small loader in a line of text or in a button, in the colour of that text. */
export const Spin = ({ size = 14 }: { size?: number }) => (
  <LoaderCircle className={styles.spin} size={size} aria-hidden="true" />
);
