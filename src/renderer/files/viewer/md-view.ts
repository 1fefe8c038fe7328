/** Whether markdown files are shown rendered or as they are written, as the user last chose. */
import { useSyncExternalStore } from 'react';
import { createChange } from '../../foundation/change.ts';
import { readText, writeText } from '../../foundation/page-storage.ts';

type MarkdownView = 'rendered' | 'source';

const MD_VIEW_KEY = 'brelo:explorer:mdView';

const { subscribe, notify } = createChange();
let chosen: MarkdownView | undefined;

function currentMdView(): MarkdownView {
  chosen ??= readText(MD_VIEW_KEY) === 'source' ? 'source' : 'rendered';
  return chosen;
}

export const useMdView = (): MarkdownView => useSyncExternalStore(subscribe, currentMdView);

export function setMdView(mdView: MarkdownView): void {
  if (currentMdView() === mdView) return;
  chosen = mdView;
  writeText(MD_VIEW_KEY, mdView);
  notify();
}
