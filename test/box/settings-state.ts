/** What the box remembers for the settings beside its configuration. */
import type { BoxReply, LauncherRow } from '../../src/shared/box-calls.ts';
import type { OpencodeReference } from '../../src/shared/extensions.ts';
import type { KnowledgeChange, KnowledgeProject } from '../../src/shared/knowledge.ts';
import type { Project } from '../../src/shared/workspace.ts';

/**
 * Held in the box's state under `settings`. Fixtures and calls change it in place.
 */
export interface SettingsState {
  references: OpencodeReference[];
  launchers: LauncherRow[];
  /**
   * Typed by the reply of the call itself, so the stored rules cannot drift from what that call
   * returns.
   */
  forgeRules: BoxReply<'forge:rules-list'>;
  forgeDisconnected: boolean;
  /**
   * Null as long as no layout has been saved.
   */
  layout: { capturedAt: number; projects: Project[] } | null;
  knowledge: {
    enabled: boolean;
    /**
     * Together with `sharing` this is the default for every project that has no value of its own.
     */
    repoRules: string;
    sharing: string;
    /** A project without a value follows the default. */
    projects: (Omit<KnowledgeProject, 'repoRules' | 'sharing'> & {
      /**
       * Both a missing value and null mean that the default applies.
       */
      repoRules?: string | null;
      sharing?: string | null;
    })[];
    /** The newest first. One that `needs` another must be undone before it. */
    changes: (KnowledgeChange & { needs?: string })[];
  };
}

/**
 * A function and not a constant, so each box gets fresh arrays and objects, and changes in one
 * cannot leak into the next. It is not quite empty: one reference and one launcher are there from
 * the start.
 */
export const emptySettings = (): SettingsState => ({
  references: [{ name: 'runbooks', path: '~/projects/runbooks', description: 'Operations handbook' }],
  launchers: [
    {
      id: 'claude',
      label: 'Claude Code',
      flags: [
        { key: 'skipPermissions', label: 'Skip permissions', type: 'boolean', default: true, value: true },
        {
          key: 'continue',
          label: 'Continue the last conversation',
          type: 'boolean',
          default: false,
          value: false,
        },
      ],
    },
  ],
  forgeRules: [],
  forgeDisconnected: false,
  layout: null,
  knowledge: { enabled: true, repoRules: 'box-only', sharing: 'share-and-read', projects: [], changes: [] },
});
