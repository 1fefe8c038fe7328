/** The Claude CLI's login, which runs in a terminal on the box: its link out, the user's code in. */
import { letKeysGoOn } from '../../files/terminal/lost-keys.ts';
import { killPty, writeToPty } from '../../files/terminal/pty-queue.ts';
import { boxApi } from '../../foundation/api.ts';
import { CLAUDE_SIGN_IN_HOST } from '../../rules/hosts.ts';
import { quietly, type Step } from './flow.ts';
import { UNREACHABLE_TEXT } from './sign-in.ts';

export interface ClaudeLogin {
  sessionKey: string;
  cwd: string;
  /** Empty until the CLI has printed it. */
  url: string;
  inputError?: string;
}

export const BAD_CODE_TEXT = "That code didn't work (it may have expired). Start the sign-in again.";

const CLAUDE_URL_RE = new RegExp(
  String.raw`https://${CLAUDE_SIGN_IN_HOST.replaceAll('.', '\\.')}/cai/oauth/authorize\?[^\s\x07\x1b]+`,
);

/** Output comes in any pieces, so a link is `whole` only once something follows it. */
function findSignInLink(output: string): { url: string; whole: boolean } | null {
  const match = CLAUDE_URL_RE.exec(output);
  return (
    match && { url: match[0].replace(/[\]).,;]+$/, ''), whole: match.index + match[0].length < output.length }
  );
}

export const dropLogin = (sessionKey: string): void => void quietly(boxApi().claudeLoginCancel(sessionKey));

interface LoginListener {
  patch: (fields: Partial<ClaudeLogin>) => void;
  onFailedExit: () => void;
}

/** However the step ends, nothing of the login stays on the box. */
export function watchLogin(step: Step, sessionKey: string, { patch, onFailedExit }: LoginListener): void {
  let output: string | null = '';
  step.onEnd(
    boxApi().onPtyEvent(event => {
      if (event?.sessionKey !== sessionKey) return;
      if (event.kind === 'exit' && event.code !== 0) onFailedExit();
      if (event.kind !== 'data' || output === null) return;
      output += event.data ?? '';
      const link = findSignInLink(output);
      if (link) patch({ url: link.url, inputError: undefined });
      if (link?.whole) output = null;
    }),
  );
  step.onEnd(() => {
    dropLogin(sessionKey);
    killPty(sessionKey);
  });
}

/** True when the code has reached the terminal. */
export async function typeCode(
  sessionKey: string,
  typed: string,
  patch: LoginListener['patch'],
): Promise<boolean> {
  const code = typed.trim();
  if (!code) return false;
  // After a lost answer the terminal waits for an Enter of its user, and this is one.
  letKeysGoOn(sessionKey);
  const inputError = await writeToPty(sessionKey, `${code}\r`).then(
    () => undefined,
    () => UNREACHABLE_TEXT,
  );
  patch({ inputError });
  return !inputError;
}
