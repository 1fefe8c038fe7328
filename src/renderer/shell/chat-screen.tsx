import { ChatPanel, type ChatPanelProps } from '../chat/chat-panel.tsx';
import { ExplorerSplit } from '../files/explorer/explorer-split.tsx';
import type { RunChat } from '../routines/in-chat/binding.ts';

/** A session's chat, with its files beside it. */
export const ChatScreen = (props: ChatPanelProps) => (
  <ExplorerSplit sessionId={props.sessionId} cwd={props.cwd} active={props.isActive && props.place !== null}>
    <ChatPanel {...props} />
  </ExplorerSplit>
);

/** The chat of a routine's run. */
export const RunChatScreen = ({ frame, ...chat }: RunChat) => (
  <ChatPanel {...chat} kind={{ name: 'run', ...frame }} place={null} isActive />
);
