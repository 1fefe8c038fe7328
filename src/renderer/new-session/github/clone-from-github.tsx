/*
 * Draws the steps of cloning from GitHub in one card: signing in, picking repositories, progress
 * and failure. The phase in the Cloning's store decides which step is shown, and the steps change
 * it through the Cloning's methods or its store, not through state of their own. The Cloning is
 * looked up by draft, so a card that is drawn again shows the work where it stands. Cancelling
 * ends that work, whereas merely unmounting the card doesn't.
 */
import { useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import { Button } from '../../foundation/kit/buttons.tsx';
import { copyText } from '../../foundation/kit/copy-button.tsx';
import { Callout } from '../../foundation/kit/notes.tsx';
import { ProgressBar } from '../../foundation/kit/progress.tsx';
import { formatBytes } from '../../rules/format.ts';
import { numOrNull, strOrNull } from '../../rules/values.ts';
import { type ClonePhase, type Cloning, cloningOf, stopCloning } from './cloning.ts';
import { SignInPanel } from './connect-github-panel.tsx';
import styles from './github.module.css';
import { PanelHeader, PanelStep } from './panel-parts.tsx';
import { RepoPicker } from './repo-picker.tsx';

interface CloneFromGitHubProps {
  draftId: string;
  /** The folder to clone into, unless the user names another. */
  defaultRoot: string;
  onCancel: () => void;
  /** Called when all of them are there. */
  onCloned: (folders: string[]) => void;
}

export function CloneFromGitHub({ draftId, defaultRoot, onCancel, onCloned }: CloneFromGitHubProps) {
  // The initialiser runs at the first drawing, not at later ones. If the draft has a Cloning
  // already, that one is returned, and it keeps the root and the onCloned that it was begun with.
  const [cloning] = useState(() => cloningOf(draftId, defaultRoot, onCloned));
  // Stops the work before the caller hears of it, so that a clone that ends later can't lead to
  // onCloned.
  const cancel = () => {
    stopCloning(draftId);
    onCancel();
  };
  // Selecting the phase alone spares this card a redraw for each letter typed into the search.
  const phase = useStoreOf(cloning.store, fields => fields.phase);
  return (
    <div className={styles.card}>
      <PanelStep key={phase.at}>
        {phase.at === 'sign-in' && <SignInPanel signIn={cloning.signIn} onCancel={cancel} />}
        {phase.at === 'pick' && <RepoPicker cloning={cloning} onBack={cancel} />}
        {phase.at === 'clone' && <Progress phase={phase} onCancel={cancel} />}
        {phase.at === 'failed' && <Failed phase={phase} cloning={cloning} />}
      </PanelStep>
    </div>
  );
}

/**
 * Picks the member of the union by its `at`, so Phase<'clone'> has a repo and a status, and
 * Phase<'failed'> a message and diagnostics.
 */
type Phase<At> = Extract<ClonePhase, { at: At }>;

/**
 * The status is null until the box has first answered for this job; until then the heading has
 * just the name.
 */
function Progress({ phase: { repo, status }, onCancel }: { phase: Phase<'clone'>; onCancel: () => void }) {
  const dest = strOrNull(status?.dest);
  return (
    <div className={styles.progress}>
      <h2>
        <b>Cloning {repo.name}</b>
        {status && ` · ${numOrNull(status.percent) ?? 0}% · ${formatBytes(numOrNull(status.bytes) ?? 0)}`}
      </h2>
      <ProgressBar percent={status?.percent} />
      <div className={styles.actions}>
        {dest && (
          <span className={styles.cut} title={dest}>
            into <code>{dest}</code>
          </span>
        )}
        <Button tone="ghost" size="sm" hook={styles.atEnd} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  );
}

/**
 * "Try again" hands the failed repository to run, which puts it at the end of the queue. "Pick
 * another repo" changes nothing but the phase, so the list, the ticks and the folder are as they
 * were.
 */
const Failed = ({ phase, cloning }: { phase: Phase<'failed'>; cloning: Cloning }) => (
  <>
    <PanelHeader title="Clone failed" />
    <div className={styles.body}>
      <Callout tone="danger">
        <b>{phase.repo.name}</b> — {phase.message}
      </Callout>
      <div className={styles.actions}>
        <Button tone="primary" onClick={() => void cloning.run(phase.repo)}>
          Try again
        </Button>
        <Button tone="ghost" onClick={() => cloning.store.setState({ phase: { at: 'pick' } })}>
          Pick another repo
        </Button>
        <Button
          tone="default"
          hook={styles.atEnd}
          onClick={() => copyText(phase.diagnostics).catch(() => {})}
        >
          Copy diagnostics
        </Button>
      </div>
    </div>
  </>
);
