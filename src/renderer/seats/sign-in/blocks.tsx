/** What the sign-ins draw while they run. */
import { X } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { CopyButton } from '../../foundation/kit/copy-button.tsx';
import { DeviceCodeSteps, StepLabel, withoutScheme } from '../../foundation/kit/device-code-steps.tsx';
import { Callout } from '../../foundation/kit/notes.tsx';
import { late } from '../../foundation/late.tsx';
import { ExternalLink } from '../../foundation/markdown/external-link.tsx';
import looks from '../looks.module.css';
import { bringIntoView, Fold, useBorrowedFocus } from '../pieces.tsx';
import styles from './blocks.module.css';
import type { ClaudeLogin } from './claude-login.ts';
import { CodeInput } from './credential-input.tsx';
import { Wait } from './process-panel.tsx';
import { type RunningSignIn, SERVER_LOGIN_LIMIT_MS } from './seat-sign-in.ts';
import { deviceCodeFallback, parseDeviceCode } from './sign-in.ts';

/**
 * Imported on demand, so this module doesn't pull in the terminal's code statically.
 */
const Terminal = late(() => import('../../files/terminal/terminal.tsx').then(code => code.Terminal));

interface FlowFrameProps {
  title: string;
  note?: string;
  /** Names the phase that shows. */
  kind: string;
  /** It is a dialog's whole content, and needs no well. */
  inDialog?: boolean;
  closeLabel: string;
  onClose: () => void;
  children: ReactNode;
}

/** Takes the focus when it comes, and whenever a phase has gone with it: to its field, when it has one. */
export function FlowFrame({ title, note, kind, inDialog, closeLabel, onClose, children }: FlowFrameProps) {
  const frame = useBorrowedFocus<HTMLElement>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each phase.
  useEffect(() => {
    // `contains` is asked from the active element's side: it is true for the frame itself or for
    // something around it, such as the body, where the focus lands when its element is removed. A
    // focus elsewhere on the page, or on a control still inside the frame, is left alone. With no
    // frame the answer is false and nothing moves.
    if (!document.activeElement?.contains(frame.current)) return;
    // The first input wins. Otherwise the frame takes the focus itself, which its tabIndex of -1
    // allows to a script without making it a Tab stop.
    (frame.current?.querySelector('input') ?? frame.current)?.focus();
    bringIntoView(frame.current);
  }, [kind]);
  // The span for the note is drawn even when there is none: a live region should already be on the
  // page for a later change in it to be read out.
  return (
    <section
      ref={frame}
      tabIndex={-1}
      aria-label={inDialog ? undefined : title}
      className={classes(looks.pile, styles.flow, looks.holder, inDialog ? styles.dialog : looks.nest)}
    >
      <div className={styles.head}>
        <div className={styles.words}>
          <h3 className={styles.title}>{title}</h3>
          <span className={looks.faint} aria-live="polite">
            {note}
          </span>
        </div>
        <IconButton label={closeLabel} icon={<X size={14} />} onClick={onClose} />
      </div>
      {children}
    </section>
  );
}

export const Preparing = () => <p className={looks.faint}>Preparing sign-in…</p>;

export const Succeeded = ({ message }: { message: string }) => (
  <p role="status" className={looks.ok}>
    {message}
  </p>
);

/**
 * Only the message sits inside the element with the alert role. The children come after it, so the
 * buttons' labels are no part of what is announced.
 */
interface HaltProps {
  tone: 'warn' | 'danger';
  message: string;
  /** The ways on. */
  children: ReactNode;
}

/** The flow stands until the user says how it goes on. */
export const Halt = ({ tone, message, children }: HaltProps) => (
  <>
    <div role="alert" className={styles.halt}>
      <Callout tone={tone}>{message}</Callout>
    </div>
    <div className={classes(looks.line, looks.wraps)}>{children}</div>
  </>
);

/**
 * Only the visible text goes without its scheme; the link, the title and the copy button keep the
 * full URL.
 */
export const SignInLink = ({ url }: { url: string }) => (
  <div className={classes(looks.line, styles.link)}>
    <ExternalLink href={url} title={url} className={looks.cut}>
      {withoutScheme(url)}
    </ExternalLink>
    <CopyButton text={url} />
  </div>
);

