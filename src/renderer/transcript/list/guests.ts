/** Views of later folders that stand deep inside rows. Whoever mounts a transcript may provide them. */
import { createContext, type ReactNode } from 'react';
import type { Message, ToolPart } from '../../../shared/transcript.ts';

/** Each answers undefined for what isn't its own. Keep the object the same: every row draws anew when it changes. */
export interface Guests {
  /** In place of the call's ordinary card. */
  toolCard?: (part: ToolPart) => ReactNode;
  /** In place of the user's bubble. */
  userRow?: (message: Message) => ReactNode;
}

export const GuestsContext = createContext<Guests>({});
