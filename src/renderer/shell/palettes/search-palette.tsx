import type { Project } from '../../../shared/workspace.ts';

export interface SearchPaletteProps {
  sessionId: string;
  projects: Project[];
  onJumpToWindow: (project: string, windowIndex: number) => void;
  onClose: () => void;
}

export const SearchPalette = (_props: SearchPaletteProps) => null;
