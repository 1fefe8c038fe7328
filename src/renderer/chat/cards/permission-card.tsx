/** The agent wants to do something that needs the user's leave. */
import { Check, Shield } from 'lucide-react';
import type { PermissionRequest } from '../../../shared/chat.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { OutputWell } from '../../foundation/kit/layout.tsx';
import { signsWrittenOut } from '../../rules/direction-signs.ts';
import { isNonEmptyText, listOf } from '../../rules/values.ts';
import { AskCardShell, EnterSign } from './ask-card-shell.tsx';
import styles from './permission-card.module.css';
import type { PermissionReply } from './replies.ts';

function permissionTitle({ permission }: PermissionRequest): string {
  switch (permission) {
    case 'bash':
      return 'Run a shell command?';
    case 'edit':
    case 'write':
      return 'Edit a file?';
    case 'external_directory':
      return 'Access a directory outside the workspace?';
    case 'webfetch':
    case 'web_fetch':
      return 'Fetch a web resource?';
    default:
      return 'Allow this action?';
  }
}

/** The file or the command that it is about, else whatever the engine names: an address, a path. */
function subjectOf({ metadata, patterns }: PermissionRequest): string | undefined {
  const named = listOf(patterns).filter(isNonEmptyText).join('\n');
  const subject = [metadata?.filepath, metadata?.command, named].find(isNonEmptyText);
  return subject && signsWrittenOut(subject);
}

const permissionDescription = (perm: PermissionRequest): string => subjectOf(perm) ?? perm.permission;

/**
 * A long command scrolls, so that the buttons below it stay in sight. In a low window they give way instead: whoever
 * reaches them has come past the command, and half a line shows that it goes on.
 */
const COMMAND_MAX_HEIGHT = 'max(4.5lh + 10px, 30vh - 170px)';

interface PermissionCardProps {
  perm: PermissionRequest;
  onReply: (reply: PermissionReply) => void;
}

export function PermissionCard({ perm, onReply }: PermissionCardProps) {
  const subject = subjectOf(perm);
  const always = signsWrittenOut(listOf(perm.always).join(', '));
  return (
    <AskCardShell
      badge={<Shield size={16} />}
      tone="warn"
      title={permissionTitle(perm)}
      subtitle={permissionDescription(perm)}
      oneLine
      body={
        subject && (
          <OutputWell variant="standalone" maxHeight={COMMAND_MAX_HEIGHT}>
            {subject}
          </OutputWell>
        )
      }
      actions={
        <>
          <Button tone="primary" onClick={() => onReply('once')}>
            <Check size={14} />
            Allow once
            <EnterSign />
          </Button>
          {always && (
            <Button
              tone="default"
              hook={styles.always}
              title={`Always allow ${always}`}
              onClick={() => onReply('always')}
            >
              <span>
                Always allow&nbsp;<span className={styles.patterns}>{always}</span>
              </span>
            </Button>
          )}
        </>
      }
      lastAction={
        <Button tone="danger" onClick={() => onReply('reject')}>
          Reject
        </Button>
      }
    />
  );
}