/** Folded away it is still there, at its full size: it is the terminal that starts the program. */
export function ServerTerminal({
  sessionKey,
  cwd,
  launcherId,
}: {
  sessionKey: string;
  cwd: string;
  launcherId: string;
}) {
  // Governs only how the terminal looks and whether it can be reached: it is mounted from the
  // first render, open or not.
  const [open, setOpen] = useState(false);
  // `inert` keeps focus and clicks out of the folded terminal; without it the Tab key could lead
  // into something the user can't see. Taking the terminal out of the tree instead would leave
  // nothing to start the login.
  return (
    <div>
      <Fold faint open={open} onToggle={setOpen}>
        Show what's happening on the server
      </Fold>
      <div className={classes(!open && styles.foldedAway)} inert={!open}>
        <div className={styles.terminal} data-esc-owned>
          <Terminal
            sessionKey={sessionKey}
            cwd={cwd}
            launcher={{ id: launcherId, flags: {} }}
            runsOnce
            active
          />
        </div>
      </div>
    </div>
  );
}

interface ClaudeLoginBlockProps {
  login: ClaudeLogin;
  onSubmitCode: (code: string) => Promise<void>;
}

/**
 * The field and the terminal are there from the start, the link only once `url` is no longer
 * empty. The order matters, because the link is printed by the program that this terminal starts:
 * holding the terminal back until there is a link would mean waiting for ever.
 */
export function ClaudeLoginBlock({
  login: { sessionKey, cwd, url, inputError },
  onSubmitCode,
}: ClaudeLoginBlockProps) {
  const block = useRef<HTMLDivElement>(null);
  // The link comes after the field has the focus, and would push it out of sight.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once when it comes.
  useEffect(() => {
    // Scrolls only for a user whose focus is in this block; one who is busy elsewhere on the page
    // isn't pulled back.
    if (block.current?.contains(document.activeElement)) bringIntoView(block.current);
  }, [url]);
  return (
    <div ref={block} className={looks.pile}>
      <p className={looks.muted}>
        Open the link below in your browser, then paste the code Claude shows you here.
      </p>
      {url && <SignInLink url={url} />}
      <CodeInput error={inputError} onSubmit={onSubmitCode} />
      <ServerTerminal sessionKey={sessionKey} cwd={cwd} launcherId="claude-auth-login" />
    </div>
  );
}

/**
 * The numbered steps need both a URL and a code read from the instructions. If either is missing,
 * prose takes over: the link when there is one, or else a request to open the sign-in page,
 * followed by the fallback text for the code. The provider's own message stays available below in
 * both cases, unless it is empty.
 */
export function WaitingBlockBody({ url, instructions }: { url: string; instructions: string }) {
  // Unlike the terminal's fold, this one draws its text only while it is open, since nothing in it
  // has to keep running.
  const [open, setOpen] = useState(false);
  const code = parseDeviceCode(instructions);
  return (
    <>
      {code && url ? (
        <DeviceCodeSteps url={url} displayUrl={withoutScheme(url)} code={code} />
      ) : (
        <div className={classes(looks.pile, looks.tight, looks.muted)}>
          {url && <StepLabel n={1}>open this link</StepLabel>}
          {url ? <SignInLink url={url} /> : <p>Open the sign-in page on any device.</p>}
          <p>{deviceCodeFallback(instructions) ?? 'The code will appear on the page above.'}</p>
        </div>
      )}
      {instructions && (
        <div className={classes(looks.pile, looks.tight)}>
          <Fold faint open={open} onToggle={setOpen}>
            Message from ChatGPT
          </Fold>
          {open && <p className={classes(looks.help, styles.message)}>{instructions}</p>}
        </div>
      )}
    </>
  );
}

interface SeatSignInBlockProps {
  phase: RunningSignIn;
  /**
   * Handed to Wait together with the limit; the Claude branch makes no use of it.
   */
  since: number;
  onSubmitCode: (code: string) => Promise<void>;
  onCancel: () => void;
}

/**
 * The check of `kind` also narrows the type: a phase that isn't 'claude' has its URL and
 * instructions. Only Wait is given `onCancel`; in AddSeatFlow the way out of a Claude login is the
 * close button of the frame around it.
 */
export const SeatSignInBlock = ({ phase, since, onSubmitCode, onCancel }: SeatSignInBlockProps) =>
  phase.kind === 'claude' ? (
    <ClaudeLoginBlock login={phase} onSubmitCode={onSubmitCode} />
  ) : (
    <Wait stage="Waiting for sign-in" since={since} limitMs={SERVER_LOGIN_LIMIT_MS} onCancel={onCancel}>
      <WaitingBlockBody url={phase.url} instructions={phase.instructions} />
    </Wait>
  );
