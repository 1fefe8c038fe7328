/**
 * Shown again after a while, a session first reads what it missed. A prompt that the user sends meanwhile waits,
 * so that it answers what they are about to see.
 */
import { type RefObject, useEffect, useMemo } from 'react';
import { createStore } from 'zustand/vanilla';
import type { Delivery } from '../../shared/chat.ts';
import type { ComposerAttachment } from '../foundation/store/state.ts';
import type { SessionStream } from './session-stream.ts';
import type { TranscriptState } from './transcript.ts';
import { useLive } from './use-live.ts';

const CATCH_UP_PILL_DELAY_MS = 200;
const CATCH_UP_HELD_FAILED_COPY =
  "Not sent: couldn't load the latest steps. Retry, or press Enter to send anyway.";

/** Arguments that are left out are taken from the composer. */
export type Send = (text?: string, attachments?: ComposerAttachment[], delivery?: Delivery) => void;

interface CatchUpOptions {
  transcript: TranscriptState;
  stream: Pick<SessionStream, 'setSendError'>;
  sendRef: RefObject<Send>;
  /** Whether the composer holds something to send. */
  hasDraftRef: RefObject<() => boolean>;
}

interface CatchUpFields {
  /** The one send that waits. */
  hold: Parameters<Send> | null;
  /** It takes long enough to say so. */
  isSlow: boolean;
}

export type PillState = 'catching' | 'held' | 'error';

export class CatchUp {
  readonly store = createStore<CatchUpFields>(() => ({ hold: null, isSlow: false }));

  private slowTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: CatchUpOptions) {}

  run = async (): Promise<void> => {
    const { transcript, stream, sendRef, hasDraftRef } = this.options;
    clearTimeout(this.slowTimer);
    this.slowTimer = setTimeout(() => this.store.setState({ isSlow: true }), CATCH_UP_PILL_DELAY_MS);
    const result = await transcript.catchUp();
    if (result === 'stale') return;
    const { hold } = this.store.getState();
    this.reset();
    if (!hold) return;
    const [text] = hold;
    if (result === 'failed') stream.setSendError(CATCH_UP_HELD_FAILED_COPY);
    else if (text === undefined ? hasDraftRef.current() : text.trim() !== '') sendRef.current(...hold);
  };

  submit = (text?: string, attachments?: ComposerAttachment[]): void => this.sendOrHold(text, attachments);

  submitAfterTurn = (): void => this.sendOrHold(undefined, undefined, 'queue');

  cancelHold = (): void => this.store.setState({ hold: null });

  /** The user writes on: half a sentence isn't sent for them. A text of its own goes all the same. */
  noteWriting = (): void => {
    const { hold } = this.store.getState();
    if (hold && hold[0] === undefined) this.cancelHold();
  };

  /** When the panel is hidden, what waits is not sent behind the user's back. */
  reset(): void {
    clearTimeout(this.slowTimer);
    this.store.setState({ hold: null, isSlow: false });
  }

  private sendOrHold(...send: Parameters<Send>): void {
    const { transcript, sendRef } = this.options;
    if (transcript.store.getState().catchUpStatus !== 'catching') sendRef.current(...send);
    else this.store.setState(({ hold }) => ({ hold: hold ?? send }));
  }
}

/** Runs by itself whenever the panel is shown and its transcript is out of date. */
export function useCatchUp({ isActive, ...options }: CatchUpOptions & { isActive: boolean }) {
  const { transcript, stream, sendRef, hasDraftRef } = options;
  const catchUp = useMemo(
    () => new CatchUp({ transcript, stream, sendRef, hasDraftRef }),
    [transcript, stream, sendRef, hasDraftRef],
  );
  useEffect(() => {
    if (!isActive) return;
    if (transcript.refetchOwedWhileInactive) void catchUp.run();
    return () => catchUp.reset();
  }, [transcript, catchUp, isActive]);

  const status = useLive(transcript.store, ({ catchUpStatus }) => catchUpStatus);
  const { hold, isSlow } = useLive(catchUp.store, fields => fields);
  const { run, submit, submitAfterTurn, cancelHold, noteWriting } = catchUp;
  let pill: PillState | null = null;
  if (isActive && status === 'failed') pill = 'error';
  else if (isActive && status === 'catching' && (hold || isSlow)) pill = hold ? 'held' : 'catching';
  return {
    run,
    submit,
    submitAfterTurn,
    cancelHold,
    noteWriting,
    sendHeld: hold !== null,
    pill: pill && { state: pill, onCancel: cancelHold, onRetry: run },
  };
}
