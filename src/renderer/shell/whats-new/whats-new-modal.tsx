/*
 * Draws the dialog that tells what is new in one or more releases. The newest entry decides the
 * layout: with highlights it gets cards, and its notes and the older releases are folded away
 * below; without them all entries appear as plain notes. Both layouts share the head, the footer
 * and the notes renderer, which leaves out the paragraphs on what was shipped. Apart from whether
 * a fold is open, everything shown comes from the props.
 */
import { type ReactNode, useState } from 'react';
import type { ChangelogEntry } from '../../../shared/box-services.ts';
import { WEB_HOST } from '../../../shared/release-channels.ts';
import { installedApi } from '../../foundation/api.ts';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Modal } from '../../foundation/kit/dialogs.tsx';
import { LABEL_CLS } from '../../foundation/kit/form.tsx';
import { Pill } from '../../foundation/kit/labels.tsx';
import { MarkdownBody } from '../../foundation/markdown/markdown.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { countOf } from '../../rules/format.ts';
import { HighlightIcon } from './highlight-icon.tsx';
import {
  type ActionHandlers,
  componentChips,
  countSmallerChanges,
  formatDate,
  resolveWhatsNewAction,
  stripShips,
} from './release-notes.ts';
import type { WhatsNewView } from './use-whats-new.ts';
import styles from './whats-new-modal.module.css';

const CHANGELOG_URL = `${WEB_HOST}/changelog`;

export interface WhatsNewModalProps extends WhatsNewView, ActionHandlers {
  onClose: () => void;
}

/**
 * The props left after entries, previous and onClose are the action handlers; they go down as one
 * object to the cards, which match them with each highlight's action.
 */
export function WhatsNewModal({ entries, previous, onClose, ...handlers }: WhatsNewModalProps) {
  // Relies on the entries being ordered newest first. An empty list leaves newest undefined, and
  // then nothing is drawn.
  const [newest, ...older] = entries;
  if (!newest) return null;
  // An empty headline falls back to the version title too, since || passes over an empty string.
  const title = newest.headline || `What's new in Brelo ${newest.version}`;
  return (
    <Modal size="lg" tall label={title} onDismiss={onClose}>
      {newest.highlights?.length ? (
        <Cards newest={newest} older={older} title={title} onClose={onClose} handlers={handlers} />
      ) : (
        <Notebook entries={entries} newest={newest} previous={previous} title={title} />
      )}
      <footer className={styles.footer}>
        <LinkButton onClick={openChangelog}>Full changelog ↗</LinkButton>
        <Button tone="primary" onClick={onClose}>
          Got it
        </Button>
      </footer>
    </Modal>
  );
}

/**
 * Failures end here: they are logged and shown as a toast, so the click handler needs no catch of
 * its own. The store is read through getState because this runs outside a component, where hooks
 * can't be used.
 */
async function openChangelog(): Promise<void> {
  try {
    // Where the API has no openExternal, the optional call does nothing and no toast appears. The
    // await is needed for a rejected promise to reach the catch.
    await installedApi().openExternal?.(CHANGELOG_URL);
  } catch (error) {
    console.error("[whats-new] couldn't open the changelog:", error);
    useStore
      .getState()
      .pushAppToast({ tone: 'error', message: "Couldn't open the changelog in your browser." });
  }
}

interface HeadProps {
  line: string;
  title: string;
  children?: ReactNode;
}

/**
 * A tabIndex of -1 lets the title take focus from code while keeping it out of the Tab order.
 */
const Head = ({ line, title, children }: HeadProps) => (
  <header className={styles.head}>
    <p className={LABEL_CLS}>{line}</p>
    {/* The first focus: no button is meant before the news are read. */}
    <h2 tabIndex={-1}>{title}</h2>
    {children}
  </header>
);

interface CardsProps {
  newest: ChangelogEntry;
  older: ChangelogEntry[];
  title: string;
  onClose: () => void;
  handlers: ActionHandlers;
}

