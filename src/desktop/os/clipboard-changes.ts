import { listenTo } from './command.ts';

/** macOS counts its clipboard's changes. This prints the count whenever it has moved. */
const COUNT = `ObjC.import('AppKit')
for (let last; ; delay(0.4)) {
  const now = $.NSPasteboard.generalPasteboard.changeCount
  if (now !== last) console.log((last = now))
}`;

/** Gives the latest count; "" where nothing counts. The counting starts with the first question. */
export function clipboardChanges(platform: string): () => string {
  let count = '';
  let watching = platform !== 'darwin';
  return () => {
    if (!watching) {
      watching = true;
      listenTo(['osascript', '-l', 'JavaScript', '-e', COUNT], text => {
        count = text.trim().split('\n').at(-1) ?? '';
      });
    }
    return count;
  };
}
