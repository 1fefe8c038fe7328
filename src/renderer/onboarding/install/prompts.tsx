/** The questions that an install stops for. They only draw, and report the answer. */
import { useEffect, useRef, useState } from 'react';
import type { Fingerprint, SecretKind } from '../../../shared/installer.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { TAILSCALE_INSTALL_URL } from '../../rules/hosts.ts';
import styles from './install.module.css';

/**
 * InstallFlow clears its prompt before it passes the answer on, so this component is gone after
 * the first one.
 */
interface TrustPromptProps {
  fingerprint: Fingerprint;
  onAnswer: (trust: boolean) => void;
}

/**
 * Shows the key's fingerprint and asks for a yes or no. When `jumpHost` is set, the text names
 * that host, since the key is then the one of a machine on the way and not of the server itself.
 */
export function TrustPrompt({ fingerprint, onAnswer }: TrustPromptProps) {
  // The question takes the focus and not its button: a second Enter must not trust a key.
  const heading = useRef<HTMLHeadingElement>(null);
  // Runs on mount only. Log lines keep rendering the page while the question stands, and each
  // would otherwise pull the focus back from the buttons. The scroll call is optional because a
  // DOM without layout, such as jsdom, lacks it.
  useEffect(() => {
    // A heading can take focus from a script only because of its `tabIndex` of -1, which also
    // keeps it out of the Tab order.
    takeFocus(heading.current);
    // In a low window the fingerprint and the answers lie below the heading.
    heading.current?.parentElement?.scrollIntoView?.({ block: 'nearest' });
  }, []);
  return (
    <div className={styles.prompt}>
      <h3 ref={heading} tabIndex={-1}>
        Trust this host?
      </h3>
      <p>
        {fingerprint.jumpHost
          ? `The way to your server leads through ${fingerprint.jumpHost}, whose identity can't be verified yet.`
          : "The host's identity can't be verified yet."}{' '}
        Its {fingerprint.algo} key fingerprint is:
      </p>
      <code className={styles.fingerprint}>{fingerprint.sha256}</code>
      <p className={styles.note}>
        Only trust this if you recognize the fingerprint (for example, from your VPS console). The key is
        saved to ~/.ssh/known_hosts so future connections skip this prompt.
      </p>
      <div className={styles.buttons}>
        <Button tone="primary" onClick={() => onAnswer(true)}>
          Trust &amp; continue
        </Button>
        <Button tone="danger" onClick={() => onAnswer(false)}>
          Don't trust
        </Button>
      </div>
    </div>
  );
}

/**
 * `host` is an empty string for an install that was begun before the step showed, and the texts
 * then say "this server".
 */
interface SecretPromptProps {
  host: string;
  kind: SecretKind;
  /** Null declines. */
  onAnswer: (secret: string | null) => void;
}

/** The secret is held nowhere else in the page, and goes with the prompt. */
export function SecretPrompt({ host, kind, onAnswer }: SecretPromptProps) {
  const [secret, setSecret] = useState('');
  const field = useRef<HTMLInputElement>(null);
  // On mount only, so that typing, which renders at each key, doesn't move the focus or the scroll
  // position again.
  useEffect(() => {
    takeFocus(field.current);
    // In a low window the answers lie below the field.
    field.current?.form?.querySelector('[type="submit"]')?.scrollIntoView?.({ block: 'nearest' });
  }, []);
  // Two wordings share this form: the sudo password, with its reasons and alternatives, and for
  // any other kind the passphrase of the SSH key.
  const isSudo = kind === 'sudo-password';
  // `||` and not `??`, since the missing name is an empty string and not null.
  const server = host || 'this server';
  // Serves as both the accessible label and the placeholder, as the field has no visible label of
  // its own.
  const name = isSudo ? `Password for ${server}` : 'Passphrase';
  return (
    <form
      className={styles.prompt}
      onSubmit={event => {
        // Without this the browser would submit the form itself and load the page anew, which ends
        // the renderer's view of the install.
        event.preventDefault();
        // Enter and the button both come through here. An empty secret doesn't, because a disabled
        // submit button also stops Enter from submitting. Declining goes by the other button, with
        // null.
        onAnswer(secret);
      }}
    >
      <h3>{isSudo ? `Administrator password needed on ${server}` : 'Unlock your SSH key'}</h3>
      {isSudo ? (
        <>
          <p>
            The desktop app needs to run three commands as root to give this server a public HTTPS address:
            install Caddy from the official Debian/Ubuntu package repository, write the Caddy site config for
            your server's hostname, and reload the Caddy service. Nothing else on this install needs root.
          </p>
          <p>
            Your password is sent to the server over the SSH connection you are already using, stored in a
            file only your user can read, used for this install only, and deleted when it finishes. It never
            saves it.
          </p>
        </>
      ) : (
        <p>
          Your SSH key is passphrase-protected and not loaded in ssh-agent. Enter the passphrase to decrypt it
          for this install — it is used only in-memory and never stored.
        </p>
      )}
      <Field
        mono={false}
        type="password"
        autoComplete="off"
        ariaLabel={name}
        placeholder={name}
        value={secret}
        inputRef={field}
        onChange={event => setSecret(event.target.value)}
      />
      <div className={styles.buttons}>
        <Button tone="primary" type="submit" disabled={secret === ''}>
          {isSudo ? 'Continue' : 'Unlock & continue'}
        </Button>
        <Button tone="danger" onClick={() => onAnswer(null)}>
          {isSudo ? 'Cancel install' : 'Cancel'}
        </Button>
      </div>
      {isSudo && <Alternatives server={server} />}
    </form>
  );
}

const Alternatives = ({ server }: { server: string }) => (
  <div className={styles.alternatives}>
    <p>Prefer not to enter it? Cancel and use one of these instead:</p>
    <ul>
      <li>
        <b>Install as root</b> — connect as <code>root@{server.replace(/^.*@/, '')}</code> and run the
        installer again. No password needed.
      </li>
      <li>
        <b>Use Tailscale</b> — the desktop app then needs no root at all. On the server, run:{' '}
        <code>curl -fsSL {TAILSCALE_INSTALL_URL} | sh</code> then <code>sudo tailscale up</code>, then run the
        installer again.
      </li>
      <li>
        <b>Grant this user sudo access</b> on the server, then run the installer again.
      </li>
    </ul>
  </div>
);
