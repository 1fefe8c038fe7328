/** The agent's list of what is to be done: as it is told live, or as it was last written in the transcript. */
import { useMemo, useState } from 'react';
import type { Message, TodoItem } from '../../shared/transcript.ts';
import { sharedHead } from '../rules/keep-same.ts';
import { isTodoWrite, partsOf, readOnce, readTodos } from '../rules/parts.ts';
import type { LiveFields } from '../stream/live-fields.ts';
import type { SessionStream } from '../stream/session-stream.ts';
import type { TranscriptState } from '../stream/transcript.ts';
import { useLive } from '../stream/use-live.ts';
import { selectActiveTodos } from '../transcript/list/todos.ts';

const todosIn = readOnce((message): TodoItem[] | null => {
  const lists = partsOf(message)
    .filter(isTodoWrite)
    .map(({ state }) => readTodos(state?.input?.todos));
  return lists.findLast(list => list.length > 0) ?? null;
});

/** Finds the last list of todos. Of the messages that it has searched before, it reads none again. */
function todoFinder(): (messages: Message[] | null) => TodoItem[] | null {
  let searched: Message[] = [];
  let foundAt = -1;
  return given => {
    const messages = given ?? [];
    const known = sharedHead(searched, messages);
    const begin = foundAt < known ? known : 0;
    const at = messages.slice(begin).findLastIndex(todosIn);
    if (at >= 0 || begin === 0) foundAt = begin + at;
    searched = messages;
    return foundAt < 0 ? null : todosIn(messages[foundAt]!);
  };
}

export const activeTodosOf = (
  { liveTodos, todosDismissed }: Pick<LiveFields, 'liveTodos' | 'todosDismissed'>,
  messages: Message[] | null,
): TodoItem[] | null =>
  selectActiveTodos(liveTodos, liveTodos ? null : todoFinder()(messages), todosDismissed);

export function useActiveTodos({ store }: SessionStream, transcript: TranscriptState) {
  const liveTodos = useLive(store, fields => fields.liveTodos);
  const todosDismissed = useLive(store, fields => fields.todosDismissed);
  const [findTodos] = useState(todoFinder);
  const written = useLive(transcript.store, ({ messages }) => findTodos(messages));
  return useMemo(
    () => selectActiveTodos(liveTodos, written, todosDismissed),
    [liveTodos, written, todosDismissed],
  );
}
