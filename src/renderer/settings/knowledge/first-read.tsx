import { type ReactNode, useState } from 'react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ErrorLine, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { useRead } from '../../foundation/use-read.ts';
import { isUnknownChannelError } from '../../rules/failures.ts';
import { Intro, Offer } from '../page-parts.tsx';
import { reasonOf } from './wording.ts';

/**
 * Reads what a part of the card is drawn from, and gives what stands in its place until then. `read` answers null
 * for a box that is too old.
 */
export function useFirstRead<T>(
  subject: string,
  read: () => Promise<T | null>,
): { data: T | null; standIn: ReactNode } {
  const [attempt, setAttempt] = useState(0);
  const { data, loading, error } = useRead(`${subject} ${attempt}`, read);
  if (loading) return { data, standIn: <Intro>Reading {subject}…</Intro> };
  if (!error || isUnknownChannelError(error)) return { data, standIn: <UpdateBoxNote /> };
  const standIn = (
    <Offer text={<ErrorLine message={`Couldn't read ${subject}: ${reasonOf(error)}`} />}>
      <Button tone="default" onClick={() => setAttempt(attempt + 1)}>
        Try again
      </Button>
    </Offer>
  );
  return { data, standIn };
}
