/** Pictures, films and widgets that agents show inside a message, while they are made and after. */
import type { CanonicalMediaEntry, FilePart } from '../../shared/transcript.ts';
import { isObj, numOrNull, strOrNull } from './values.ts';

export type MediaKind = 'image' | 'video';

/** Null is what the box hasn't said. */
export interface MediaMeta {
  kind: MediaKind;
  /** On the box. */
  path: string | null;
  mime: string | null;
  width: number | null;
  height: number | null;
  /**
   * Matters only while width or height is missing: resolveMediaAspect prefers a real size.
   */
  aspectRatio: number | null;
  count: number | null;
  title: string | null;
}

/**
 * No state is final. The latest known frame decides, so a "show" after a "fail" makes the entry
 * ready again.
 */
export type InlineState = 'pending' | 'ready' | 'failed';

export interface MediaEntry {
  /** Ties what was announced live to the media that the message later carries. */
  handle: string | null;
  state: InlineState;
  /**
   * Set by a "begin" frame only. It stays null when the first frame is "show" or "fail", and in
   * entries made from a stored message.
   */
  beganAt: number | null;
  meta: MediaMeta;
}

export interface WidgetMeta {
  id: string | null;
  url: string | null;
  title: string | null;
  width: number | null;
  height: number | null;
  aspectRatio: number | null;
}

export interface WidgetEntry {
  state: InlineState;
  meta: WidgetMeta;
}

type Payload = Record<string, unknown>;
type Handlers<Action extends string> = Partial<Record<Action, (payload: Payload) => void>>;

/**
 * Asks for own keys, so an action such as "toString" can't reach an inherited function. Payloads
 * that are no object and actions without a handler are dropped silently.
 */
function dispatch(payload: unknown, handlers: Handlers<string>): void {
  if (isObj(payload) && Object.hasOwn(handlers, String(payload.action))) {
    handlers[String(payload.action)]?.(payload);
  }
}

export const dispatchMedia = (payload: unknown, handlers: Handlers<'begin' | 'show' | 'fail'>): void =>
  dispatch(payload, handlers);

export const dispatchWidget = (payload: unknown, handlers: Handlers<'show' | 'fail'>): void =>
  dispatch(payload, handlers);

/**
 * "IMAGE/PNG" gives "image"; null or "application/pdf" gives null. The cast holds because the
 * pattern lets only these two words through.
 */