/** For a release that has something to point out. */
function Cards({ newest, older, title, onClose, handlers }: CardsProps) {
  // The grid gets one column for each highlight up to three: two highlights make two columns, five
  // make three columns and a second row.
  const { version, highlights = [], markdown = '' } = newest;
  // Zero when the highlights are at least as many as the bullet points; the fold then reads "Full
  // release notes" instead of a count.
  const smaller = countSmallerChanges(newest);
  return (
    <>
      <Head line={`BRELO ${version}`} title={title}>
        <p className={styles.about}>New on your server.</p>
      </Head>
      <div className={styles.body}>
        <div
          className={styles.highlights}
          style={{ gridTemplateColumns: `repeat(${Math.min(3, highlights.length)}, 1fr)` }}
        >
          {highlights.map(({ icon, title, text, action }) => {
            // Null when the action is unknown or the handler it needs wasn't passed; the card then
            // has no link at all, rather than a dead one.
            const link = resolveWhatsNewAction(action, handlers);
            return (
              <article key={title} className={styles.highlight}>
                <HighlightIcon name={icon} />
                <h3>{title}</h3>
                <p>{text}</p>
                {link && (
                  <LinkButton
                    onClick={() => {
                      // The link leads to its page first and then closes the dialog. If run
                      // throws, the dialog stays open.
                      link.run();
                      onClose();
                    }}
                  >
                    {link.label} →
                  </LinkButton>
                )}
              </article>
            );
          })}
        </div>
        {stripShips(markdown) && (
          <Fold
            line={smaller === 0 ? 'Full release notes' : `+ ${countOf(smaller, 'smaller change')}`}
            more="See all"
          >
            <Notes text={markdown} />
          </Fold>
        )}
        {older.length > 0 && (
          <Fold
            line={`Also new since you last looked: ${older.map(entry => entry.version).join(', ')}`}
            more="See notes"
          >
            {older.map(entry => (
              <EntryNotes key={entry.version} entry={entry} />
            ))}
          </Fold>
        )}
      </div>
    </>
  );
}

interface NotebookProps extends WhatsNewView {
  newest: ChangelogEntry;
  title: string;
}

/** For releases that have notes alone. */
function Notebook({ entries, newest, previous, title }: NotebookProps) {
  // Components may be left out of an entry; an empty list gives no chips. The line under the title
  // is drawn only if there is a chip or a readable date, and the dot only if there are both.
  const chips = componentChips(newest.components ?? []);
  const date = formatDate(newest.date);
  return (
    <>
      <Head line={`UPDATED · ${previous ? `${previous} → ` : ''}${newest.version}`} title={title}>
        {(chips.length > 0 || date) && (
          <p className={styles.about}>
            {chips.map(chip => (
              <Pill key={chip} tone="neutral" border>
                {chip}
              </Pill>
            ))}
            {date && (chips.length > 0 ? `· ${date}` : date)}
          </p>
        )}
      </Head>
      <div className={styles.body}>
        {entries.length > 1 ? (
          entries.map(entry => <EntryNotes key={entry.version} entry={entry} />)
        ) : (
          <Notes text={newest.markdown} />
        )}
      </div>
    </>
  );
}

interface FoldProps {
  line: string;
  /** The button's word while it is closed. */
  more: string;
  children: ReactNode;
}

/**
 * Each fold keeps its own open state and starts closed. Its children are mounted only while it is
 * open, so closing it drops any state they hold.
 */
function Fold({ line, more, children }: FoldProps) {
  const [open, setOpen] = useState(false);
  return (
    <section className={styles.fold}>
      <header>
        <span title={line}>{line}</span>
        <LinkButton expanded={open} onClick={() => setOpen(!open)}>
          {open ? 'Hide' : more}
        </LinkButton>
      </header>
      {open && children}
    </section>
  );
}

/**
 * A date in another form than "2026-03-05" becomes null and leaves the small text empty beside the
 * version.
 */
const EntryNotes = ({ entry: { version, date, markdown } }: { entry: ChangelogEntry }) => (
  <section className={styles.entry}>
    <h3>
      {version} <small>{formatDate(date)}</small>
    </h3>
    <Notes text={markdown} />
  </section>
);

function Notes({ text = '' }: { text?: string }) {
  const notes = stripShips(text);
  // Notes that are missing, or that hold nothing but what was shipped, become an empty string,
  // which draws nothing.
  return notes && <MarkdownBody text={notes} />;
}

interface LinkButtonProps {
  onClick: () => void;
  expanded?: boolean;
  children: ReactNode;
}

/**
 * Without expanded, React leaves aria-expanded out, so only the fold buttons are announced as
 * something that opens and closes.
 */
const LinkButton = ({ onClick, expanded, children }: LinkButtonProps) => (
  <button type="button" className={classes(LINK_BTN, styles.link)} aria-expanded={expanded} onClick={onClick}>
    {children}
  </button>
);
