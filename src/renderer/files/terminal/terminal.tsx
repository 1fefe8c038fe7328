export interface TerminalProps {
  /** Names the terminal's process on the box. */
  sessionKey: string;
  cwd: string;
  /** The id of the agent that runs in it. */
  launcher?: string;
  /** "<project>:<window index>" for a window without a chat. */
  tmuxTarget?: string;
  active: boolean;
}

/** A terminal's place in the window. */
export const Terminal = (_props: TerminalProps) => null;
