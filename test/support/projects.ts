import type { ProjectWindow } from '../../src/shared/workspace.ts';

/** A window that shows this chat, or a bare terminal. */
export const projectWindow = (
  index: number,
  opencodeSessionId: string | null = null,
  more: Partial<ProjectWindow> = {},
): ProjectWindow => ({
  index,
  name: `w${index}`,
  active: index === 0,
  paneCurrentPath: '',
  opencodeSessionId,
  ...more,
});
