/** A model's id taken apart, so that two spellings of one model can be told from two models. */

export const normalize = (value: unknown): string =>
  String(value)
    .toLowerCase()
    .replace(/[\s_.-]+/g, '-')
    .replace(/^-|-$/g, '');

/** Dots stay inside a token: "llama3.1-8b" gives llama, 3.1 and 8b. */
const tokenizeModelId = (id: string): string[] =>
  id
    .toLowerCase()
    .split(/[^a-z0-9.]+|(?<=[a-z]{2})(?=\d)/)
    .filter(Boolean);

export interface TokenClasses {
  versions: Set<string>;
  sizes: Set<string>;
  /** The plain words. */
  soft: Set<string>;
  dated: boolean;
}

export function classifyTokens(id: string): TokenClasses {
  const classes: TokenClasses = { versions: new Set(), sizes: new Set(), soft: new Set(), dated: false };
  for (const token of tokenizeModelId(id)) {
    if (/^(\d{4}|\d{6}|\d{8})$/.test(token)) classes.dated = true;
    else if (/^a?\d+(\.\d+)?[bmk]$/.test(token)) classes.sizes.add(token);
    else if (/\d/.test(token)) classes.versions.add(token.replace(/^v/, ''));
    else classes.soft.add(token);
  }
  return classes;
}

/** A dated snapshot has that of its undated alias. */
export const signatureOf = ({ versions, sizes, soft }: TokenClasses): string =>
  [versions, sizes, soft].map(set => [...set].sort().join()).join('|');

export function sharedCount(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  let count = 0;
  for (const member of a) if (b.has(member)) count += 1;
  return count;
}

export const setEqual = (a: ReadonlySet<string>, b: ReadonlySet<string>): boolean =>
  a.size === b.size && sharedCount(a, b) === a.size;

export function editDistance(a: string, b: string): number {
  let above = Array.from({ length: b.length + 1 }, (_, at) => at);
  for (let i = 0; i < a.length; i++) {
    const row = [i + 1];
    for (let j = 0; j < b.length; j++) {
      row.push(Math.min(above[j + 1]! + 1, row[j]! + 1, above[j]! + Number(a[i] !== b[j])));
    }
    above = row;
  }
  return above[b.length]!;
}
