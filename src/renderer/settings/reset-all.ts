/**
 * Every setting back to its default, and off with whatever in them lets agents act unasked. Routines, background work
 * and the CTO's own settings stay as they are.
 */
import type { KnowledgePatch } from '../../shared/knowledge.ts';
import { boxApi } from '../foundation/api.ts';
import { carryOutStep } from '../foundation/carry-out.ts';
import { raisePageEvent } from '../foundation/page-events.ts';
import { isUnknownChannelError } from '../rules/failures.ts';
import { saveSetting, switchPlugins } from './apply-setting.ts';
import { reported } from './failure-notice.tsx';
import { useHostSettings } from './host-settings.ts';
import { DEFAULT_VALUE, holdsPatch, savedChoice } from './knowledge/choices.ts';
import { readKnowledge, saveKnowledge } from './knowledge/knowledge-card.tsx';
import { resetAllPayload } from './schema.ts';
import { flagIn, flagsOf } from './sections/launch-options.tsx';
import { namedRecordsIn } from './sections/polled-list.tsx';
import { SETTINGS } from './setting-entries.ts';

const BOX_ONLY = 'box-only';

/**
 * Sends one patch at a time and stops at the first that rejects. A project is included only if it
 * isn't box-only already and its saved choice differs from the default; its patch sets the value
 * to null, which clears the project's own choice.
 */
async function stopWritingToRepositories(): Promise<void> {
  const settings = await readKnowledge();
  if (!settings) return;
  const patches: KnowledgePatch[] = settings.projects
    .filter(
      project =>
        project.repoRules !== BOX_ONLY && savedChoice(project, 'repoRules', settings) !== DEFAULT_VALUE,
    )
    .map(({ slug }) => ({ projects: { [slug]: { repoRules: null } } }));
  // The general rule goes to the front, so it is sent before a project's own value is cleared.
  if (settings.repoRules !== BOX_ONLY) patches.unshift({ repoRules: BOX_ONLY });
  for (const patch of patches) {
    await carryOutStep(() => saveKnowledge(patch), {
      reload: readKnowledge,
      isDone: held => holdsPatch(held, patch),
    });
  }
}

const readLaunchers = async () => namedRecordsIn(await boxApi().launchersList(), 'id');

async function resetLaunchOptions(): Promise<void> {
  for (const launcher of await readLaunchers()) {
    const { id } = launcher;
    for (const { key, default: untouched, value } of flagsOf(launcher)) {
      // A flag that has no value, or already has its default, needs no call to the box.
      if (value === undefined || value === untouched) continue;
      await carryOutStep(() => boxApi().launchersSetFlag({ id, key, value: untouched }), {
        reload: readLaunchers,
        isDone: launchers => flagIn(launchers, id, key) === untouched,
      });
    }
  }
}

/** One that fails keeps none of the others on. */
async function switchOffBesideTable(): Promise<void> {
  // The three run side by side and allSettled waits for them all. When plugins are already off the
  // first item is plain false, which counts as fulfilled; a setting that is still undefined does
  // get switched off.
  const endings = await Promise.allSettled([
    useHostSettings.getState().pluginsEnabled !== false && switchPlugins(false),
    stopWritingToRepositories(),
    resetLaunchOptions(),
  ]);
  // Throws the first failure in the order of the list, not of time. A box that doesn't know the
  // channel isn't counted as failing.
  for (const ending of endings)
    if (ending.status === 'rejected' && !isUnknownChannelError(ending.reason)) throw ending.reason;
}

async function reset(): Promise<boolean> {
  // The table of settings goes first: if it can't be saved, nothing else is touched and the result
  // is false.
  if (!(await saveSetting(resetAllPayload(SETTINGS), 'err-reset', "Couldn't reset settings."))) return false;
  return reported(
    switchOffBesideTable(),
    'err-reset-agents',
    "Couldn't switch off everything that lets agents act.",
  );
}

/**
 * The reset starts as the argument is evaluated, and the event carries its promise, not its
 * outcome.
 */
export const resetAll = (): void => raisePageEvent('brelo-launchers-changing', reset());
