import { ChatPanel, type ChatPanelProps } from '../chat/chat-panel.tsx';
import { ExplorerSplit } from '../files/explorer/explorer-split.tsx';

/** A session's chat, with its files beside it. */
export const ChatScreen = (props: ChatPanelProps) => (
  <ExplorerSplit
    sessionId={props.sessionId}
    cwd={props.cwd}
    active={props.isActive && props.tmuxSession !== null}
  >
    <ChatPanel {...props} />
  </ExplorerSplit>
);
