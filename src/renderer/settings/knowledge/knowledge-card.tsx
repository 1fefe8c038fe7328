import { useCallback, useState } from 'react';
import type { KnowledgePatch, KnowledgeSettings } from '../../../shared/knowledge.ts';
import { KNOWLEDGE_WORK_TYPES } from '../../cto/budget/spent-words.ts';
import { BackgroundStatusLine } from '../../cto/budget/status-line.tsx';
import { useBackgroundStatus } from '../../cto/budget/use-background-status.ts';
import { boxApi } from '../../foundation/api.ts';
import { Toggle } from '../../foundation/kit/form.tsx';
import { Callout } from '../../foundation/kit/notes.tsx';
import { comeIntoSight } from '../../foundation/kit/on-mount.ts';
import { SettingsRow } from '../../foundation/kit/settings-row.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { isObj } from '../../rules/values.ts';
import { Help, Intro, Zone } from '../page-parts.tsx';
import { holdsPatch } from './choices.ts';
import { useFirstRead } from './first-read.tsx';
import styles from './knowledge.module.css';
import { DefaultGroups, ProjectRow } from './policies.tsx';
import { RecentChanges } from './recent-changes.tsx';
import { ViewKnowledge } from './view-knowledge.tsx';
import { explainRejection, statusLines } from './wording.ts';

/** Agents and other devices change them too. */
const POLL_MS = 10_000;

/**
 * Null stands for a reply without a list of projects, which useFirstRead takes for a box that is
 * too old. Rows that aren't objects are dropped, since the card reads `slug` from each row.
 */
const settingsIn = (reply: KnowledgeSettings): KnowledgeSettings | null =>
  Array.isArray(reply?.projects) ? { ...reply, projects: reply.projects.filter(row => isObj(row)) } : null;

const readKnowledge = async () => settingsIn(await boxApi().knowledgeSettingsGet());

const saveKnowledge = (patch: KnowledgePatch) =>
  boxApi().knowledgeSettingsSet({ patch }).catch(explainRejection);

export function KnowledgeCard({ onNavigated }: { onNavigated?: () => void }) {
  const { data: settings, reload, standIn } = useFirstRead('the knowledge settings', readKnowledge, POLL_MS);
  const [done, setDone] = useState<string | null>(null);
  // Another device or an agent may have changed back what it tells of.
  const [toldOf, setToldOf] = useState(settings);
  // Setting state while rendering makes React render again before anything is painted, so an
  // outdated confirmation isn't seen beside new settings. The comparison ends the loop: on the
  // second pass both are the same.
  if (toldOf !== settings) {
    setToldOf(settings);
    setDone(null);
  }
  // `reload` and holdsPatch let a save be judged by what the box's settings hold, and not by the
  // reply alone.
  const { run, busy, error } = useAction("Couldn't save", saveKnowledge, { reload, isDone: holdsPatch });
  const save = useCallback(
    async (patch: KnowledgePatch, doneText: string) => {
      // Cleared first, so that an earlier success doesn't stand beside the outcome of this save.
      setDone(null);
      // The text is set only after `run` has ended. Settings that arrive during the run clear
      // `done`, and a text set earlier would go with them.
      if (await run(patch)) setDone(doneText);
    },
    [run],
  );

  if (!settings) return standIn;
  const { enabled, repoRules, sharing, projects } = settings;
  // Handed to the defaults and to every project row, so a save begun in one of them marks all of
  // them busy.
  const policy = { repoRules, sharing, busy, save };
  return (
    <>
      <Zone>
        <Intro>
          Brelo learns how you work and how each project runs from your sessions, and gives new sessions a
          short briefing. The notes are plain files you can open and edit with any editor on this box; your
          edits win.
        </Intro>
        {done && (
          <div role="status" className={styles.notice}>
            <Callout tone="ok" size="note">
              {done}
            </Callout>
          </div>
        )}
        {error && (
          <div role="alert" className={styles.notice} ref={comeIntoSight}>
            <Callout tone="danger" size="note">
              {error}
            </Callout>
          </div>
        )}
        <SettingsRow
          name="Shared knowledge"
          htmlFor="knowledge-enabled"
          help="Capture notes from your sessions, curate them in the background and brief new sessions."
        >
          <Toggle
            id="knowledge-enabled"
            ariaLabel="Shared knowledge"
            checked={enabled === true}
            ariaDisabled={busy}
            onChange={on => save({ enabled: on }, `Shared knowledge turned ${on ? 'on' : 'off'}.`)}
          />
        </SettingsRow>
      </Zone>
      <Zone>
        <KnowledgeBudget />
        {statusLines(settings).map(({ id, tone, text }) => (
          <Help key={id} tone={tone === 'warn' ? tone : undefined}>
            {text}
          </Help>
        ))}
      </Zone>
      <Zone>
        <div>
          <h4 className={styles.heading}>Defaults</h4>
          <Help>Applied to every project that doesn't set its own.</Help>
        </div>
        <DefaultGroups {...policy} />
        <Help>
          Sharing controls what Brelo shows and injects. It is not access control: any session with a shell on
          this box can read the knowledge folder.
        </Help>
      </Zone>
      <Zone>
        <h4 className={styles.heading}>Projects</h4>
        {projects.length === 0 && (
          <Intro>No projects detected yet. They appear here after their first session.</Intro>
        )}
        {projects.map(project => (
          <ProjectRow key={project.slug} project={project} {...policy} />
        ))}
        <ViewKnowledge onNavigated={onNavigated} />
      </Zone>
      <Zone>
        <h4 className={styles.heading}>Recent changes</h4>
        <RecentChanges projects={projects} />
      </Zone>
    </>
  );
}

/**
 * A component of its own, so a change in the background status renders this line again and not the
 * whole card. It is mounted only once the settings are there.
 */
function KnowledgeBudget() {
  const { state, refresh } = useBackgroundStatus(true);
  const share = { workTypes: KNOWLEDGE_WORK_TYPES, noun: 'Knowledge work' };
  return (
    <BackgroundStatusLine
      label="Background work budget"
      subject="Knowledge"
      state={state}
      onRetry={refresh}
      share={share}
    />
  );
}
