import { ChatPanel, type ChatPanelProps } from '../chat/chat-panel.tsx';
import { ExplorerSplit } from '../files/explorer/explorer-split.tsx';
import type { RunChat } from '../routines/in-chat/binding.ts';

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

const nothing = () => {};

const WITHOUT_WINDOW = {
  tmuxSession: null,
  windowIndex: null,
  mode: 'chat',
  onModeChange: nothing,
  availableLaunchers: [],
  registerModelControl: nothing,
  unregisterModelControl: nothing,
} satisfies Partial<ChatPanelProps>;

/** The chat of a routine's run. */
export const RunChatScreen = (chat: RunChat) => <ChatPanel {...WITHOUT_WINDOW} {...chat} isActive />;
