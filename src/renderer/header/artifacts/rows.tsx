/** One artifact, as its kind is drawn. */
import {
  ArrowDown,
  ArrowUp,
  ArrowUpRight,
  ChevronRight,
  ClipboardList,
  Download,
  File,
  FileText,
  Image,
  Link,
  type LucideIcon,
  Paperclip,
} from 'lucide-react';
import { memo, type ReactNode } from 'react';
import type { ArtifactItem } from '../../../shared/box-services.ts';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { withoutScheme } from '../../foundation/kit/device-code-steps.tsx';
import { Pill } from '../../foundation/kit/labels.tsx';
import { once } from '../../foundation/kit/stray-presses.ts';
import { countOf, formatBytes } from '../../rules/format.ts';
import { isFiniteNum, textIn } from '../../rules/values.ts';
import { expiryText, fileGlyphTone } from './arrange.ts';
import styles from './rows.module.css';

/**
 * A row hands over its whole artifact and leaves it to the list what opening means for that kind.
 * The object should keep its identity, or the memoized rows are drawn again.
 */
export type ArtifactHandlers = Record<
  'open' | 'openFile' | 'attach' | 'download' | 'jump',
  (artifact: ArtifactItem) => void
>;

/**
 * `now` is when the list was read, so that all rows reckon their expiry from the same moment.
 */
interface RowProps {
  artifact: ArtifactItem;
  now: number;
  on: ArtifactHandlers;
}

/**
 * Whatever doesn't come from the user gets the arrow down, an unknown origin included.
 */
const DirectionGlyph = ({ origin }: { origin: string }) =>
  origin === 'user' ? (
    <ArrowUp size={12} className={styles.sent} />
  ) : (
    <ArrowDown size={12} className={styles.made} />
  );

interface ActionButtonProps {
  icon: LucideIcon;
  label: string;
  disabled?: boolean;
  onClick: () => void;
}

/**
 * The icon is renamed to a capital letter because JSX takes a lower-case tag for an HTML element.
 * Label and disabled go through as they are.
 */
const ActionButton = ({ icon: Icon, onClick, ...button }: ActionButtonProps) => (
  <IconButton icon={<Icon size={14} />} onClick={once(onClick)} {...button} />
);

/**
 * Stays visible but disabled for an artifact without a message, which keeps the row of actions the
 * same width.
 */
const JumpButton = ({ artifact, on }: Omit<RowProps, 'now'>) => (
  <ActionButton
    icon={ChevronRight}
    label="Jump to message"
    disabled={!artifact.messageId}
    onClick={() => on.jump(artifact)}
  />
);

const RowActions = ({ artifact, on }: Omit<RowProps, 'now'>) => (
  <div className={styles.actions}>
    <ActionButton icon={Paperclip} label="Attach to message" onClick={() => on.attach(artifact)} />
    <ActionButton icon={Download} label="Download" onClick={() => on.download(artifact)} />
    <JumpButton artifact={artifact} on={on} />
  </div>
);

/**
 * Draws nothing for an artifact without expiry. 'live' and 'never' are calm, 'soon' warns, and any
 * other state looks like an expired one.
 */
function ExpiryPill({ artifact: { expiry }, now }: Omit<RowProps, 'on'>) {
  if (!expiry) return null;
  const lasts = expiry.state === 'live' || expiry.state === 'never';
  return (
    <Pill tone={lasts ? 'ok' : expiry.state === 'soon' ? 'warn' : 'danger'}>{expiryText(expiry, now)}</Pill>
  );
}

/**
 * A Map and not an object, so that a status such as "constructor" finds nothing instead of
 * something inherited. Unknown ones are drawn neutral, with their own word.
 */
const PLAN_TONES = new Map<string, 'ok' | 'accent' | 'warn'>([
  ['done', 'ok'],
  ['building', 'accent'],
  ['approved', 'warn'],
]);

const PlanStatusPill = ({ status }: { status: string }) => (
  <Pill tone={PLAN_TONES.get(status) ?? 'neutral'}>{status}</Pill>
);

/**
 * The button that opens the link and the jump button lie side by side, since a button can't hold
 * another. Without a context there is no jump button either.
 */
