/** A sign-in by device code: the page to open, and the code to enter there. */
import { type ReactNode, useState } from 'react';
import { ExternalLink } from '../markdown/external-link.tsx';
import { Button } from './buttons.tsx';
import { copyText } from './copy-button.tsx';
import styles from './device-code-steps.module.css';

/**
 * Only a leading http or https goes, in upper or lower case; a text with another scheme or none
 * comes back unchanged.
 */
export const withoutScheme = (url: string): string => url.replace(/^https?:\/\//i, '');

export const StepLabel = ({ n, children }: { n: number; children: ReactNode }) => (
  <p className={styles.step}>
    Step {n} — {children}
  </p>
);

interface DeviceCodeStepsProps {
  url: string;
  displayUrl: string;
  code: string;
  /** The code is on the clipboard already. */
  autoCopied?: boolean;
}

export function DeviceCodeSteps({ url, displayUrl, code, autoCopied }: DeviceCodeStepsProps) {
  // Holds the copied texts themselves, not a flag for each button, so a new code shows 'copy'
  // again while the link stays 'copied'. Copying twice adds a duplicate, which does no harm to
  // includes().
  const [copied, setCopied] = useState<string[]>([]);
  const copyButton = (text: string, title: string) => {
    const copy = async () => {
      // A refused clipboard rejects here, so the label stays at 'copy'; the button's handler
      // swallows the rejection.
      await copyText(text);
      // Built from the latest list, so that two copies finishing close together both count.
      setCopied(before => [...before, text]);
    };
    return (
      <Button tone="default" size="sm" title={title} onClick={() => copy().catch(() => {})}>
        {copied.includes(text) ? 'copied' : 'copy'}
      </Button>
    );
  };
  return (
    <div className={styles.steps}>
      <StepLabel n={1}>open this link</StepLabel>
      <div className={styles.link}>
        <ExternalLink href={url} title={url}>
          {displayUrl}
        </ExternalLink>
        {copyButton(url, 'Copy the link')}
      </div>
      <StepLabel n={2}>enter the code</StepLabel>
      <div className={styles.code}>
        <code>{code}</code>
        {copyButton(code, 'Copy the code')}
        <span role="status">{(autoCopied || copied.includes(code)) && 'copied to clipboard'}</span>
      </div>
    </div>
  );
}
