/** The media and widgets of a session's messages: what the box announced live, and what the messages carry. */
import { useMemo } from 'react';
import type { Message } from '../../../shared/transcript.ts';
import { useStore } from '../../foundation/store/store.ts';
import { canonicalMediaToDraw, type MediaEntry, type WidgetEntry } from '../../rules/media.ts';

/** By message id. */
export interface LiveEmbeds {
  media: ReadonlyMap<string, MediaEntry>;
  widgets: ReadonlyMap<string, WidgetEntry>;
  /** The handles of the entries in `media`. A message's own media with one of these are shown already. */
  handles: ReadonlySet<string>;
}

export const NO_EMBEDS: LiveEmbeds = { media: new Map(), widgets: new Map(), handles: new Set() };

export function useLiveEmbeds(sessionId: string): LiveEmbeds {
  const media = useStore(state => state.inlineMedia[sessionId]);
  const widgets = useStore(state => state.inlineWidgets[sessionId]);
  return useMemo(
    () => ({
      media: new Map(Object.entries(media ?? {})),
      widgets: new Map(Object.entries(widgets ?? {})),
      handles: new Set(Object.values(media ?? {}).flatMap(({ handle }) => handle ?? [])),
    }),
    [media, widgets],
  );
}

export const hasMedia = ({ info, view }: Message, { media, handles }: LiveEmbeds): boolean =>
  media.has(info.id) || (view?.media !== undefined && canonicalMediaToDraw(view.media, handles).length > 0);
