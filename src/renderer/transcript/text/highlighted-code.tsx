/** Code in colours. It brings the grammars along, so it is loaded with the first code that needs one. */
import type { RootContent } from 'hast';
import actionscript from 'refractor/actionscript';
import bash from 'refractor/bash';
import c from 'refractor/c';
import coffeescript from 'refractor/coffeescript';
import { refractor } from 'refractor/core';
import cpp from 'refractor/cpp';
import css from 'refractor/css';
import diff from 'refractor/diff';
import docker from 'refractor/docker';
import git from 'refractor/git';
import go from 'refractor/go';
import graphql from 'refractor/graphql';
import handlebars from 'refractor/handlebars';
import java from 'refractor/java';
import json from 'refractor/json';
import jsx from 'refractor/jsx';
import less from 'refractor/less';
import makefile from 'refractor/makefile';
import markdown from 'refractor/markdown';
import objectivec from 'refractor/objectivec';
import ocaml from 'refractor/ocaml';
import protobuf from 'refractor/protobuf';
import python from 'refractor/python';
import reason from 'refractor/reason';
import ruby from 'refractor/ruby';
import rust from 'refractor/rust';
import sass from 'refractor/sass';
import scss from 'refractor/scss';
import sql from 'refractor/sql';
import stylus from 'refractor/stylus';
import toml from 'refractor/toml';
import tsx from 'refractor/tsx';
import wasm from 'refractor/wasm';
import yaml from 'refractor/yaml';
import styles from './highlighted-code.module.css';

/**
 * Languages that aren't listed can still be known: registering tsx also registers typescript,
 * which answers to `ts`.
 */
const GRAMMARS = [
  actionscript,
  bash,
  c,
  coffeescript,
  cpp,
  css,
  diff,
  docker,
  git,
  go,
  graphql,
  handlebars,
  java,
  json,
  jsx,
  less,
  makefile,
  markdown,
  objectivec,
  ocaml,
  protobuf,
  python,
  reason,
  ruby,
  rust,
  sass,
  scss,
  sql,
  stylus,
  toml,
  tsx,
  wasm,
  yaml,
];
for (const grammar of GRAMMARS) refractor.register(grammar);
// An alias is bound to a grammar that is already registered, so this has to come after the loop.
// Without it `registered('zsh')` would be false and such code would stay plain.
refractor.alias({ bash: 'zsh', markdown: 'mdx', protobuf: 'proto', rust: 'rs' });

type Tone = 'plain' | 'comment' | 'string' | 'keyword' | 'function' | 'number' | 'added' | 'removed';

/**
 * Prism's token classes, by the tone they are drawn in. The `plain` entry is needed: in a template
 * string, `interpolation` sets the text back to plain, which would otherwise inherit the tone of
 * the string around it.
 */
const KINDS: Partial<Record<Tone, string>> = {
  plain: 'interpolation literal-property class-name',
  comment: 'comment prolog doctype cdata coord',
  string: 'string char attr-value regex url template-string',
  keyword: 'keyword boolean tag atrule property title',
  function: 'function selector',
  number: 'number unit color',
  added: 'inserted',
  removed: 'deleted',
};
/**
 * Turned round for the lookup, so `char` leads to `string`. A class listed under two tones would
 * get the later one.
 */
const TONES = new Map(
  Object.entries(KINDS).flatMap(([tone, kinds]) => kinds.split(' ').map(kind => [kind, tone as Tone])),
);

interface Stretch {
  text: string;
  tone: Tone;
}

/** Neighbours of one tone are joined: most of a line is. */
function collect(nodes: RootContent[], tone: Tone, stretches: Stretch[]): Stretch[] {
  for (const node of nodes) {
    if (node.type === 'text') {
      // Texts are joined across element borders too: `a = 1;` ends as `a = `, `1` and `;`, because
      // operators and punctuation have no tone of their own.
      const last = stretches.at(-1);
      if (last?.tone === tone) last.text += node.value;
      else stretches.push({ text: node.value, tone });
    } else if (node.type === 'element') {
      // The first class with a tone decides; `token`, which Prism puts on its elements, has none.
      // An element without a tone passes on the one it lies in.
      const kinds = [node.properties.className].flat().map(String);
      const own = kinds.map(kind => TONES.get(kind)).find(Boolean);
      collect(node.children, own ?? tone, stretches);
    }
  }
  return stretches;
}

/**
 * The text nodes are kept in order and whole, so what is drawn reads the same as `code`. An
 * unregistered language is turned away first, because `highlight` throws on it.
 */
export default function HighlightedCode({ lang, code }: { lang: string; code: string }) {
  if (!refractor.registered(lang)) return code;
  const stretches = collect(refractor.highlight(code, lang).children, 'plain', []);
  return (
    <code className={styles.plain}>
      {stretches.map(({ text, tone }, index) =>
        tone === 'plain' ? (
          text
        ) : (
          <span key={index} className={styles[tone]}>
            {text}
          </span>
        ),
      )}
    </code>
  );
}
