/** Pictures, films, widgets and files that agents hand over while they work. */
import type { AgentFile } from '../../../shared/box-services.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useSubscriptions } from '../../foundation/subscriptions.ts';
import { applyMediaEvent, applyWidgetEvent, dispatchMedia, dispatchWidget } from '../../rules/media.ts';
import { isNonEmptyText } from '../../rules/values.ts';
import { saveAgentFile } from '../agent-file-toast.tsx';

type Frame = Record<string, unknown>;

function applyMediaFrame(frame: Frame): void {
  const { sessionID, messageID } = frame;
  if (!isNonEmptyText(sessionID) || !isNonEmptyText(messageID)) return;
  const fold = () => {
    const { inlineMedia, setMediaEntry } = useStore.getState();
    setMediaEntry(sessionID, messageID, applyMediaEvent(inlineMedia[sessionID]?.[messageID], frame));
  };
  dispatchMedia(frame, { begin: fold, show: fold, fail: fold });
}

function applyWidgetFrame(frame: Frame): void {
  const { sessionId, messageId } = frame;
  if (!isNonEmptyText(sessionId) || !isNonEmptyText(messageId)) return;
  const fold = () => {
    const { inlineWidgets, setWidgetEntry } = useStore.getState();
    setWidgetEntry(sessionId, messageId, applyWidgetEvent(inlineWidgets[sessionId]?.[messageId], frame));
  };
  dispatchWidget(frame, { show: fold, fail: fold });
}

/** One that the box calls saved, with its path, is on this machine already. */
function offerFile({ autoPulled, localPath, ...file }: AgentFile): void {
  const { allowAgentPush, setAgentFileToast } = useStore.getState();
  if (autoPulled && localPath) setAgentFileToast({ ...file, localPath });
  else if (allowAgentPush) void saveAgentFile(file);
  else setAgentFileToast(file);
}

export function useMediaFeed(): void {
  useSubscriptions(api => [
    api.onMedia?.(applyMediaFrame),
    api.onWidget?.(applyWidgetFrame),
    api.onAgentFileReady?.(offerFile),
  ]);
}
