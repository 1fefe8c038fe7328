/*
 * Adds one small piece of text after another to the last of 10,000 messages and times each
 * addition, with 1 as the limit given to `measure`. It also checks that the neighbouring message
 * is left alone.
 */
import { expect, test } from 'vitest';
import { TranscriptState } from '../../src/renderer/stream/transcript.ts';
import type { Message } from '../../src/shared/transcript.ts';
import { measure } from './measure.ts';

const messages: Message[] = Array.from({ length: 10_000 }, (_, i) => {
  const own = { messageID: `msg_${i}`, sessionID: 's' };
  return {
    info: { id: own.messageID, sessionID: 's', role: i % 2 ? 'assistant' : 'user', time: { created: i } },
    parts: [
      { ...own, id: `step_${i}`, type: 'step-start' },
      { ...own, id: `text_${i}`, type: 'text', text: 'The ledger keeps every booking once. '.repeat(10) },
    ],
  };
});

test('a streamed piece joins a transcript of 10,000 messages in a small part of a frame', () => {
  const transcript = new TranscriptState('s');
  transcript.setMessages(messages);
  const piece = { messageID: 'msg_9999', partID: 'text_9999', field: 'text', text: 'piece ' };
  measure('streamed piece, 10,000 messages', 1, () => {
    expect(transcript.applyStreamFlush(piece)).toBe(0);
  });
  // `toBe` compares identity, so even an equal copy of the message before the last would fail
  // here.
  expect(transcript.messages?.[9998]).toBe(messages[9998]);
});
