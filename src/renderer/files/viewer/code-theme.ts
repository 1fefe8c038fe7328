/** The code viewer's look: the page's own values around the colours that code has in the transcript. */
import { HighlightStyle, syntaxHighlighting } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { type Tag, tags } from '@lezer/highlight';

/** The tags with their light and their dark colour. Without one they are drawn as plain text. */
const TOKEN_TAG_GROUPS: [Tag[], light: string | null, dark: string | null][] = [
  [[tags.comment], '#68685a', '#6a9955'],
  [[tags.string, tags.special(tags.string)], '#c70f5f', '#ce9178'],
  [[tags.keyword, tags.controlKeyword, tags.modifier], '#00009f', '#569cd6'],
  [[tags.function(tags.variableName), tags.function(tags.propertyName)], '#c22c3c', '#dcdcaa'],
  [[tags.number], '#147270', '#b5cea8'],
  [[tags.bool, tags.atom, tags.constant(tags.variableName)], '#147270', '#8a8cc0'],
  [[tags.operator, tags.punctuation, tags.bracket], '#393a34', '#d4d4d4'],
  [[tags.propertyName, tags.regexp, tags.url, tags.link], '#147270', null],
  [[tags.className, tags.typeName, tags.standard(tags.variableName)], null, '#4ec9b0'],
  [[tags.tagName], '#00009f', '#4ec9b0'],
  [[tags.attributeName], '#006f98', '#9cdcfe'],
];

/**
 * Builds the token colours for one theme. Each row of the table becomes one rule or none, since
 * flatMap drops the empty arrays. Class names, for example, get no rule in the light theme and
 * #4ec9b0 in the dark one. Bold headings and slanted emphasis carry no colour, so they hold in
 * both themes.
 */
const highlightStyleFor = (dark: boolean) =>
  HighlightStyle.define([
    ...TOKEN_TAG_GROUPS.flatMap(([tag, onLight, onDark]) => {
      // A null here means that the row has no colour in this theme, so no rule is made and the
      // text keeps the colour inherited from the editor.
      const color = dark ? onDark : onLight;
      // Comments are slanted in the light theme only. Spreading the false that the condition
      // otherwise gives adds no property, so the other rules stay without a fontStyle.
      return color
        ? [{ tag, color, ...(!dark && tag.includes(tags.comment) && { fontStyle: 'italic' }) }]
        : [];
    }),
    { tag: [tags.heading, tags.strong], fontWeight: 'bold' },
    { tag: tags.emphasis, fontStyle: 'italic' },
  ]);

/**
 * Shared by the text fields and the buttons of the panels, so that both have one height in a row.
 * It is spread first there, and what follows it may override it. It sets no background, as the two
 * differ in that.
 */
const CONTROL = {
  height: '24px',
  margin: 0,
  padding: '0 var(--sp-2)',
  border: '1px solid var(--border)',
  borderRadius: 'var(--r-xs)',
  fontSize: 'inherit',
};

/**
 * Selectors and their styles, in which & is the editor's root element. Colours are custom
 * properties of the page, so one object serves both themes. The cm-brelo classes are those that
 * the code viewer puts on marked lines and their gutter. The selection is named by a longer
 * selector too, because the widget's base theme colours a focused selection with one that the
 * short selector would not outrank.
 */
const CHROME = {
  '&': {
    height: '100%',
    background: 'var(--canvas)',
    color: 'var(--tx1)',
    fontSize: 'var(--font-size-small)',
  },
  '&.cm-focused, .cm-content:focus-visible': { outline: 'none' },
  '.cm-scroller': {
    fontFamily: 'var(--font-mono)',
    fontVariantLigatures: 'none',
    lineHeight: 'var(--prose-lh)',
  },
  '.cm-scroller::-webkit-scrollbar-corner': { background: 'none' },
  '.cm-gutters': { border: 'none', background: 'var(--canvas)', color: 'var(--tx3)' },
  '.cm-lineNumbers .cm-gutterElement': { minWidth: '48px', padding: '0 var(--sp-2) 0 var(--sp-1)' },
  '.cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground': {
    background: 'rgb(var(--accent-rgb) / 25%)',
  },
  '.cm-brelo-target, .cm-brelo-target-gutter': { background: 'var(--accent-bg)' },
  '.cm-brelo-target-gutter': { boxShadow: 'inset 2px 0 0 var(--accent)', color: 'var(--accent-tx)' },
  '.cm-searchMatch': { background: 'var(--warn-bg)' },
  '.cm-searchMatch.cm-searchMatch-selected': { background: 'rgb(var(--warn-rgb) / 35%)' },
  '.cm-panels': {
    zIndex: 1,
    background: 'var(--panel)',
    color: 'var(--tx1)',
    fontSize: 'var(--font-size-xs)',
  },
  '.cm-panels.cm-panels-top, .cm-panels.cm-panels-bottom': { borderColor: 'var(--border-subtle)' },
  '.cm-panel.cm-search, .cm-dialog form': {
    display: 'flex',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: 'var(--sp-1)',
  },
  '.cm-panel.cm-search, .cm-dialog': { padding: 'var(--sp-2) var(--sp-8) var(--sp-2) var(--sp-3)' },
  '.cm-panel.cm-search label, .cm-dialog label': {
    display: 'flex',
    alignItems: 'center',
    gap: 'var(--sp-1)',
    margin: '0 var(--sp-1) 0 0',
    color: 'var(--tx3)',
    fontSize: 'inherit',
  },
  // It would select every match, and there is one selection only.
  '.cm-panel.cm-search [name=select]': { display: 'none' },
  '.cm-panel.cm-search [name=search]': { flex: '1 1 160px', minWidth: 0, maxWidth: '280px' },
  '.cm-panel.cm-search input[type=checkbox]': { margin: 0, accentColor: 'var(--accent)' },
  '.cm-panel.cm-search [name=close], .cm-dialog-close': {
    top: 'var(--sp-2)',
    right: 'var(--sp-1)',
    width: '24px',
    height: '24px',
    color: 'var(--tx3)',
    fontSize: 'var(--font-size-body)',
    textAlign: 'center',
  },
  '.cm-panels .cm-panel .cm-textfield': {
    ...CONTROL,
    outline: 'none',
    background: 'var(--canvas)',
    color: 'var(--tx1)',
  },
  '.cm-panels .cm-panel .cm-textfield:focus': { borderColor: 'var(--accent)' },
  '.cm-panels .cm-panel .cm-button': { ...CONTROL, background: 'none' },
  '.cm-panels .cm-panel .cm-button:hover': { background: 'var(--fill-hover)' },
};

/**
 * Chrome and token colours travel in one extension, so replacing it changes both at once. The dark
 * flag leaves CHROME as it is: it tells the widget which of its own light or dark base rules
 * apply.
 */
const explorerTheme = (dark: boolean): Extension => [
  EditorView.theme(CHROME, { dark }),
  syntaxHighlighting(highlightStyleFor(dark)),
];

/**
 * Made once, when the module loads, and shared by all editors. The code viewer picks one by the
 * resolved theme's name, so the keys must match those names. Making them on each switch would add
 * new style rules to the page every time.
 */
export const CODE_THEMES = { light: explorerTheme(false), dark: explorerTheme(true) };
