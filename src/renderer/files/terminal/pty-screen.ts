/** The emulator's widget, joined to one pty on the box. The pty outlives it. */
import { FitAddon } from '@xterm/addon-fit';
import { SearchAddon } from '@xterm/addon-search';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { WebglAddon } from '@xterm/addon-webgl';
import { Terminal } from '@xterm/xterm';
import type { Stop } from '../../../shared/bridge.ts';
import type { PtyEvent } from '../../../shared/events.ts';
import { boxApi } from '../../foundation/api.ts';
import { getBreloPreload } from '../../foundation/bridge.ts';
import { copyText } from '../../foundation/kit/copy-button.tsx';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { IS_MAC, isDemoMode } from '../../foundation/platform.ts';
import { useStore } from '../../foundation/store/store.ts';
import { onLineBack } from '../../foundation/subscriptions.ts';
import { failureText, isUnanswered, refusalIn } from '../../rules/failures.ts';
import { textIn } from '../../rules/values.ts';
import { pastedKeys, terminalKeyAction } from './keys.ts';
import { LOOK } from './look.ts';
import { holdsKeysBack, letKeysGoOn } from './lost-keys.ts';
import { handleOsc52 } from './osc52.ts';
import { GAP, Output, STOP, toldOnce } from './output.ts';
import { pathLinks, relativePathLinks } from './path-links.ts';
import { PTY_PATIENCE_MS, type PtyRequest, redrawPty, resizePty, spawnPty, writeToPty } from './pty-queue.ts';
import { ToldAgain } from './told-again.ts';

const SCROLLBACK_LINES = 100_000;
/** A frame smaller than this is hidden or collapsed, and its size means nothing. */
const MIN_FRAME_PX = 50;
const CLIPBOARD_MS = 1000;
/** A joined pty tells its last output first. A full screen that is drawn ahead of that would stay when its program ends. */
const TELLING_MS = 300;
/** A program that is new has drawn something by then. */
const SILENT_MS = 2000;

/** The widget does one step for each, and the page stands still meanwhile. No program means so many. */
const MOST_REPEATS = 100_000;
const REPEATING = ['b', 'L', 'M', 'S', 'T', 'Z', 'I'];

const ENTER = '\r';
/** To its end, and back over all of it: the cursor may stand anywhere in the line. */
const CLEAR_LINE = '\x05\x15';
const STARTS_AGAIN = '\x1b[2m[Enter starts it again]\x1b[0m\r\n';
/** What a program may have left behind: the full screen, attributes, and its claim on the mouse. */
const PLAIN = '\x1b7\x1b[?1049l\x1b[!p\x1b[?1000;1002;1003l';
/** As a program does that goes on, and has drawn its screen anew. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: it is what is looked for.
const MOVES_UP = /\x1b\[[\d;]*[AFHdf]/;
/** So much is no prompt: it is all that the box remembers, and what came before that is lost. */
const MUCH_CHARS = 1000;
/** A log with a progress bar, and no program that has only drawn its screen anew. */
const MANY_SCREENS_CHARS = 50 * MUCH_CHARS;

export interface PtyStart extends Omit<PtyRequest, 'cols' | 'rows'> {
  /** Its program is part of a flow, which alone decides whether it is started again. */
  runsOnce?: boolean;
  /** It was opened before this page, so it may run already. */
  isOld?: boolean;
}

/**
 * "unsure" is a pty that may not run: it was never asked for, or the line has been down since. One that has "ended"
 * leaves its last words on the screen until the user wants the next.
 */
type Life = 'unsure' | 'asked' | 'runs' | 'ended';

const clipboardText = (): Promise<string> =>
  Promise.race([
    navigator.clipboard.readText().catch(() => ''),
    new Promise<string>(resolve => setTimeout(resolve, CLIPBOARD_MS, '')),
  ]);

const ignore = () => {};
const copy = (text: string) => void copyText(text).catch(ignore);

const openAddress = (_: MouseEvent, address: string) =>
  void getBreloPreload()
    ?.openExternal?.(address)
    .catch(error => console.warn('openExternal failed:', error));

/** Without one the browser imitates it, and the page waits longer for each frame than the widget's own renderer takes. */
function hasGpu(): boolean {
  const probe = document.createElement('canvas').getContext('webgl2');
  const info = probe?.getExtension('WEBGL_debug_renderer_info');
  const isImitated = info && /swiftshader|llvmpipe/i.test(probe?.getParameter(info.UNMASKED_RENDERER_WEBGL));
  probe?.getExtension('WEBGL_lose_context')?.loseContext();
  return Boolean(probe) && !isImitated;
}

