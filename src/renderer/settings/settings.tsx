import type { ChangelogEntry, UpdateTarget } from '../../shared/box-services.ts';
import type { SettingsSection } from '../foundation/page-events.ts';

export interface SettingsProps {
  onClose: () => void;
  initialSection: SettingsSection;
  busy: boolean;
  desktopRestarting: boolean;
  onUpdateServer: () => void;
  onUpdateDesktop: () => void;
  onUpdateTool: (target: UpdateTarget) => void;
  onShowWhatsNew: (entry: ChangelogEntry) => void;
}

/** The settings' place above the window. */
export const Settings = (_props: SettingsProps) => null;
