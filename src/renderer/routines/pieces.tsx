/** Small views that the routines' pages, their dialogs and their cards in a chat share. */
import {
  BookOpen,
  Bug,
  CalendarClock,
  ChartLine,
  type LucideIcon,
  Package,
  Shield,
  Tag,
  TriangleAlert,
} from 'lucide-react';
import { Fragment, type ReactNode, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { nowMs, subscribeTick, WORKING_TICK_MS } from '../foundation/clock.ts';
import { LINK_BTN } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { Pill, StatusDot } from '../foundation/kit/labels.tsx';
import { Callout } from '../foundation/kit/notes.tsx';
import styles from './pieces.module.css';
import type { OutcomeView } from './runs.ts';
import { type MemoryLine, splitInstructions } from './wording.ts';

const ROUTINE_ICONS = new Map<string | undefined, LucideIcon>([
  ['chart', ChartLine],
  ['bug', Bug],
  ['alert', TriangleAlert],
  ['package', Package],
  ['book', BookOpen],
  ['tag', Tag],
  ['shield', Shield],
]);

export const routineIcon = (name?: string): LucideIcon => ROUTINE_ICONS.get(name) ?? CalendarClock;

const GLYPH_ICON_PX = { sm: 14, md: 16, lg: 20 };

interface RoutineGlyphProps {
  /** An icon, or a routine's name for one. */
  icon?: string | LucideIcon;
  size?: keyof typeof GLYPH_ICON_PX;
}

export function RoutineGlyph({ icon, size = 'sm' }: RoutineGlyphProps) {
  const Icon = !icon || typeof icon === 'string' ? routineIcon(icon) : icon;
  return (
    <span className={classes(styles.glyph, size === 'lg' && styles.lg)}>
      <Icon size={GLYPH_ICON_PX[size]} />
    </span>
  );
}

export const OutcomePill = ({ view }: { view: OutcomeView | null }) =>
  view && (
    <Pill tone={view.tone} border={view.border}>
      {view.dot && <StatusDot tone={view.dot} />}
      {view.label}
    </Pill>
  );

const everySecond = (changed: () => void) => subscribeTick(WORKING_TICK_MS, changed);

/** Words that move with the clock. Nothing is drawn anew until they change, and then only they are. */
export const Ticking = ({ text }: { text: (now: number) => string }) =>
  useSyncExternalStore(everySecond, () => text(nowMs()));

interface TextLinkProps {
  onClick: () => void;
  /** Given, it is a toggle. */
  pressed?: boolean;
  children: ReactNode;
}

export const TextLink = ({ onClick, pressed, children }: TextLinkProps) => (
  <button type="button" className={classes(LINK_BTN, styles.link)} aria-pressed={pressed} onClick={onClick}>
    {children}
  </button>
);

interface Crumb {
  label: string;
  /** The last one is where the user is, and has none. */
  onClick?: () => void;
}

export const Crumbs = ({ path }: { path: Crumb[] }) => (
  <span className={styles.crumbs}>
    {path.map(({ label, onClick }, at) => (
      <Fragment key={at}>
        {at > 0 && <span aria-hidden="true">/</span>}
        {onClick ? (
          <button type="button" title={label} onClick={onClick}>
            {label}
          </button>
        ) : (
          <b title={label}>{label}</b>
        )}
      </Fragment>
    ))}
  </span>
);

interface ShowMoreProps {
  lines?: number;
  /** For a frame around the text; the link stands under it. */
  className?: string;
  children: ReactNode;
}

function ShowMore({ lines = 5, className, children }: ShowMoreProps) {
  const text = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [overflows, setOverflows] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a longer text doesn't change the clamped size.
  useLayoutEffect(() => {
    if (isOpen) return;
    const element = text.current!;
    const measure = () => setOverflows(element.scrollHeight > element.clientHeight + 1);
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [isOpen, children]);
  return (
    <div className={styles.showMore}>
      <div className={className}>
        <div ref={text} className={classes(!isOpen && styles.clamped)} style={{ WebkitLineClamp: lines }}>
          {children}
        </div>
      </div>
      {overflows && (
        <TextLink pressed={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? 'Show less' : 'Show more'}
        </TextLink>
      )}
    </div>
  );
}

/** A faint line that opens what it names under itself. */
export function Disclosure({ label, children }: { label: string; children: ReactNode }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button
        type="button"
        className={styles.disclose}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {label} <span aria-hidden="true">{isOpen ? '▾' : '▸'}</span>
      </button>
      {isOpen && children}
    </>
  );
}

export const Instructions = ({ prompt }: { prompt: string }) => (
  <ShowMore className={styles.instructions}>
    {splitInstructions(prompt).map(({ kind, text }, at) =>
      kind === 'skill' ? <code key={at}>{text}</code> : text,
    )}
  </ShowMore>
);

/** Lines of a routine's memory in a well; with `clampAt`, the rest shows on request. */
export function MemoryWell({ lines, clampAt }: { lines: MemoryLine[]; clampAt?: number }) {
  const drawn = lines.map(({ text, kind }, at) => (
    <p key={at} data-kind={kind}>
      {text || ' '}
    </p>
  ));
  return clampAt ? (
    <ShowMore lines={clampAt} className={styles.memory}>
      {drawn}
    </ShowMore>
  ) : (
    <div className={styles.memory}>{drawn}</div>
  );
}

/** Labelled values in two columns. A row without a value is left out. */
export const Facts = ({ rows }: { rows: [label: string, value: ReactNode][] }) => (
  <dl className={styles.facts}>
    {rows.map(
      ([label, value]) =>
        value && (
          <Fragment key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </Fragment>
        ),
    )}
  </dl>
);

export const Notice = ({ icon: Icon, children }: { icon?: LucideIcon; children: ReactNode }) => (
  <div className={styles.notice}>
    <Callout tone="info">
      {Icon && <Icon size={14} />}
      <p>{children}</p>
    </Callout>
  </div>
);