export class PtyScreen {
  readonly search = new SearchAddon();
  private readonly fitter = new FitAddon();
  private readonly widget = new Terminal({
    ...LOOK,
    scrollback: SCROLLBACK_LINES,
    allowProposedApi: true,
    macOptionIsMeta: true,
    linkHandler: { activate: openAddress },
  });
  private readonly sizes = new ResizeObserver(() => {
    // The first size goes with the start.
    if (this.fit() && (this.hasPrinted || this.life === 'runs'))
      resizePty(this.pty.sessionKey, this.widget.cols, this.widget.rows);
  });
  private readonly output = new Output(
    (piece, drawn) => this.widget.write(piece, drawn),
    () => ({ cols: this.widget.cols, rows: SCROLLBACK_LINES }),
  );
  private readonly told: ToldAgain;
  private life: Life = 'unsure';
  private hasPrinted = false;
  private isSeen = false;
  private timesBack = 0;
  private stopListening: Stop | undefined;
  private readonly stopWatchingLine: Stop | undefined;
  private typed = Promise.resolve();
  private closed = false;

  constructor(
    private readonly frame: HTMLElement,
    private readonly pty: PtyStart,
    private readonly onFind: () => void,
  ) {
    this.told = new ToldAgain(
      (text, isStrange) => this.output.add(isStrange ? this.afterBreak(text) : text),
      pty.isOld,
    );
    const { widget } = this;
    widget.loadAddon(this.fitter);
    widget.loadAddon(this.search);
    // Ahead of the paths, so that an address wins over the path within it.
    widget.loadAddon(new WebLinksAddon(openAddress));
    widget.registerLinkProvider(pathLinks(widget));
    widget.registerLinkProvider(relativePathLinks(widget, pty.cwd));
    widget.loadAddon(new Unicode11Addon());
    widget.unicode.activeVersion = '11';
    widget.parser.registerOscHandler(52, data => handleOsc52(data, copy));
    widget.attachCustomKeyEventHandler(event => event.type !== 'keydown' || !this.takeKey(event));
    for (const final of REPEATING)
      widget.parser.registerCsiHandler({ final }, ([count]) => Number(count) > MOST_REPEATS);
    widget.onData(data => this.type(data));
    // The oldest mouse protocol. Beyond the 95th column its bytes are no text, and the line carries nothing else.
    widget.onBinary(data => /^[\0-\x7f]*$/.test(data) && this.type(data));
    widget.open(frame);
    if (!isDemoMode && hasGpu()) this.tryGpu();
    this.stopWatchingLine = onLineBack(boxApi(), () => this.comeBack());
    this.sizes.observe(frame);
  }

  focus(): void {
    this.widget.focus();
  }

  /** Its program has ended or never began, and Enter starts the next. */
  private get heedsEnter(): boolean {
    return this.life === 'ended' && !this.pty.runsOnce;
  }

  /** Whether the cursor is in the lower half. */
  writesBelow(): boolean {
    return this.widget.buffer.active.cursorY >= this.widget.rows / 2;
  }

  private focusSoon = (): number => requestAnimationFrame(() => takeFocus(this.widget.textarea ?? null));

  /** For when the terminal comes into sight. Its pty is looked for only where it may be gone. */
  activate(): Stop {
    this.isSeen = true;
    let frame = this.focusSoon();
    // A jump may lead to the session that shows already.
    const stopFollowing = useStore.subscribe(({ navSeq }, before) => {
      if (navSeq !== before.navSeq) frame = this.focusSoon();
    });
    if (this.life === 'unsure' || (this.life === 'ended' && !this.pty.runsOnce)) void this.start();
    return () => {
      this.isSeen = false;
      stopFollowing();
      cancelAnimationFrame(frame);
    };
  }

  endSearch(): void {
    this.search.clearDecorations();
    this.widget.clearSelection();
    this.focus();
  }

  close(): void {
    this.closed = true;
    this.told.end();
    this.sizes.disconnect();
    this.stopListening?.();
    this.stopWatchingLine?.();
    this.widget.dispose();
  }

  private tryGpu(): void {
    try {
      const gpu = new WebglAddon();
      // A page has 16 contexts. The terminal whose context is taken away would stay blank.
      gpu.onContextLoss(() => gpu.dispose());
      this.widget.loadAddon(gpu);
    } catch {
      // The widget's own renderer draws.
    }
  }

  private fit(): boolean {
    const hasRoom = this.frame.clientWidth >= MIN_FRAME_PX && this.frame.clientHeight >= MIN_FRAME_PX;
    if (hasRoom) this.fitter.fit();
    return hasRoom;
  }

  /** Always under the same key: a pty that runs is joined. */
  private async start(): Promise<void> {
    const { runsOnce, isOld, ...pty } = this.pty;
    const goesOn = this.hasPrinted && this.life !== 'ended';
    const isJoined = this.life !== 'ended' && (this.hasPrinted || isOld === true);
    this.life = 'asked';
    this.fit();
    const { cols, rows } = this.widget;
    const timesBack = this.timesBack;
    const overdue = setTimeout(() => {
      if (!this.closed) this.widget.write('\x1b[2m[no answer from your box yet]\x1b[0m\r\n');
    }, PTY_PATIENCE_MS);
    // The program may be quicker than the answer, and that may be lost.
    this.stopListening ??= boxApi().onPtyEvent(event => this.show(event));
    this.told.begin();
    const answer = spawnPty({ ...pty, cols, rows });
    try {
      const refusal = refusalIn(await answer);
      if (refusal) throw refusal;
      if (this.life === 'asked') this.life = 'runs';
      setTimeout(() => (isJoined ? this.redraw() : this.tellSize()), TELLING_MS);
    } catch (error) {
      if (this.closed) return;
      this.life = isUnanswered(error) ? 'unsure' : 'ended';
      // The line has dropped again. The program knows nothing of it, and is joined when the line is back.
      if (this.life === 'ended' || !goesOn)
        this.widget.write(`\r\n\x1b[31mFailed to start terminal: ${failureText(error)}\x1b[0m\r\n`);
      if (this.heedsEnter) this.widget.write(STARTS_AGAIN);
    } finally {
      clearTimeout(overdue);
      if (!this.closed) this.told.joined();
    }
    // The line has dropped meanwhile, and with it what the box told.
    if (!this.closed && timesBack !== this.timesBack) this.comeBack();
  }

