import type { SettingsSection } from '../../foundation/page-events.ts';
import type { ChangelogEntry } from './use-whats-new.ts';

export interface WhatsNewModalProps {
  entries: ChangelogEntry[];
  previous: string | null;
  onClose: () => void;
  onOpenRoutines: () => void;
  onOpenSettings: (section: SettingsSection) => void;
}

export const WhatsNewModal = (_props: WhatsNewModalProps) => null;
