/*
 * Updates the messages, media and widgets of each session and the list of pending screenshots,
 * replacing containers instead of mutating them. A value that is already held leaves its container
 * the same object, so that selectors on it see no change.
 */
import type { Slice } from './slice.ts';

type BySession<Entry> = Record<string, Record<string, Entry>>;

function withEntry<Entry>(
  entries: BySession<Entry>,
  sessionId: string,
  messageId: string,
  entry: Entry,
): BySession<Entry> {
  const held = entries[sessionId];
  // For a session without entries held is undefined, which spreads to nothing.
  return held?.[messageId] === entry ? entries : { ...entries, [sessionId]: { ...held, [messageId]: entry } };
}

/** What the chat panels keep beside their transcripts. */
export const createChat: Slice<
  'setChatMessages' | 'setMediaEntry' | 'setWidgetEntry' | 'addPendingScreenshot' | 'removePendingScreenshots'
> = (set, get) => ({
  setChatMessages: (sessionId, messages) =>
    set(({ chatMessages }) =>
      chatMessages[sessionId] === messages
        ? { chatMessages }
        : { chatMessages: { ...chatMessages, [sessionId]: messages } },
    ),
  setMediaEntry: (sessionId, messageId, entry) =>
    set(({ inlineMedia }) => ({ inlineMedia: withEntry(inlineMedia, sessionId, messageId, entry) })),
  setWidgetEntry: (sessionId, messageId, entry) =>
    set(({ inlineWidgets }) => ({ inlineWidgets: withEntry(inlineWidgets, sessionId, messageId, entry) })),

  addPendingScreenshot: screenshot =>
    set(({ pendingScreenshots }) => ({ pendingScreenshots: [...pendingScreenshots, screenshot] })),
  removePendingScreenshots(ids) {
    const held = get().pendingScreenshots;
    const gone = held.filter(({ id }) => ids.includes(id));
    // A preview URL keeps its blob in memory until it is revoked, so a removed screenshot must
    // give it up. Ids that match nothing leave the state as it is.
    for (const { previewUrl } of gone) URL.revokeObjectURL(previewUrl);
    if (gone.length > 0) set({ pendingScreenshots: held.filter(shot => !gone.includes(shot)) });
  },
});
