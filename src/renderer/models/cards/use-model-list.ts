import { carryOut } from '../../foundation/carry-out.ts';
import { UPDATE_BOX_NOTE_TEXT } from '../../foundation/kit/notes.tsx';
import { useRowTurns } from '../../foundation/row-turns.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useIsShown } from '../../foundation/use-is-shown.ts';
import { type Read, useRead } from '../../foundation/use-read.ts';
import { isUnknownChannelError } from '../../rules/failures.ts';
import { textIn } from '../../rules/values.ts';

interface Reply {
  ok: boolean;
  message: string;
  field?: string;
  outcome?: string;
  retry?: boolean;
}

export interface ModelList<List> extends Read<List> {
  /** The rows that are being written. */
  busy: ReadonlySet<string>;
  /**
   * Ends when the list shows what the box holds. `isDone` finds the change in it, for when the box's reply was lost.
   * Nothing comes back when the row is being written already.
   */
  write: (
    row: string,
    call: () => Promise<Reply>,
    isDone: (list: List) => boolean,
  ) => Promise<Reply | undefined>;
}

/** A list that follows the box's models. Each row waits for itself: a write without an answer holds up no other. */
export function useModelList<List>(key: string, read: () => Promise<List>): ModelList<List> {
  const list = useRead(key, read, {
    remember: true,
    changes: (api, changed) => [api.onModelsUpdated?.(changed)],
  });
  const { busy, run } = useRowTurns(key);
  const isShown = useIsShown();

  const write: ModelList<List>['write'] = async (row, call, isDone) => {
    let reply: Reply | undefined;
    await run(row, async () => {
      reply = await replyOf(call, list.reload, isDone);
    });
    if (reply?.message && !isShown() && (!reply.ok || reply.retry))
      useStore.getState().pushAppToast({ tone: 'error', message: reply.message });
    return reply;
  };
  return { ...list, busy, write };
}

async function replyOf<List>(
  call: () => Promise<Reply>,
  reload: () => Promise<List | null>,
  isDone: (list: List) => boolean,
): Promise<Reply> {
  let reply: Reply | undefined;
  const ending = await carryOut(
    async () => {
      const said = await call();
      // One that says neither yes nor no is as good as none.
      if (typeof said?.ok !== 'boolean') throw new Error('Unexpected response from the box.');
      reply = { ...said, message: textIn(said.message) };
    },
    { reload, isDone },
  );
  if (reply) return reply;
  if (ending.done || ending.message === null) return { ok: ending.done, message: '' };
  const message = isUnknownChannelError(ending.message)
    ? UPDATE_BOX_NOTE_TEXT
    : `Couldn't save — ${ending.message}`;
  return { ok: false, message };
}
