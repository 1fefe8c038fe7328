import { memo } from 'react';
import type { CanonicalMediaEntry, Message } from '../../../shared/transcript.ts';
import { canonicalMediaToDraw, viewMediaToEntry } from '../../rules/media.ts';
import { MediaBody } from '../media/media-body.tsx';
import { WidgetBody } from '../media/widget-body.tsx';
import type { LiveEmbeds } from './embeds.ts';

const StoredMedia = memo(function StoredMedia({ item }: { item: CanonicalMediaEntry }) {
  return <MediaBody entry={viewMediaToEntry(item)} />;
});

/** What stands at the head of the agent's message. */
export function RowEmbeds({ message: { info, view }, embeds }: { message: Message; embeds: LiveEmbeds }) {
  const live = embeds.media.get(info.id);
  // The frame that ends the waiting may have been lost with the line; the message knows all the same.
  const missed =
    live?.state === 'pending' && view?.media?.find(({ handle }) => handle && handle === live.handle);
  const media = missed ? viewMediaToEntry(missed) : live;
  const widget = embeds.widgets.get(info.id);
  const stored = canonicalMediaToDraw(view?.media, embeds.handles);
  return (
    <>
      {media ? <MediaBody entry={media} /> : stored.map(item => <StoredMedia key={item.id} item={item} />)}
      {widget && <WidgetBody entry={widget} />}
    </>
  );
}