export const mediaKindFromMime = (mime: string | null | undefined): MediaKind | null =>
  (/^(image|video)\//i.exec(mime ?? '')?.[1]?.toLowerCase() as MediaKind | undefined) ?? null;

export const baseMeta = (kind: MediaKind): MediaMeta => ({
  kind,
  path: null,
  mime: null,
  width: null,
  height: null,
  aspectRatio: null,
  count: null,
  title: null,
});

const baseWidgetMeta = (): WidgetMeta => ({
  id: null,
  url: null,
  title: null,
  width: null,
  height: null,
  aspectRatio: null,
});

/**
 * Both keys are present even when the frame has no size. Spread over held meta, they therefore
 * replace an old width and height with null.
 */
const sizeOf = ({ width, height }: Payload) => ({ width: numOrNull(width), height: numOrNull(height) });

/**
 * Returns the entry that follows from the previous one and a frame, without changing the previous
 * one. Callers have to keep the result and pass it in with the next frame.
 */
export function applyMediaEvent(
  previous: MediaEntry | null | undefined,
  payload: Payload,
  now = Date.now(),
): MediaEntry {
  const handle = strOrNull(payload.handle);
  const title = strOrNull(payload.title);
  const meta = previous?.meta ?? baseMeta('image');
  const beganAt = previous?.beganAt ?? null;
  switch (payload.action) {
    case 'begin':
      // Starts from nothing: handle, title and path of an earlier entry are not carried over, so a
      // new announcement can't show the old picture's details.
      return {
        handle,
        state: 'pending',
        beganAt: now,
        meta: {
          ...baseMeta(payload.kind === 'video' ? 'video' : 'image'),
          ...sizeOf(payload),
          aspectRatio: numOrNull(payload.aspectRatio),
          count: numOrNull(payload.count),
          title,
        },
      };
    // Fills in what was announced. The order of the spreads matters: held meta comes first, so the
    // frame's size replaces the held one, while aspectRatio and count, which aren't read here,
    // stay from the beginning. An announcement of 1280 by 720 with ratio 1.5, followed by a "show"
    // without a size, is left with the ratio alone.
    case 'show': {
      const mime = strOrNull(payload.mime) ?? meta.mime;
      return {
        handle: handle ?? previous?.handle ?? null,
        state: 'ready',
        beganAt,
        meta: {
          ...meta,
          ...sizeOf(payload),
          mime,
          kind: mediaKindFromMime(mime) ?? meta.kind,
          path: strOrNull(payload.path) ?? meta.path,
          title: title ?? meta.title,
        },
      };
    }
    // Meta stays, so a failed entry keeps its title and the shape of its place.
    case 'fail':
      return { handle: handle ?? previous?.handle ?? null, state: 'failed', beganAt, meta };
    // Hands back the same object for an unknown action, so a comparison by identity sees no
    // change.
    default:
      return previous ?? { handle: null, state: 'pending', beganAt: null, meta };
  }
}

/**
 * Widgets have no "begin" and no handle. A "show" keeps the held id, url and title where the frame
 * has none, but takes size and aspect ratio from the frame alone, so a ratio that isn't repeated
 * becomes null, unlike with media.
 */
export function applyWidgetEvent(previous: WidgetEntry | null | undefined, payload: Payload): WidgetEntry {
  const meta = previous?.meta ?? baseWidgetMeta();
  switch (payload.action) {
    case 'show':
      return {
        state: 'ready',
        meta: {
          id: strOrNull(payload.id) ?? meta.id,
          url: strOrNull(payload.url) ?? meta.url,
          title: strOrNull(payload.title) ?? meta.title,
          ...sizeOf(payload),
          aspectRatio: numOrNull(payload.aspectRatio),
        },
      };
    case 'fail':
      return { state: 'failed', meta };
    default:
      return previous ?? { state: 'pending', meta };
  }
}

/** For media whose size nobody knows yet. */
const DEFAULT_MEDIA_ASPECT = 16 / 9;

/** Width by height, to keep the place before the picture is there. */
export function resolveMediaAspect(meta: Pick<MediaMeta, 'width' | 'height' | 'aspectRatio'>): number {
  const { width, height, aspectRatio } = meta;
  // Both sides must be above zero, which rules out a division by zero: width 0 with height 100
  // falls through to the stated ratio.
  if (width && height && width > 0 && height > 0) return width / height;
  return aspectRatio && aspectRatio > 0 ? aspectRatio : DEFAULT_MEDIA_ASPECT;
}

const MAX_TILES = 4;

/** How many pictures of a set show, and how many more there are. */
export function mediaGrid(count: unknown): { tiles: number; overflow: number } {
  // A missing count becomes 0 and is then raised to 1, so there is at least one tile. Fractions
  // are cut: 2.9 is 2. A count of 7 gives 4 tiles and an overflow of 3.
  const whole = Math.max(1, Math.floor(numOrNull(count) ?? 0));
  return { tiles: Math.min(whole, MAX_TILES), overflow: Math.max(0, whole - MAX_TILES) };
}

const readyEntry = (handle: string | null, meta: MediaMeta): MediaEntry => ({
  handle,
  state: 'ready',
  beganAt: null,
  meta,
});

/**
 * Picks the meta fields by name and keeps the handle outside them, in the same place as in a live
 * entry.
 */
export function viewMediaToEntry(item: CanonicalMediaEntry): MediaEntry {
  const { handle, kind, path, mime, width, height, aspectRatio, count, title } = item;
  return readyEntry(handle, { kind, path, mime, width, height, aspectRatio, count, title });
}

/** Leaves out what already stands there from the moment it was shown live. */
export const canonicalMediaToDraw = (
  items: CanonicalMediaEntry[] | null | undefined,
  liveHandles: ReadonlySet<string>,
): CanonicalMediaEntry[] => (items ?? []).filter(({ handle }) => !handle || !liveHandles.has(handle));

/**
 * Null when the part's view carries no media. The entry has no handle, so it can't be matched with
 * a live one, and no size or ratio, so resolveMediaAspect gives it the default of 16 / 9.
 */
export function filePartViewToEntry(part: FilePart): MediaEntry | null {
  const media = part.view?.media;
  if (!media) return null;
  return readyEntry(null, { ...baseMeta(media.kind), path: media.path, mime: strOrNull(part.mime) });
}
