/** What a release's record says, in the words of the dialog. */
import type { ChangelogEntry } from '../../../shared/box-services.ts';
import type { SettingsSection } from '../../foundation/page-events.ts';
import { SETTING_SECTIONS } from '../../settings/setting-sections.ts';

const CHIP_LABELS: Record<string, string | undefined> = {
  server: 'Server',
  box: 'Server',
  desktop: 'Desktop',
};

/** Which parts the release touches. */
export function componentChips(components: readonly unknown[]): string[] {
  const touched = new Set(components.map(component => CHIP_LABELS[String(component).toLowerCase()]));
  return ['Server', 'Desktop'].filter(label => touched.has(label));
}

/** The notes without the paragraphs that list what was shipped. */
export const stripShips = (notes: string): string =>
  notes
    .split(/(?:\r?\n){2,}/)
    .filter(paragraph => !/^\s*ships:/i.test(paragraph))
    .join('\n\n')
    .trim();

/** The notes' bullet points, less those that have a card of their own. */
export function countSmallerChanges({ markdown = '', highlights = [] }: ChangelogEntry): number {
  const points = markdown.split('\n').filter(line => /^[-*+]\s+\S/.test(line));
  return Math.max(0, points.length - highlights.length);
}

/** "2026-03-05" as "Mar 5, 2026"; nothing for any other form. */
export function formatDate(date: unknown): string | null {
  if (typeof date !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(date)) return null;
  const day = new Date(date);
  if (Number.isNaN(day.getTime())) return null;
  return day.toLocaleDateString('en-US', {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    timeZone: 'UTC',
  });
}

export interface ActionHandlers {
  onOpenRoutines?: () => void;
  onOpenSettings?: (section: SettingsSection) => void;
}

/** Where a highlight leads, when it leads somewhere that is there. */
export function resolveWhatsNewAction(
  action: unknown,
  { onOpenRoutines, onOpenSettings }: ActionHandlers,
): { label: string; run: () => void } | null {
  if (action === 'routines') return onOpenRoutines ? { label: 'Open Routines', run: onOpenRoutines } : null;
  const section = SETTING_SECTIONS.find(({ id }) => id !== 'cto' && action === `settings:${id}`);
  if (!section || !onOpenSettings) return null;
  const { id, label } = section;
  return {
    label: `Open ${id === 'box' ? 'Server' : label} settings`,
    run: () => onOpenSettings(id),
  };
}
