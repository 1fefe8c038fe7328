import type { BoxReply } from '../../../shared/box-calls.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { useRead } from '../../foundation/use-read.ts';
import { listOf, numOrNull, strOrNull } from '../../rules/values.ts';
import { reported, toast } from '../failure-notice.tsx';
import { Help, Intro, Line } from '../page-parts.tsx';

type TopologyPreview = BoxReply<'tmux:restore-preview'>;

function lastBackupText({ capturedAt, ops, skipped }: TopologyPreview): string | null {
  const when = new Date(capturedAt ?? Number.NaN);
  if (Number.isNaN(when.getTime())) return null;
  const windows = [...listOf(ops), ...listOf(skipped)];
  const projects = new Set(windows.map(window => window?.tmuxSession));
  return `Last backup ${when.toLocaleString()} · ${windows.length} windows across ${projects.size} projects`;
}

async function restoreTopology(): Promise<void> {
  const reply = await boxApi().tmuxRestoreTopology();
  if (!reply?.ok) throw new Error(reply?.error || 'unknown error');
  toast('restore', strOrNull(reply.message) ?? 'Windows restored.');
}

export function Backup() {
  const { data, error, reload } = useRead('restore-preview', () => boxApi().tmuxRestorePreview());
  const restore = useAction(null, async () => {
    await reported(restoreTopology(), 'err-restore', "Couldn't restore your windows.");
    await reload();
  });
  const preview = error ? null : data;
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
