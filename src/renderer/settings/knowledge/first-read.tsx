import { type ReactNode, useState } from 'react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ErrorLine, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { type Read, useRead } from '../../foundation/use-read.ts';
import { isUnknownChannelError } from '../../rules/failures.ts';
import { Intro, Offer } from '../page-parts.tsx';
import { reasonOf } from './wording.ts';

interface FirstRead<T> extends Pick<Read<T | null>, 'data' | 'reload'> {
  standIn: ReactNode;
}

/**
 * Reads what a part of the card is drawn from, and gives what stands in its place until then. `read` answers null
 * for a box that is too old.
 */
export function useFirstRead<T>(
  subject: string,
  read: () => Promise<T | null>,
  everyMs?: number,
): FirstRead<T> {
  const [attempt, setAttempt] = useState(0);
  const { data, loading, error, reload } = useRead(`${subject} ${attempt}`, read, { everyMs, steady: true });
  if (loading) return { data, reload, standIn: <Intro>Reading {subject}…</Intro> };
  if (!error || isUnknownChannelError(error)) return { data, reload, standIn: <UpdateBoxNote /> };
  const standIn = (
    <Offer text={<ErrorLine message={`Couldn't read ${subject}: ${reasonOf(error)}`} />}>
      <Button tone="default" onClick={() => setAttempt(attempt + 1)}>
        Try again
      </Button>
    </Offer>
  );
  return { data, reload, standIn };
}
