/** One pty of the box. It fills its parent, which has to have a height. Reach it through `late`. */
import '@xterm/xterm/css/xterm.css';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useStore as useStoreOf } from 'zustand';
import { classes } from '../../foundation/kit/classes.ts';
import { LEFT_BY_CLICK } from '../../foundation/kit/keys-after-click.ts';
import { PANE } from '../../foundation/kit/panes.ts';
import { PRESSES_REPEAT } from '../../foundation/kit/stray-presses.ts';
import { useFileDrop } from '../../foundation/kit/use-file-drop.ts';
import { useStore } from '../../foundation/store/store.ts';
import { failureText } from '../../rules/failures.ts';
import { typeDroppedFiles } from './dropped-files.ts';
import { FindBar } from './find-bar.tsx';
import { loadFont } from './look.ts';
import { losses } from './lost-keys.ts';
import { PtyScreen, type PtyStart } from './pty-screen.ts';
import styles from './terminal.module.css';

/**
 * All but `active` goes to `PtyScreen` when it is opened. It keeps that object, so a later change
 * to, say, `cwd` doesn't reach a screen that is open.
 */
export interface TerminalProps extends PtyStart {
  /** A terminal that isn't is hidden, and keeps its screen. */
  active: boolean;
}

/** Starts anew for another `sessionKey`, and for nothing else. */
export const Terminal = (props: TerminalProps) => <OneTerminal key={props.sessionKey} {...props} />;

function OneTerminal({ active, ...pty }: TerminalProps) {
  const cells = useRef<HTMLDivElement>(null);
  const query = useRef<HTMLInputElement>(null);
  // State and not a ref: the screen comes only after the font, and setting it has to run the
  // effect that activates it.
  const [screen, setScreen] = useState<PtyScreen>();
  const [finding, setFinding] = useState(false);
  // A count, because drops may overlap: with two under way it goes 1, 2, 1, 0, and the notice
  // stays until the last is done.
  const [uploads, setUploads] = useState(0);

  // Reads the props as they are when the font has loaded, without making the effect below depend
  // on them. Otherwise each render would close the screen and open another.
  const openScreen = useEffectEvent(
    () =>
      new PtyScreen(cells.current!, pty, () => {
        // Rendered at once, so that the input is there for `select` on the next line. With a
        // normal update the ref would still be empty when the bar first opens.
        flushSync(() => setFinding(true));
        query.current?.select();
      }),
  );
  useEffect(() => {
    let opened: PtyScreen | undefined;
    // The terminal may be gone before the font is loaded. A screen opened after that would have
    // nobody to close it.
    let wanted = true;
    void loadFont().then(() => {
      if (!wanted) return;
      opened = openScreen();
      setScreen(opened);
    });
    return () => {
      wanted = false;
      opened?.close();
    };
  }, []);
  // What `activate` returns is the cleanup, so hiding the terminal also ends its pending focus and
  // its store subscription.
  useEffect(() => (active ? screen?.activate() : undefined), [screen, active]);

  const loss = useStoreOf(losses, lost => lost.get(pty.sessionKey));

  const { isOver, dropProps } = useFileDrop(async files => {
    setUploads(count => count + 1);
    // Not when they have arrived: by then somebody may write elsewhere.
    screen?.focus();
    try {
      // The session key is taken from the props of the drop, and a failure becomes a toast, so
      // nothing is thrown to the drop handler.
      await typeDroppedFiles(pty.sessionKey, files);
    } catch (error) {
      useStore.getState().pushAppToast({ tone: 'error', message: failureText(error) });
    } finally {
      setUploads(count => count - 1);
    }
  });

  return (
    <div className={styles.terminal} hidden={!active} {...PANE} {...PRESSES_REPEAT} {...dropProps}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the margin around the widget, which takes the keys. */}
      <div
        className={styles.margin}
        onMouseDown={event => {
          // The browser moves the focus after this handler has run, which would undo the `focus`
          // below.
          event.preventDefault();
          screen?.focus();
        }}
      >
        <div ref={cells} className={styles.cells} {...LEFT_BY_CLICK} />
      </div>
      {finding && screen && (
        <FindBar
          search={screen.search}
          inputRef={query}
          onClose={() => {
            // The input disappears with the bar, so `endSearch` has to give the keys back to the
            // widget. It also removes the marks and the selection.
            setFinding(false);
            screen.endSearch();
          }}
        />
      )}
      {loss && (
        <p role="alert" className={classes(styles.loss, screen?.writesBelow() ? styles.above : styles.below)}>
          {loss === 'holds-back'
            ? 'The line dropped and keys were lost. Typing goes on after Enter.'
            : 'Keys were lost: type the command again'}
        </p>
      )}
      {(isOver || uploads > 0) && (
        <div className={styles.drop} role="status">
          {uploads > 0 ? 'Uploading…' : 'Drop to share with Claude'}
        </div>
      )}
    </div>
  );
}
