/** One text, to read and to search. The widget lives as long as the view: every change is made in place. */
import { selectAll } from '@codemirror/commands';
import { LanguageDescription } from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { gotoLine, search, searchKeymap } from '@codemirror/search';
import { Compartment, EditorState, type Extension, RangeSet, type Text } from '@codemirror/state';
import {
  Decoration,
  drawSelection,
  EditorView,
  GutterMarker,
  gutterLineClass,
  highlightSpecialChars,
  keymap,
  lineNumbers,
} from '@codemirror/view';
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef } from 'react';
import type { FileTarget } from '../../foundation/explorer-layout.ts';
import { PRESSES_REPEAT } from '../../foundation/kit/stray-presses.ts';
import { useResolvedTheme } from '../../foundation/theme/theme.ts';
import { CODE_THEMES } from './code-theme.ts';
import styles from './explorer-viewer.module.css';
import { keepPlace, placeIn } from './reading-places.ts';
import { findPlaceAgain, minimalChange } from './text-change.ts';

export const languageDescriptionFor = (filename: string): LanguageDescription | null =>
  LanguageDescription.matchFilename(languages, filename);

const themeSlot = new Compartment();
const languageSlot = new Compartment();
const targetSlot = new Compartment();

const TARGET_LINE = Decoration.line({ class: 'cm-brelo-target' });
const TARGET_GUTTER = new (class extends GutterMarker {
  override elementClass = 'cm-brelo-target-gutter';
})();

function targetExtension(doc: Text, start: number, end: number): Extension {
  const starts = Array.from({ length: end - start + 1 }, (_, offset) => doc.line(start + offset).from);
  return [
    EditorView.decorations.of(Decoration.set(starts.map(at => TARGET_LINE.range(at)))),
    gutterLineClass.of(RangeSet.of(starts.map(at => TARGET_GUTTER.range(at)))),
  ];
}

function firstInSight(view: EditorView) {
  const { top } = view.scrollDOM.getBoundingClientRect();
  const { from } = view.lineBlockAtHeight(top - view.documentTop);
  return { from, offset: (view.coordsAtPos(from)?.top ?? top) - top };
}

/**
 * Scrolls back to where the reader was, every time: the widget holds the place by itself, but loses it when the target
 * is marked after the edit. When text has changed both above and below the reader, the one edit covers the place too,
 * so it is searched for in the new text.
 */
function replaceText(view: EditorView, from: string, to: string): void {
  const edit = minimalChange(from, to);
  const changes = view.state.changes(edit);
  const { from: first, offset } = firstInSight(view);
  const isSpanned = edit.from < first && first < edit.to;
  const backToPlace = isSpanned
    ? EditorView.scrollIntoView(findPlaceAgain(from, to, first), {
        y: 'start',
        yMargin: offset,
      })
    : view.scrollSnapshot().map(changes);
  view.dispatch({ changes, effects: first > 0 ? backToPlace : [] });
}

interface CodeViewerProps {
  text: string;
  filename: string;
  /** With the lines to mark. */
  target: FileTarget;
}

export function CodeViewer({ text: written, filename, target }: CodeViewerProps) {
  const { line, endLine } = target;
  // The widget holds line feeds only, and its positions count those.
  const text = useMemo(() => written.replace(/\r\n?/g, '\n'), [written]);
  const theme = useResolvedTheme();
  const parent = useRef<HTMLDivElement>(null);
  const view = useRef<EditorView>(null!);
  const held = useRef(text);
  const scrolledTo = useRef<FileTarget>(null);

  const keepLine = useEffectEvent((shown: EditorView) => {
    // A new target has yet to be scrolled to, and a chat that is left hides its file, which then seems to be at its top.
    if (scrolledTo.current !== target || shown.scrollDOM.clientHeight === 0) return;
    const { from, offset } = firstInSight(shown);
    keepPlace(target, { line: { number: shown.state.doc.lineAt(from).number, hidden: -offset } });
  });
  const create = useEffectEvent(
    () =>
      new EditorView({
        parent: parent.current!,
        doc: text,
        extensions: [
          EditorView.editable.of(false),
          EditorState.readOnly.of(true),
          lineNumbers(),
          highlightSpecialChars(),
          drawSelection(),
          search({ top: true }),
          keymap.of([
            ...searchKeymap,
            { key: 'Mod-l', run: gotoLine, preventDefault: true },
            // Of a long text the page holds only the lines in sight, and the browser would take those.
            { key: 'Mod-a', run: selectAll, preventDefault: true },
          ]),
          EditorView.domEventHandlers({ scroll: (_, shown) => keepLine(shown) }),
          EditorView.contentAttributes.of({ tabindex: '0', 'aria-label': filename }),
          themeSlot.of(CODE_THEMES[theme]),
          languageSlot.of([]),
          targetSlot.of([]),
        ],
      }),
  );
  useLayoutEffect(() => {
    view.current = create();
    return () => {
      view.current.destroy();
      scrolledTo.current = null;
    };
  }, []);

  useLayoutEffect(() => {
    if (held.current !== text) replaceText(view.current, held.current, text);
    held.current = text;

    const { doc } = view.current.state;
    const start = Math.min(line ?? 0, doc.lines);
    const end = Math.max(start, Math.min(endLine ?? start, doc.lines));
    const effects = [targetSlot.reconfigure(start >= 1 ? targetExtension(doc, start, end) : [])];
    if (scrolledTo.current !== target) {
      const held = placeIn(target).line;
      const yMargin = held ? -held.hidden : Math.round(parent.current!.clientHeight / 3);
      const first = Math.min(held?.number ?? start, doc.lines);
      if (first >= 1) effects.push(EditorView.scrollIntoView(doc.line(first).from, { y: 'start', yMargin }));
    }
    scrolledTo.current = target;
    view.current.dispatch({ effects });
  }, [text, line, endLine, target]);

  useLayoutEffect(
    () => view.current.dispatch({ effects: themeSlot.reconfigure(CODE_THEMES[theme]) }),
    [theme],
  );

  useEffect(() => {
    let wanted = true;
    languageDescriptionFor(filename)
      ?.load()
      .then(
        language => wanted && view.current.dispatch({ effects: languageSlot.reconfigure(language) }),
        error => console.warn('[explorer] language load failed:', filename, error),
      );
    return () => {
      wanted = false;
    };
  }, [filename]);

  return <div ref={parent} className={styles.code} {...PRESSES_REPEAT} />;
}