  /** Makes a joined program draw its screen anew: for a moment it has another size. */
  private redraw(): void {
    if (!this.closed) redrawPty(this.pty.sessionKey, this.widget.cols, this.widget.rows);
  }

  /** A new program only hears its size: what it draws in another one may stay on the screen. */
  private tellSize(): void {
    if (this.closed) return;
    resizePty(this.pty.sessionKey, this.widget.cols, this.widget.rows);
    // One that says nothing may have been started long ago, by another window.
    setTimeout(() => this.hasPrinted || this.redraw(), SILENT_MS);
  }

  /**
   * Nobody has told what the program printed while the line was down, nor whether it has ended. That is asked at once,
   * out of sight too: what it prints from now on is drawn, and belongs behind.
   */
  private comeBack(): void {
    this.timesBack += 1;
    const ran = (this.life === 'runs' || (this.life === 'unsure' && this.hasPrinted)) && !this.pty.runsOnce;
    if (!ran && (this.life !== 'unsure' || !this.isSeen)) return;
    // Only a start that failed stands there.
    if (!this.hasPrinted) this.widget.reset();
    void this.start();
  }

  private show(event: PtyEvent): void {
    if (event?.sessionKey !== this.pty.sessionKey) return;
    this.hasPrinted = true;
    if (event.kind === 'data') this.told.add(textIn(event.data));
    if (event.kind !== 'exit') return;
    this.told.exited();
    this.output.add(`${PLAIN}\r\n\x1b[2m[shell exited: ${event.code ?? '?'}]\x1b[0m\r\n`);
    this.life = 'ended';
    if (this.heedsEnter) this.output.add(STARTS_AGAIN);
  }

  /** Between what stands here and the next something may be missing. */
  private afterBreak(next: string): string {
    const { type, cursorX } = this.widget.buffer.active;
    const isRedrawn = MOVES_UP.test(next);
    if (type === 'alternate')
      return isRedrawn ? next : `${PLAIN}\r\n\x1b[2m[the program has ended]\x1b[0m\r\n${next}`;
    if (next.length >= MANY_SCREENS_CHARS) return GAP + toldOnce(next);
    // A program may print the same line twice in this, as the edges of a table.
    if (next.length >= MUCH_CHARS && !isRedrawn) return GAP + next;
    // The next shell's prompt would draw itself over the last line.
    return cursorX > 0 && !isRedrawn ? `\r\n${next}` : next;
  }

  /** The clipboard takes a moment to answer, and the Enter behind a paste must not overtake it. */
  private type(input: string | Promise<string>): void {
    this.typed = this.typed.then(async () => this.send(await input));
  }

  private send(keys: string): void {
    const { sessionKey } = this.pty;
    this.told.typed();
    if (this.heedsEnter) {
      if (keys !== ENTER) return;
      letKeysGoOn(sessionKey);
      return void this.start();
    }
    this.output.heed(keys);
    const written = holdsKeysBack(sessionKey) ? this.goOn(keys) : keys;
    if (written) void writeToPty(sessionKey, written);
  }

  /** What is left of the command with the hole must neither run nor become the beginning of the next one. */
  private goOn(keys: string): string {
    if (keys !== ENTER && keys !== STOP) return '';
    letKeysGoOn(this.pty.sessionKey);
    if (keys === STOP) return STOP;
    // A program that fills the screen has no line to clear, and other uses for the key.
    return this.widget.buffer.active.type === 'normal' ? CLEAR_LINE : '';
  }

  /** True when the widget is to ignore the key. */
  private takeKey(press: KeyboardEvent): boolean {
    const action = terminalKeyAction(press, IS_MAC, {
      hasSelection: this.widget.hasSelection(),
      runsAgent: Boolean(this.pty.launcher),
    });
    if (!action) return false;
    if (action === 'leave-to-page') return true;
    // Or the browser would paste as well.
    press.preventDefault();
    switch (action) {
      case 'new-line':
        press.stopPropagation();
        this.type('\x1b\r');
        break;
      case 'caret':
        this.type('\x1e');
        break;
      case 'copy':
        copy(this.widget.getSelection());
        break;
      case 'paste':
        this.type(clipboardText().then(text => pastedKeys(text, this.widget.modes.bracketedPasteMode)));
        break;
      case 'find':
        this.onFind();
        break;
      case 'clear':
        this.widget.clear();
    }
    return true;
  }
}
