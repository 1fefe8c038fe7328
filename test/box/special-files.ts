/** A folder with one file of each kind that the explorer has to tell apart. */
import type { Agents } from './agents/agents.ts';
import { addProject } from './fixtures.ts';
import { HOME } from './state.ts';

export const SPECIAL = `${HOME}/projects/specimens`;

/** 48 × 32, all blue. */
const PNG =
  'iVBORw0KGgoAAAANSUhEUgAAADAAAAAgAQMAAABuGmlfAAAAA1BMVEVaiP8YCWtyAAAADElEQVR4nGNgGN4AAADgAAFXA/7xAAAAAElFTkSuQmCC';
/**
 * A single page of 200 × 100 points with nothing drawn on it.
 */
const PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]>>endobj
trailer<</Root 1 0 R>>`;

const numberedCode = (lines: number): string =>
  Array.from(
    { length: lines },
    (_, at) => `export const rate${at + 1} = convert('EUR', ${at + 1}); // per day\n`,
  ).join('');

/**
 * `padEnd` cuts the filler off at exactly `length` characters, which is what makes two files that
 * differ by a single character possible.
 */
const markdownOf = (length: number) => '# Long\n\n'.padEnd(length, 'One more paragraph of it.\n\n');

/**
 * Forty paragraphs stand before the heading, so following `#usage` has to scroll. The rates and
 * the picture exist among the files below; `gone.md` does not.
 */
const GUIDE = `# Guide

See [the rates](src/rates.ts#L10-L12), [what is gone](gone.md) and [how to use it](#usage).

![A blue field](picture.png)

${'The ledger keeps every booking once.\n\n'.repeat(40)}## Usage

${'Run `npm start`.\n\n'.repeat(40)}`;

export function specialFiles(agents: Agents) {
  const { core } = agents;
  const { state } = core;
  // One title is given, so the first session returned is the one that gets the prompt at the end.
  const [session] = addProject(agents, 'specimens', 'main', ['Odd files']);
  // The third element is Git's letter, and an entry without one counts as unchanged. `constructor`
  // is also a property that every plain object inherits, and `huge.log` is one byte over 25 MiB,
  // or 26,214,401 bytes.
  const files: [path: string, content: string | Uint8Array, change?: string][] = [
    ['.env.example', 'PORT=3000\n'],
    ['constructor', 'A name like any other.\n'],
    ['crlf.txt', 'one\r\ntwo\r\nthree\r\nfour\r\nfive'],
    ['empty.txt', ''],
    ['guide.md', GUIDE],
    ['huge.log', Buffer.alloc(25 * 1024 * 1024 + 1, 'log\n')],
    ['latin1.txt', Buffer.from('café crème\n', 'latin1')],
    ['locked/inside.txt', 'Not for this user.\n'],
    ['long-50000.md', markdownOf(50_000)],
    ['long-50001.md', markdownOf(50_001)],
    ['paper.pdf', PDF],
    ['picture.png', Buffer.from(PNG, 'base64')],
    ['root-only.txt', 'Not for this user.\n'],
    ['src/added.ts', 'export {};\n', 'A'],
    ['src/conflict.ts', '<<<<<<< HEAD\n=======\n>>>>>>> main\n', '!'],
    ['src/modified.ts', 'export const changed = true;\n', 'M'],
    ['src/rates.ts', numberedCode(10_000)],
    ['src/untracked.ts', 'export {};\n', '?'],
  ];
  // Padding to four digits makes the order by name equal the order by number, from `0001.txt` to
  // `2600.txt`.
  for (let n = 1; n <= 2600; n += 1) files.push([`many/${String(n).padStart(4, '0')}.txt`, `${n}\n`]);
  for (const [path, content, change] of files) {
    state.files.set(`${SPECIAL}/${path}`, content);
    if (change) state.gitChanges.set(`${SPECIAL}/${path}`, change);
  }
  // The contents are stored all the same, so both entries appear in listings and are refused only
  // when opened. One is a folder, the other a single file.
  state.refusedPaths.add(`${SPECIAL}/locked`).add(`${SPECIAL}/root-only.txt`);
  agents.ask(session!, 'Where are the rates?', [
    { say: 'They begin at `src/rates.ts:500-502`, in `src/`.\n' },
  ]);
}
