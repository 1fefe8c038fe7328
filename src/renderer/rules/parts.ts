/** What a message's parts are to the transcript: which draw, which join a run, which have cards of their own. */
import type { BackgroundResultPart, Message, Part, TodoItem, ToolPart } from '../../shared/transcript.ts';
import { listOf, recordOf } from './values.ts';

/** The box may leave the list out. */
export const partsOf = (message: Message): Part[] => (Array.isArray(message.parts) ? message.parts : []);

/** Messages are replaced, never changed, so what is read from one holds for as long as there is that message. */
export function readOnce<Value>(read: (message: Message) => Value): (message: Message) => Value {
  const known = new WeakMap<Message, { value: Value }>();
  return message => {
    let held = known.get(message);
    if (!held) {
      held = { value: read(message) };
      known.set(message, held);
    }
    return held.value;
  };
}

const HANDOFF_TOOL_RE = /^(?:brelo[_-])?handoff$/i;
const ROUTINE_TOOL_RE = /^(?:brelo[_-])?routine[_-](create|update|report)$/i;

export const isHandoffToolPart = (part: Part): part is ToolPart =>
  part.type === 'tool' && HANDOFF_TOOL_RE.test(part.tool);

export type RoutineToolKind = 'create' | 'update' | 'report';

/** What a finished routine call did. A running one is an ordinary tool call. */
export function routineToolKind(part: Part): RoutineToolKind | null {
  if (part.type !== 'tool' || part.state?.status !== 'completed') return null;
  const verb = ROUTINE_TOOL_RE.exec(part.tool)?.[1];
  return verb ? (verb.toLowerCase() as RoutineToolKind) : null;
}

/** Runs gather these; handoffs and finished routine calls draw as cards of their own. */
export const isRunPart = (part: Part): boolean =>
  part.type === 'patch' ||
  (part.type === 'tool' && !isHandoffToolPart(part) && routineToolKind(part) === null);

/** Todo lists draw in their own card, not among the tool calls. */
export const isTodoWrite = (part: Part): part is ToolPart =>
  part.type === 'tool' && (part.tool === 'todowrite' || part.tool === 'todo_write');

/** The model writes these itself, not always as it should. A sound list stays the same object. */
export function readTodos(list: unknown): TodoItem[] {
  const todos = listOf(list);
  const isTodo = (todo: unknown): todo is TodoItem => typeof recordOf(todo).content === 'string';
  return todos.every(isTodo) ? todos : todos.filter(isTodo);
}

export const isBackgroundResultPart = (part: Part): part is BackgroundResultPart =>
  part.type === 'background-result';

export const isBackgroundResultMessage = (message: Message): boolean =>
  message.info.background === true || partsOf(message).some(isBackgroundResultPart);

/** The parts of an assistant message that can draw. White space counts as text here. */
export const visibleAssistantParts = (message: Message): Part[] =>
  partsOf(message).filter(part => {
    if (part.type === 'text') return !part.synthetic && !part.ignored && Boolean(part.text);
    return part.type !== 'step-start' && part.type !== 'step-finish' && !isTodoWrite(part);
  });

const writtenText = (message: Message): string =>
  partsOf(message)
    .flatMap(part => (part.type === 'text' && !part.synthetic && !part.ignored ? [part.text ?? ''] : []))
    .join('\n');

export const concatUserMessageText = (message: Message): string => writtenText(message).trimEnd();

/** The box tells the agent of a finished background job in a user turn that never draws. */
export const isBackgroundJobCompletionTurn = (message: Message): boolean =>
  message.info.role === 'user' && writtenText(message).trimStart().startsWith('[background job "');

export function isRenderableMessage(message: Message): boolean {
  if (message.info.role !== 'user') return visibleAssistantParts(message).length > 0;
  if (isBackgroundJobCompletionTurn(message)) return false;
  return concatUserMessageText(message) !== '' || partsOf(message).some(part => part.type === 'file');
}

export function isAssistantTurnInProgress(messages: Message[] | null | undefined): boolean {
  const last = messages?.at(-1)?.info;
  return last?.role === 'assistant' && !((last.time?.completed ?? 0) > 0);
}

/** Leaves out the prompts that still wait for the agent: cards above the composer show them. */
export function hideCardPendingRows(
  messages: Message[] | null | undefined,
  pendingIds: ReadonlySet<string>,
): Message[] | null | undefined {
  if (!messages || pendingIds.size === 0) return messages;
  const shown = messages.filter(({ info }) => info.role !== 'user' || !pendingIds.has(info.id));
  return shown.length < messages.length ? shown : messages;
}
