/*
 * Renders an assistant's message without blocks through MessageRow and matches the text of the
 * whole row. Stored media comes in by the message's view and live entries by the embeds, so the
 * cases show which of the two RowEmbeds draws.
 */
import { render } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { CanonicalMediaEntry, Message } from '../../../shared/transcript.ts';
import { applyMediaEvent, applyWidgetEvent, baseMeta } from '../../rules/media.ts';
import { type LiveEmbeds, NO_EMBEDS } from './embeds.ts';
import { MessageRow } from './message-row.tsx';

const stored = { ...baseMeta('image'), id: 'i', handle: 'h', title: 'Stored' } as CanonicalMediaEntry;
/**
 * The live entry and the stored picture share the handle "h". That hides the stored one in the
 * second case, and in the fourth lets it take the place of the entry still pending.
 */
const handles = new Set(['h']);
const begun = new Map([['m', applyMediaEvent(null, { action: 'begin', handle: 'h', count: 6 })]]);
const widget = (url: string) => new Map([['m', applyWidgetEvent(null, { action: 'show', url })]]);

test.each<[string, CanonicalMediaEntry[], Partial<LiveEmbeds>, RegExp]>([
  ['nothing but a picture still has a row', [stored], {}, /^AgentImageStored/],
  ["a picture that another row shows live isn't doubled", [stored], { handles }, /^$/],
  [
    'six pictures in the making are four tiles',
    [],
    { media: begun, handles },
    /^AgentImage1234\+2 moreGenerating image/,
  ],
  [
    "the waiting ends though the box's word of it was lost",
    [stored],
    { media: begun, handles },
    /^AgentImageStored(?!.*Generating)/,
  ],
  [
    "a widget that isn't on the web gets no frame",
    [],
    { widgets: widget('javascript:1') },
    /failed to load$/,
  ],
])('%s', (_, media, live, shown) => {
  const message: Message = {
    info: { id: 'm', sessionID: 's', role: 'assistant' },
    parts: [],
    view: { media },
  };
  const { container } = render(
    <MessageRow message={message} blocks={[]} showThinking={false} embeds={{ ...NO_EMBEDS, ...live }} />,
  );
  // A row that isn't drawn leaves no text, not even "Agent".
  expect(container.textContent).toMatch(shown);
});
