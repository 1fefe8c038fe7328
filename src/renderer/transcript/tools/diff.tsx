import { parsePatch } from 'diff';
import { memo, useEffect, useMemo, useRef, useState } from 'react';
import { classes } from '../../foundation/kit/classes.ts';
import { OutputWell } from '../../foundation/kit/layout.tsx';
import styles from './diff.module.css';

/** Longer ones scroll, so that the bar for their long lines stays in reach. */
const DIFF_MAX_HEIGHT = 480;

export interface DiffRowInfo {
  inHunk: boolean;
  /** A removed line's place in the old file, any other's in the new one. */
  number?: number;
}

/** What the text's lines are, one by one. In a text that is no sound diff none lies in a hunk. */
function diffRowInfo(text: string): DiffRowInfo[] {
  const lines = text.split('\n');
  const rows: DiffRowInfo[] = lines.map(() => ({ inHunk: false }));
  let at = 0;
  for (const hunk of hunksOf(text)) {
    while (at < lines.length && !lines[at]!.startsWith('@@')) at += 1;
    at += 1;
    let [oldNumber, newNumber] = [hunk.oldStart, hunk.newStart];
    for (const line of hunk.lines) {
      if (at >= lines.length) return rows;
      const mark = line.charAt(0);
      const number = mark === '\\' ? undefined : mark === '-' ? oldNumber : newNumber;
      rows[at] = { inHunk: true, number };
      at += 1;
      if (mark !== '+' && mark !== '\\') oldNumber += 1;
      if (mark !== '-' && mark !== '\\') newNumber += 1;
    }
  }
  return rows;
}

function hunksOf(text: string) {
  try {
    return parsePatch(text).flatMap(({ hunks }) => hunks);
  } catch {
    return [];
  }
}

type RowKind = 'added' | 'removed' | 'context';

const SIGN: Record<RowKind, string> = { added: '+', removed: '−', context: ' ' };

const HEADER = /^(?:@@|--- |\+\+\+ |Index: |=+$)/;

function kindOf(line: string, { inHunk }: DiffRowInfo): RowKind | null {
  if (!inHunk && HEADER.test(line)) return null;
  if (line.startsWith('+')) return 'added';
  if (line.startsWith('-')) return 'removed';
  return line.startsWith(' ') || (inHunk && line === '') ? 'context' : null;
}

/** Neighbouring rows of one kind. */
interface Stretch {
  kind: RowKind;
  numbers: (number | undefined)[];
  lines: string[];
}

function stretchesOf(text: string): Stretch[] {
  const rows = diffRowInfo(text);
  const stretches: Stretch[] = [];
  for (const [at, line] of text.split('\n').entries()) {
    const row = rows[at]!;
    const kind = kindOf(line, row);
    if (!kind) continue;
    let stretch = stretches.at(-1);
    if (stretch?.kind !== kind) {
      stretch = { kind, numbers: [], lines: [] };
      stretches.push(stretch);
    }
    stretch.numbers.push(row.number);
    stretch.lines.push(line.slice(1));
  }
  return stretches;
}

/** A column's text. The last break keeps an empty last line's height. */
const column = (cells: unknown[]): string => `${cells.join('\n')}\n`;

/** A new file is thousands of added lines, so a stretch is three texts side by side and not a row for each line. */
const drawStretch = ({ kind, numbers, lines }: Stretch, index: number) => (
  <div key={index} className={classes(styles.stretch, styles[kind])}>
    <i>{column(numbers)}</i>
    <b>{column(lines.map(() => SIGN[kind]))}</b>
    <span>{column(lines)}</span>
  </div>
);

/** Of a diff that changes every few lines, as many stretches are coloured together when they come near. */
const PIECE_STRETCHES = 100;

interface PieceProps {
  stretches: Stretch[];
  isNear: boolean;
}

/** Far from sight it is plain text: that has its size, can be searched and selected, and costs next to nothing. */
const Piece = memo(function Piece({ stretches, isNear }: PieceProps) {
  if (isNear) return <div>{stretches.map(drawStretch)}</div>;
  return (
    <div className={styles.stretch}>
      <i />
      <b />
      <span>{column(stretches.flatMap(({ lines }) => lines))}</span>
    </div>
  );
});

/** Which of the element's children are in sight of what scrolls it, or soon will be. */
function useNearChildren(count: number) {
  const parent = useRef<HTMLDivElement>(null);
  const [near, setNear] = useState<ReadonlySet<number>>(() => new Set([0]));
  useEffect(() => {
    if (count < 2) return;
    const children = [...parent.current!.children];
    const observer = new IntersectionObserver(
      entries =>
        setNear(held => {
          const next = new Set(held);
          // What is selected has to stay the same text.
          const maySwap = getSelection()?.isCollapsed !== false;
          for (const { target, isIntersecting } of entries) {
            if (isIntersecting) next.add(children.indexOf(target));
            else if (maySwap) next.delete(children.indexOf(target));
          }
          return next;
        }),
      { root: parent.current!.parentElement, rootMargin: `${DIFF_MAX_HEIGHT}px 0px` },
    );
    for (const child of children) observer.observe(child);
    return () => observer.disconnect();
  }, [count]);
  return { parent, near };
}

export const UnifiedDiff = memo(function UnifiedDiff({ text }: { text: string }) {
  const pieces = useMemo(() => {
    const stretches = stretchesOf(text);
    return Array.from({ length: Math.ceil(stretches.length / PIECE_STRETCHES) }, (_, at) =>
      stretches.slice(at * PIECE_STRETCHES, (at + 1) * PIECE_STRETCHES),
    );
  }, [text]);
  const { parent, near } = useNearChildren(pieces.length);
  return (
    <OutputWell variant="attached" maxHeight={DIFF_MAX_HEIGHT} flush>
      <div ref={parent} className={styles.diff}>
        {pieces.map((stretches, index) => (
          <Piece key={index} stretches={stretches} isNear={near.has(index)} />
        ))}
      </div>
    </OutputWell>
  );
});
