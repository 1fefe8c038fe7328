/**
 * Finds web addresses in free text, also those without "https://". A conversation about code is full of dotted
 * words that are none: file names, members, versions, placeholders.
 */
import { linkifyit } from 'linkify-it';

export interface LinkMatch {
  start: number;
  end: number;
  text: string;
  href: string;
}

/** Whether addresses without a scheme count; "whole": only where one is all there is. */
export type Schemeless = boolean | 'whole';

const words = (list: string): string[] => list.split(' ');

/** Names that are also file endings, members or libraries: a link only with a path behind them. */
const NEEDS_PATH_TLDS = new Set(
  words(
    'ac ai am app as at be cc co do id in info io is it la md me my name net no pl pm ps py rs sh so st to tv us',
  ),
);

const SCHEMELESS_TLDS = new Set([
  ...NEEDS_PATH_TLDS,
  ...words('biz blog cloud com dev edu eu gov online org page shop site tech wiki xyz'),
  ...words('au br ca ch cn cz de dk es fi fr gg ie jp kr nl nz ru se uk'),
]);

/** Known only after "www.". */
const TWO_LETTER = words(
  'ad ae af ag al an ao aq ar aw ax az ba bb bd bf bg bh bi bj bm bn bo bs bt bw by bz cd cf cg ci ck cl cm cr cu cv cw cx cy dj dm dz ec ee eg er et fj fk fm fo ga gd ge gf gh gi gl gm gn gp gq gr gs gt gu gw gy hk hm hn hr ht hu il im iq ir je jm jo ke kg kh ki km kn kp kw ky kz lb lc li lk lr ls lt lu lv ly ma mc mg mh mk ml mm mn mo mp mq mr ms mt mu mv mw mx mz na nc ne nf ng ni np nr nu om pa pe pf pg ph pk pn pr pt pw qa re ro rw sa sb sc sd sg si sk sl sm sn sr ss sv sx sy sz tc td tf tg th tj tk tl tm tn tr tt tw tz ua ug uy uz va vc ve vg vi vn vu wf ws ye yt za zm zw',
);

const recogniser = linkifyit({
  fuzzyLink: true,
  fuzzyEmail: false,
  tlds: [...SCHEMELESS_TLDS, ...TWO_LETTER],
});

const MAYBE_LINK = /https?:\/\/|[\p{L}\p{N}]\.\p{L}/iu;
const WRAPPERS = /`|[=*^+|~](?=https?:\/\/|www\.)/gi;
const PLACEHOLDER_AFTER = /^:?[<{$]/;
const TRAILING_WRAPPERS = '`*|^';
/** Behind these a dotted word is a path, a member, a mail address or a part of a longer word. */
const REJECT_BEFORE = /[/\\.@~\-_$:\p{L}\p{N}]$/u;

function schemelessAllowed(text: string, start: number, matched: string): boolean {
  // Two units, because the letter before may take both.
  if (REJECT_BEFORE.test(text.slice(Math.max(0, start - 2), start))) return false;
  // The recogniser takes signs such as "~" for letters.
  if (!/^[\p{L}\p{N}]/u.test(matched)) return false;
  const host = matched.split(/[/?#]/, 1)[0]!;
  const tld = host.slice(host.lastIndexOf('.') + 1).toLowerCase();
  return SCHEMELESS_TLDS.has(tld) && (!NEEDS_PATH_TLDS.has(tld) || matched[host.length] === '/');
}

function keepWholeSpanSchemeless(text: string, links: LinkMatch[]): LinkMatch[] {
  if (links.length === 1 && links[0]!.text === text.trim()) return links;
  return links.filter(link => /^(?:https?:\/\/|www\.)/i.test(link.text));
}

export function findLinks(text: string, schemeless: Schemeless = true): LinkMatch[] {
  if (!MAYBE_LINK.test(text)) return [];
  const matches = recogniser.match(text.replace(WRAPPERS, ' ')) ?? [];
  const links = matches.flatMap(({ schema, index: start, lastIndex, raw }) => {
    const isWeb = schema === 'http:' || schema === 'https:';
    if (schema !== '' && !isWeb) return [];
    if (PLACEHOLDER_AFTER.test(text.slice(lastIndex, lastIndex + 2))) return [];
    const isSchemeless = schema === '' && !/^www\./i.test(raw);
    if (isSchemeless && !(schemeless && schemelessAllowed(text, start, raw))) return [];
    let end = lastIndex;
    while (end > start && TRAILING_WRAPPERS.includes(text[end - 1]!)) end -= 1;
    const shown = text.slice(start, end);
    return [{ start, end, text: shown, href: isWeb ? shown : `https://${shown}` }];
  });
  return schemeless === 'whole' ? keepWholeSpanSchemeless(text, links) : links;
}

/** The text in pieces, links among them. */
export function splitAtLinks<L extends { start: number; end: number }>(
  text: string,
  links: L[],
): (string | L)[] {
  const pieces = links.flatMap((link, index) => [text.slice(links[index - 1]?.end ?? 0, link.start), link]);
  return [...pieces, text.slice(links.at(-1)?.end ?? 0)].filter(piece => piece !== '');
}

interface TreeNode {
  type: string;
  value?: string;
  url?: string;
  children?: TreeNode[];
}

const NO_LINKIFY = new Set(['link', 'linkReference', 'inlineCode', 'code', 'html', 'definition']);

const textNode = (value: string): TreeNode => ({ type: 'text', value });

/** A transform for the markdown parser that makes links of what `find` finds in the prose. */
export const linkTextNodes = (find: (text: string) => LinkMatch[]) =>
  function walk(node: TreeNode): void {
    if (!node.children || NO_LINKIFY.has(node.type)) return;
    node.children = node.children.flatMap(child => {
      const links = child.type === 'text' && child.value ? find(child.value) : [];
      if (links.length === 0) {
        walk(child);
        return child;
      }
      return splitAtLinks(child.value!, links).map(piece =>
        typeof piece === 'string'
          ? textNode(piece)
          : { type: 'link', url: piece.href, children: [textNode(piece.text)] },
      );
    });
  };

/** For the markdown parser, which by itself knows only addresses with a scheme or "www.". */
export const linkifySchemelessInTree = () => linkTextNodes(findLinks);
