/*
 * Tells whether the caret of a text area is on the first or the last of its wrapped rows. It
 * copies the styles that decide the wrapping to a hidden element, puts the text there with a span
 * starting at the caret, measures where that span begins, and removes the element again.
 */
import type { CaretRows } from '../rules/keyboard.ts';

/** What decides where the field's text wraps. */
const MIRROR_COPIED_PROPS = [
  'box-sizing',
  'width',
  ...['top', 'right', 'bottom', 'left'].flatMap(side => [`padding-${side}`, `border-${side}-width`]),
  ...['family', 'size', 'weight', 'style'].map(trait => `font-${trait}`),
  'letter-spacing',
  'text-transform',
  'word-spacing',
  'line-height',
  'tab-size',
  'scrollbar-gutter',
  'scrollbar-width',
];

/** A text field doesn't tell on which of its wrapped rows the caret is, so its text is laid out once more, unseen. */
export function caretRowInfo(field: HTMLTextAreaElement | null): CaretRows | null {
  if (!field) return null;
  const look = getComputedStyle(field);
  // A value that is no number, such as `normal` for the line height, becomes 0, so that the
  // fallbacks below take over.
  const pixels = (name: string) => Number.parseFloat(look.getPropertyValue(name)) || 0;
  const mirror = document.createElement('div');
  for (const name of MIRROR_COPIED_PROPS) mirror.style.setProperty(name, look.getPropertyValue(name));
  Object.assign(mirror.style, {
    position: 'absolute',
    top: '0',
    left: '-9999px',
    overflow: 'hidden',
    borderStyle: 'solid',
    whiteSpace: 'pre-wrap',
    overflowWrap: 'break-word',
  });
  const caret = field.selectionStart ?? field.value.length;
  const rest = document.createElement('span');
  // At the end of the text the span would be empty and have no row of its own to measure, above
  // all after a final line break.
  rest.textContent = field.value.slice(caret) || '.';
  mirror.append(field.value.slice(0, caret), rest);
  document.body.append(mirror);

  const lineHeight = pixels('line-height') || pixels('font-size') || 16;
  const [above, below] = ['top', 'bottom'].map(
    side => pixels(`padding-${side}`) + pixels(`border-${side}-width`),
  );
  const box = mirror.getBoundingClientRect();
  // The rest of the text may wrap over many rows. Its first rectangle is the one where the caret
  // stands.
  const caretTop = (rest.getClientRects()[0]?.top ?? box.top) - box.top - above!;
  const contentHeight = box.height - above! - below!;
  mirror.remove();
  // Half a row of tolerance absorbs rounding. With rows of 20 pixels and three of them, the
  // content is 60 high: a caret at 20 is on neither edge, as 20 is not below 10 and 40 not above
  // 50, while one at 40 gives 60 and is on the last row.
  return {
    atFirstRow: caretTop < lineHeight / 2,
    atLastRow: caretTop + lineHeight > contentHeight - lineHeight / 2,
  };
}
