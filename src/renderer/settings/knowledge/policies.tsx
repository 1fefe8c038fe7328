/** The defaults, and each project's own choices. */
import { memo } from 'react';
import type { KnowledgePatch, KnowledgeProject } from '../../../shared/knowledge.ts';
import {
  type Aspect,
  DEFAULT_VALUE,
  type Defaults,
  labelOf,
  outwardNote,
  REPO_RULES_OPTIONS,
  repoRulesConfirmText,
  SHARING_OPTIONS,
  savedChoice,
  sharingConfirmText,
  withDefault,
} from './choices.ts';
import styles from './knowledge.module.css';
import { PendingGroup } from './pending-group.tsx';

/**
 * A patch names just what changes, and doneText is the sentence for when it has been saved.
 */
interface PolicyProps extends Defaults {
  busy: boolean;
  save: (patch: KnowledgePatch, doneText: string) => void;
}

/**
 * Stands in the question where a project's row puts its own name, because changing a default
 * affects all the projects that follow it.
 */
const FOLLOWERS = 'each project that uses the default';

export const DefaultGroups = ({ repoRules, sharing, busy, save }: PolicyProps) => (
  <div className={styles.halves}>
    <PendingGroup
      label="Repo rules"
      options={REPO_RULES_OPTIONS}
      saved={repoRules}
      busy={busy}
      confirmText={next =>
        repoRulesConfirmText(next, `${FOLLOWERS} (only where this box can push to the repository)`)
      }
      onApply={next =>
        save({ repoRules: next }, `Default repo rules set to ${labelOf(REPO_RULES_OPTIONS, next)}.`)
      }
    />
    <PendingGroup
      label="Sharing"
      options={SHARING_OPTIONS}
      saved={sharing}
      busy={busy}
      confirmText={next => sharingConfirmText(sharing, next, FOLLOWERS)}
      onApply={next => save({ sharing: next }, `Default sharing set to ${labelOf(SHARING_OPTIONS, next)}.`)}
    />
  </div>
);

/**
 * memo compares props one by one, so a row is skipped only if `save` and `project` keep their
 * identity between renders. The rest props gather the defaults, which are passed separately, so a
 * changed default still redraws the row.
 */
export const ProjectRow = memo(function ProjectRow({
  project,
  busy,
  save,
  ...defaults
}: PolicyProps & { project: KnowledgeProject }) {
  const { slug, displayName, canonicalId } = project;
  // A note that isn't null disables the outward repo rules and explains why. Sharing isn't
  // affected by it.
  const note = outwardNote(project);
  const savedSharing = savedChoice(project, 'sharing', defaults);
  // Turns the "use default" choice into the level it stands for, so that the question compares
  // real levels. With a default of share-and-read, going from private to "use default" is compared
  // as private to share-and-read, and asks.
  const meant = (sharing: string) => (sharing === DEFAULT_VALUE ? defaults.sharing : sharing);
  // DEFAULT_VALUE exists just for the radios and is sent as null. For a slug `a`, choosing the
  // default sharing saves `{ projects: { a: { sharing: null } } }` and leaves the project's repo
  // rules out of the patch.
  const apply = (aspect: Aspect) => (next: string) =>
    save(
      { projects: { [slug]: { [aspect]: next === DEFAULT_VALUE ? null : next } } },
      `Saved ${displayName}.`,
    );

  return (
    <fieldset className={styles.project} aria-label={displayName}>
      <header>
        <b>{displayName}</b>
        <code title={canonicalId}>{canonicalId}</code>
      </header>
      <div className={styles.halves}>
        <PendingGroup
          label="Repo rules"
          options={withDefault(REPO_RULES_OPTIONS, defaults.repoRules).map(option => ({
            ...option,
            disabled: option.outward && note !== null,
          }))}
          note={note}
          saved={savedChoice(project, 'repoRules', defaults)}
          busy={busy}
          confirmText={next => repoRulesConfirmText(next, displayName)}
          onApply={apply('repoRules')}
        />
        <PendingGroup
          label="Sharing"
          options={withDefault(SHARING_OPTIONS, defaults.sharing)}
          saved={savedSharing}
          busy={busy}
          confirmText={next => sharingConfirmText(meant(savedSharing), meant(next), displayName)}
          onApply={apply('sharing')}
        />
      </div>
    </fieldset>
  );
});
