/*
 * Tells when the window layout was last saved and lets the user rebuild it on the box. A preview
 * read from the box decides what is shown: no backup, nothing to restore, or a number of windows
 * that can come back. Restoring goes through useAction, which is given the preview's reload and a
 * test for when the work is done.
 */
import type { BoxReply } from '../../../shared/box-calls.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { useRead } from '../../foundation/use-read.ts';
import { countOf, formatMoment } from '../../rules/format.ts';
import { listOf, numOrNull, strOrNull } from '../../rules/values.ts';
import { toast } from '../failure-notice.tsx';
import { Help, Intro, Line } from '../page-parts.tsx';

type TopologyPreview = BoxReply<'tmux:restore-preview'>;

function lastBackupText({ capturedAt, ops, skipped }: TopologyPreview): string | null {
  const when = formatMoment(capturedAt);
  // Without a moment that can be shown there is no line at all, rather than one with a gap.
  if (!when) return null;
  const windows = [...listOf(ops), ...listOf(skipped)];
  // A set counts each session once. Two windows of session 'a' in ops and one of 'b' in skipped
  // make 3 windows across 2 projects.
  const projects = new Set(windows.map(window => window?.tmuxSession));
  return `Last backup ${when} · ${countOf(windows.length, 'window')} across ${countOf(projects.size, 'project')}`;
}

async function restoreTopology() {
  const reply = await boxApi().tmuxRestoreTopology();
  // Only a reply that says ok is announced. The reply is returned in either case, so the caller
  // can still see a refusal.
  if (reply?.ok) toast('restore', strOrNull(reply.message) ?? 'Windows restored.');
  return reply;
}

export function Backup() {
  const { data, error, reload } = useRead('restore-preview', () => boxApi().tmuxRestorePreview());
  const restore = useAction("Couldn't restore your windows", restoreTopology, {
    reload,
    // Judges by the box's state and not by the reply: once no window is left to restore, the
    // restore counts as done.
    isDone: (preview: TopologyPreview) => preview.restorable === 0,
  });
  // After a failed read, data from an earlier one is put aside, so neither the missing backup nor
  // the restore button is shown on old knowledge.
  const preview = error ? null : data;
  // A count that is missing or not a number becomes 0, which disables the button.
  const restorable = numOrNull(preview?.restorable) ?? 0;

  return (
    <>
      <Intro>
        Brelo saves your chat window layout — names, order and grouping — so it can be rebuilt if the box's
        terminal server restarts. Your conversations are stored separately and are never affected.
      </Intro>
      {preview?.available === false && (
        <Help>No backup yet. Brelo saves your window layout automatically as you work.</Help>
      )}
      {preview?.available === true && (
        <>
          <Line>
            <Button
              tone="default"
              ariaDisabled={restore.busy || restorable === 0}
              title={
                restorable === 0 ? 'Nothing to restore — every saved window is already open.' : undefined
              }
              onClick={() => restore.run()}
            >
              Restore windows
            </Button>
            <Help>{lastBackupText(preview)}</Help>
          </Line>
          {restore.error && <ErrorLine message={restore.error} />}
          <Help>
            {restorable > 0
              ? `${restorable} window(s) can be restored.`
              : 'Every saved window is already open.'}
          </Help>
        </>
      )}
    </>
  );
}
