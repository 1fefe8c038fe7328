/** The terminal's type and colours. It is dark in both of the page's themes. */
import type { ITerminalOptions, ITheme } from '@xterm/xterm';

const THEME: ITheme = {
  background: '#0B1020',
  foreground: '#F8FAFC',
  cursor: '#F8FAFC',
  cursorAccent: '#0B1020',
  selectionBackground: '#1740AE',
  black: '#12182F',
  red: '#ff6b6b',
  green: '#7bd88f',
  yellow: '#ffd866',
  blue: '#5A88FF',
  magenta: '#ff7eb6',
  cyan: '#76e3ea',
  white: '#F8FAFC',
  brightBlack: '#33406B',
  brightRed: '#ff8585',
  brightGreen: '#9ee9aa',
  brightYellow: '#ffe28a',
  brightBlue: '#9bb4ff',
  brightMagenta: '#ff9ec9',
  brightCyan: '#9aedf2',
  brightWhite: '#ffffff',
};

export const LOOK = {
  fontFamily: "'JetBrains Mono Variable', 'JetBrains Mono', 'SF Mono', Menlo, Consolas, monospace",
  fontSize: 13,
  lineHeight: 1.2,
  cursorBlink: true,
  minimumContrastRatio: 4.5,
  theme: THEME,
} satisfies ITerminalOptions;

/** The widget measures its cells once, in whatever font is there at that moment. Never fails. */
export const loadFont = async (): Promise<unknown> =>
  document.fonts?.load(`${LOOK.fontSize}px ${LOOK.fontFamily}`).catch(() => {});
