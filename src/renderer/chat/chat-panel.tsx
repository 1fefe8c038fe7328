import type { ModelRef } from '../../shared/config.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import type { AutoSubmitPrompt } from '../foundation/store/state.ts';

export interface ChatPanelProps {
  sessionId: string;
  tmuxSession: string | null;
  projectName: string | null;
  windowIndex: number | null;
  cwd: string;
  isActive: boolean;
  winName: string | null;
  mode: SessionMode;
  onModeChange: (mode: SessionMode) => void;
  availableLaunchers: { id: string; label: string }[];
  artifactsOpen: boolean;
  onToggleArtifacts: () => void;
  autoSubmit?: AutoSubmitPrompt;
  seedPrompt?: { sid: string; text: string };
  registerModelControl: (sessionId: string, apply: (model: ModelRef) => void) => void;
  unregisterModelControl: (sessionId: string) => void;
}

/** One session's conversation. */
export const ChatPanel = (_props: ChatPanelProps) => null;