function LinkCard({ artifact, now, on }: RowProps) {
  // An expiry that isn't 'expired' must give undefined for data-expired: React would write a false
  // into the page as "false", and a style that asks for the attribute would match.
  const { label, href, context, isHosted, expiry } = artifact;
  return (
    <li className={styles.card} data-expired={expiry?.state === 'expired' || undefined}>
      <div className={styles.link}>
        <button
          type="button"
          className={styles.cover}
          aria-label="Open artifact"
          title={`${label}\n${href}`}
          onClick={() => on.open(artifact)}
        />
        <span className={styles.glyph}>{isHosted ? <FileText size={16} /> : <Link size={16} />}</span>
        <span className={styles.text}>
          <span className={styles.line}>
            <b>{label}</b>
            {isHosted && <ExpiryPill artifact={artifact} now={now} />}
          </span>
          <code className={styles.address}>{withoutScheme(href)}</code>
        </span>
      </div>
      {context && (
        <div className={styles.context}>
          <p>{context}</p>
          <JumpButton artifact={artifact} on={on} />
        </div>
      )}
    </li>
  );
}

/**
 * Loads no picture for the tile, just an icon and the name. The image comes into play when it is
 * opened.
 */
const ImageTile = ({ artifact, on }: RowProps) => (
  <li className={styles.tile}>
    <button
      type="button"
      aria-label={`Open ${artifact.label}`}
      title={artifact.label}
      onClick={() => on.open(artifact)}
    >
      <span className={styles.caption}>
        <DirectionGlyph origin={artifact.origin} />
        <span>{artifact.label}</span>
      </span>
      <Image size={16} />
    </button>
    <RowActions artifact={artifact} on={on} />
  </li>
);

/**
 * Files and plans share this row. The caller has already worked out pill and facts, so the row
 * needs no clock.
 */
interface NamedRowProps extends Omit<RowProps, 'now'> {
  glyph: { icon: LucideIcon; tone?: string; label: string };
  pill: ReactNode;
  facts: string;
  /** Its actions. */
  children: ReactNode;
}

/**
 * The glyph and the text open the same thing. The glyph is therefore left out of the Tab order,
 * and the keyboard stops once per row before its actions.
 */
function NamedRow({ artifact, on, glyph, pill, facts, children }: NamedRowProps) {
  const open = () => on.open(artifact);
  return (
    <li className={styles.row}>
      <button
        type="button"
        tabIndex={-1}
        className={styles.glyph}
        data-tone={glyph.tone}
        aria-label={glyph.label}
        onClick={open}
      >
        <glyph.icon size={16} />
      </button>
      <button type="button" className={styles.text} title={artifact.label} onClick={open}>
        <span className={styles.line}>
          <code>{artifact.label}</code>
          {pill}
        </span>
        <span className={styles.facts}>
          <DirectionGlyph origin={artifact.origin} />
          {facts}
        </span>
      </button>
      {children}
    </li>
  );
}

/**
 * Facts that don't apply are false and are filtered out before joining, so no lone dot remains.
 * With neither size nor user origin the arrow stands alone.
 */
function FileRow({ artifact, now, on }: RowProps) {
  const { mime, size, origin } = artifact;
  const facts = [isFiniteNum(size) && formatBytes(size), origin === 'user' && 'you sent this'];
  return (
    <NamedRow
      artifact={artifact}
      on={on}
      glyph={{ icon: File, tone: fileGlyphTone(mime), label: 'Open file' }}
      pill={<ExpiryPill artifact={artifact} now={now} />}
      facts={facts.filter(Boolean).join(' · ')}
    >
      <RowActions artifact={artifact} on={on} />
    </NamedRow>
  );
}

/**
 * Opening the row means the published page, while the plan's file has its own button, drawn when
 * the file is available. An empty status reads 'draft', and a plan with no steps, or none known,
 * says 'plan' instead of a count.
 */
function PlanRow({ artifact, on }: RowProps) {
  const { plan } = artifact;
  return (
    <NamedRow
      artifact={artifact}
      on={on}
      glyph={{ icon: ClipboardList, tone: 'accent', label: 'Open published page' }}
      pill={<PlanStatusPill status={textIn(plan?.status) || 'draft'} />}
      facts={plan?.steps ? countOf(plan.steps, 'step') : 'plan'}
    >
      <div className={styles.actions}>
        <ActionButton icon={ArrowUpRight} label="Open published page" onClick={() => on.open(artifact)} />
        {plan?.fileAvailable && (
          <ActionButton icon={File} label="Open plan file" onClick={() => on.openFile(artifact)} />
        )}
      </div>
    </NamedRow>
  );
}

/** A letter in the search leaves those alone that stay. */
export const ROW_OF = {
  link: memo(LinkCard),
  image: memo(ImageTile),
  file: memo(FileRow),
  plan: memo(PlanRow),
};
