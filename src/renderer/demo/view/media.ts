/** The pictures and films that the agent shows with its media tools, and those that files are. */
import type { CanonicalMediaEntry, Message, Part, PartView } from '../../../shared/transcript.ts';
import { mediaKindFromMime } from '../../rules/media.ts';
import { partsOf } from '../../rules/parts.ts';
import { isFiniteNum, isNonEmptyText, recordOf } from '../../rules/values.ts';

/**
 * Width and height are either both numbers or both null.
 */
interface ShowOutput {
  path: string;
  mime: string;
  width: number | null;
  height: number | null;
  /** In bytes. */
  size: number;
}

/**
 * Zero and negative numbers become null too, so a measure that is not null can be divided by.
 */
const positive = (value: unknown): number | null => (isFiniteNum(value) && value > 0 ? value : null);
const nonEmpty = (value: unknown): string | null => (isNonEmptyText(value) ? value : null);

/**
 * Captures path, type, optional dimensions and size. The path is greedy and so may hold brackets
 * itself: "/a (1, 2).png (image/png 10x20 sRGB, 9 bytes)" gives "/a (1, 2).png", and "sRGB" is
 * passed over.
 */
const SHOWN_RE = /^Displayed (.+) \((\S+)(?: +(\S+))?.*, *(-?\d+) bytes\) in the transcript\.$/s;

/** Reads what the tool says once the picture is shown. */
function parseShowOutput(output: string): ShowOutput | null {
  // A failed match leaves the path undefined, which gives null below.
  const [, path, mime, dimensions = '', size] = SHOWN_RE.exec(output.trim()) ?? [];
  if (!path || !mime) return null;
  const sides = dimensions.split('x').map(side => positive(Number(side)));
  // One bad side voids both: "0x720" becomes [null, 720] and then null, null.
  const [width = null, height = null] = sides.length === 2 && !sides.includes(null) ? sides : [];
  return { path, mime, width, height, size: Number(size) };
}

/** The handle that ties an announced picture to the call that shows it. */
const beginHandle = (output: string): string | null => /Handle: ([\da-fA-F]+)/.exec(output)?.[1] ?? null;

/**
 * The "h" keeps these ids apart from those built of message and path, which have an "s".
 */
const idOfHandle = (handle: string): string => `media:h:${handle}`;

type OwnedEntry = CanonicalMediaEntry & { ownerMessageId: string };
/** Announced, and perhaps never shown. */
type Draft = Omit<OwnedEntry, 'path' | 'mime'> & { path: string | null; mime: string | null };

/**
 * Path and type are set together, so testing the path is enough to narrow both.
 */
const isShown = (entry: Draft): entry is OwnedEntry => entry.path !== null;

/** In the order in which they were first mentioned. Each belongs to the message that did. */
export function canonicalMediaEntries(messages: Message[]): OwnedEntry[] {
  // A Map keeps a key's first place when it is set again, so showing an announced picture later
  // does not move it.
  const entries = new Map<string, Draft>();
  for (const message of messages) {
    if (message.info.role !== 'assistant') continue;
    const ownerMessageId = message.info.id;
    for (const part of partsOf(message)) {
      if (part.type !== 'tool' || part.state?.status !== 'completed') continue;
      const input = recordOf(part.state.input);
      const output = nonEmpty(part.state.output) ?? '';
      const title = nonEmpty(input.title);

      if (part.tool === 'media_begin') {
        const handle = beginHandle(output);
        // The first mention of a handle wins; a repeated announcement changes neither owner nor
        // measures.
        if (!handle || entries.has(idOfHandle(handle))) continue;
        entries.set(idOfHandle(handle), {
          id: idOfHandle(handle),
          kind: input.kind === 'video' ? 'video' : 'image',
          path: null,
          mime: null,
          width: positive(input.width),
          height: positive(input.height),
          aspectRatio: positive(input.aspectRatio),
          count: isFiniteNum(input.count) ? Math.round(input.count) : null,
          title,
          handle,
          ownerMessageId,
        });
      } else if (part.tool === 'media_show') {
        const shown = parseShowOutput(output);
        // Output of another form leaves the map as it was, so an announced entry stays hidden.
        if (!shown) continue;
        const { path, mime, width, height, size } = shown;
        const handle = nonEmpty(input.handle);
        const id = handle ? idOfHandle(handle) : `media:s:${ownerMessageId}:${path}`;
        // The sides read from the output serve only an entry that nothing has mentioned before. An
        // announced one keeps its own, even when they are null.
        const held = entries.get(id) ?? {
          id,
          kind: 'image',
          width,
          height,
          aspectRatio: null,
          count: null,
          title: null,
          handle,
          ownerMessageId,
        };
        // A later showing replaces path, type and size, but the title only if it brings one.
        entries.set(id, {
          ...held,
          path,
          mime,
          size,
          kind: mediaKindFromMime(mime) ?? held.kind,
          title: title ?? held.title,
        });
      }
    }
  }
  // Drafts that were announced and never shown fall out here.
  return [...entries.values()].filter(isShown);
}

function filePartMedia(part: Part): PartView['media'] | null {
  if (part.type !== 'file') return null;
  const kind = mediaKindFromMime(nonEmpty(part.mime));
  // Other URLs, such as data: ones, have no path and so give no media.
  const path = /^file:\/\/(.+)$/s.exec(nonEmpty(part.url) ?? '')?.[1];
  return kind && path ? { kind, path } : null;
}

export function withFileViews(message: Message): Message {
  let changed = false;
  const parts = partsOf(message).map(part => {
    const media = filePartMedia(part);
    if (!media) return part;
    changed = true;
    // The view that the part already has, such as its run, must survive.
    return { ...part, view: { ...part.view, media } };
  });
  // Handing back the same object lets annotateView return untouched messages as they came.
  return changed ? { ...message, parts } : message;
}
