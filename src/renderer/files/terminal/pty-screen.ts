/** The emulator's widget, joined to one pty on the box. The pty outlives it. */
import { FitAddon } from '@xterm/addon-fit';
import { SearchAddon } from '@xterm/addon-search';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { WebglAddon } from '@xterm/addon-webgl';
import { Terminal } from '@xterm/xterm';
import type { PtySpawn } from '../../../shared/box-calls.ts';
import type { Stop } from '../../../shared/bridge.ts';
import type { PtyEvent } from '../../../shared/events.ts';
import { boxApi } from '../../foundation/api.ts';
import { getBreloPreload } from '../../foundation/bridge.ts';
import { copyText } from '../../foundation/kit/copy-button.tsx';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { IS_MAC, isDemoMode } from '../../foundation/platform.ts';
import { onLineBack } from '../../foundation/subscriptions.ts';
import { failureText, isUnanswered, refusalIn } from '../../rules/failures.ts';
import { textIn } from '../../rules/values.ts';
import { terminalKeyAction } from './keys.ts';
import { LOOK } from './look.ts';
import { handleOsc52 } from './osc52.ts';
import { pathLinks } from './path-links.ts';
import { PTY_PATIENCE_MS, redrawPty, resizePty, spawnPty, writeToPty } from './pty-queue.ts';

const SCROLLBACK_LINES = 100_000;
/** A frame smaller than this is hidden or collapsed, and its size means nothing. */
const MIN_FRAME_PX = 50;
const REDRAW_AFTER_MS = 50;
/** The widget lets the page breathe between writes, never within one. */
const WRITE_SLICE = 32_768;

export type PtyStart = Omit<PtySpawn, 'cols' | 'rows'>;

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
    if (this.fit()) resizePty(this.pty.sessionKey, this.widget.cols, this.widget.rows);
  });
  private stopListening: Stop | undefined;
  private stopWaiting: Stop | undefined;
  private typed = Promise.resolve();
  private closed = false;

  constructor(
    private readonly frame: HTMLElement,
    private readonly pty: PtyStart,
    private readonly onFind: () => void,
  ) {
    const { widget } = this;
    widget.loadAddon(this.fitter);
    widget.loadAddon(this.search);
    // Ahead of the paths, so that an address wins over the path within it.
    widget.loadAddon(new WebLinksAddon(openAddress));
    widget.registerLinkProvider(pathLinks(widget));
    widget.loadAddon(new Unicode11Addon());
    widget.unicode.activeVersion = '11';
    widget.parser.registerOscHandler(52, data => handleOsc52(data, copy));
    widget.attachCustomKeyEventHandler(event => event.type !== 'keydown' || !this.takeKey(event));
    widget.onData(data => this.type(data));
    widget.open(frame);
    if (!isDemoMode && hasGpu()) this.tryGpu();
    void this.spawn();
    this.sizes.observe(frame);
  }

  focus(): void {
    this.widget.focus();
  }

  /** For when the terminal comes into sight. Only the box takes the detour: rewrapping a full scrollback takes seconds. */
  activate(): Stop {
    const frame = requestAnimationFrame(() => takeFocus(this.widget.textarea ?? null));
    const timer = setTimeout(() => {
      this.fit();
      redrawPty(this.pty.sessionKey, this.widget.cols, this.widget.rows);
    }, REDRAW_AFTER_MS);
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
    };
  }

  endSearch(): void {
    this.search.clearDecorations();
    this.widget.clearSelection();
    this.focus();
  }

  close(): void {
    this.closed = true;
    this.sizes.disconnect();
    this.stopListening?.();
    this.stopWaiting?.();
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

  private async spawn(): Promise<void> {
    this.fit();
    // Listens from now on, because the line may be back before the call is known to have failed.
    const lineBack = new Promise<void>(resolve => {
      this.stopWaiting?.();
      this.stopWaiting = onLineBack(boxApi(), resolve);
    });
    // Only the answer may be lost. The keys go out from then on, so their echo has to show.
    const overdue = setTimeout(() => {
      if (!this.closed) this.widget.write('\x1b[2m[no answer from your box yet]\x1b[0m\r\n');
      this.listen();
    }, PTY_PATIENCE_MS);
    try {
      const refusal = refusalIn(
        await spawnPty({ ...this.pty, cols: this.widget.cols, rows: this.widget.rows }),
      );
      if (refusal) throw refusal;
      this.listen();
    } catch (error) {
      if (this.closed) return;
      this.widget.write(`\r\n\x1b[31mFailed to start terminal: ${failureText(error)}\x1b[0m\r\n`);
      if (isUnanswered(error)) void lineBack.then(() => this.spawnAgain());
    } finally {
      clearTimeout(overdue);
    }
  }

  /** Under the same key, as for a terminal that is opened again: the first call may have arrived. */
  private spawnAgain(): void {
    if (this.closed) return;
    if (!this.stopListening) this.widget.reset();
    void this.spawn();
    redrawPty(this.pty.sessionKey, this.widget.cols, this.widget.rows);
  }

  private listen(): void {
    if (!this.closed) this.stopListening ??= boxApi().onPtyEvent(event => this.show(event));
  }

  private show(event: PtyEvent): void {
    if (event?.sessionKey !== this.pty.sessionKey) return;
    if (event.kind === 'exit')
      this.widget.write(`\r\n\x1b[2m[shell exited: ${event.code ?? '?'}]\x1b[0m\r\n`);
    if (event.kind !== 'data') return;
    const data = textIn(event.data);
    for (let at = 0; at < data.length; at += WRITE_SLICE) this.widget.write(data.slice(at, at + WRITE_SLICE));
  }

  /** The clipboard takes a moment to answer, and the Enter behind a paste must not overtake it. */
  private type(input: string | Promise<string>): void {
    this.typed = this.typed.then(async () => {
      const data = await input;
      if (data) void writeToPty(this.pty.sessionKey, data);
    });
  }

  /** True when the widget is to ignore the key. */
  private takeKey(press: KeyboardEvent): boolean {
    const action = terminalKeyAction(press, IS_MAC, this.widget.hasSelection());
    if (!action) return false;
    if (action === 'leave-to-page') return true;
    // Or the browser would paste as well.
    press.preventDefault();
    switch (action) {
      case 'new-line':
        press.stopPropagation();
        this.type('\x1b\r');
        break;
      case 'copy':
        copy(this.widget.getSelection());
        break;
      case 'paste':
        this.type(navigator.clipboard.readText().catch(() => ''));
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
