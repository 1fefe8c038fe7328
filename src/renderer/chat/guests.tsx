/** The views that a chat puts deep into its transcript's rows. Few chats need them, so their code comes late. */
import { type ReactNode, useMemo } from 'react';
import { ErrorBoundary } from '../foundation/kit/error-boundary.tsx';
import { late } from '../foundation/late.tsx';
import { isHandoffToolPart, routineToolKind } from '../rules/parts.ts';
import { TRANSCRIPT_TAIL_LIMIT } from '../stream/transcript-fetch.ts';
import { useLive } from '../stream/use-live.ts';
import { type Guests, GuestsContext } from '../transcript/list/guests.ts';
import type { ChatParts } from './chat-parts.ts';
import { HandoffToolCard } from './handoff/late-views.ts';

const RoutineToolCard = late(() =>
  import('../routines/in-chat/tool-card.tsx').then(code => code.RoutineToolCard),
);

const toolCard: Guests['toolCard'] = part => {
  const Card = routineToolKind(part) ? RoutineToolCard : isHandoffToolPart(part) && HandoffToolCard;
  return Card ? (
    <ErrorBoundary data={[part]}>
      <Card part={part} />
    </ErrorBoundary>
  ) : undefined;
};

interface ChatGuestsProps extends Pick<ChatParts, 'transcript'> {
  /** In a routine's run: stands in place of the session's first user message. */
  routinePrompt?: ReactNode;
  children: ReactNode;
}

export function ChatGuests({ transcript, routinePrompt, children }: ChatGuestsProps) {
  // Until everything is loaded, the first message in sight may be somebody's reply.
  const firstUserMessageId = useLive(transcript.store, ({ messages, loadedAll }) =>
    routinePrompt && messages && (loadedAll || messages.length < TRANSCRIPT_TAIL_LIMIT)
      ? messages.find(({ info }) => info.role === 'user')?.info.id
      : undefined,
  );
  const guests = useMemo(
    (): Guests => ({
      toolCard,
      userRow: ({ info }) => (info.id === firstUserMessageId ? routinePrompt : undefined),
    }),
    [firstUserMessageId, routinePrompt],
  );
  return <GuestsContext value={guests}>{children}</GuestsContext>;
}
