/** What waits for a successor's composer. It is stored, so that a page that closes in mid-switch loses no word. */

import { appendBelow } from '../../composer/writing.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { readJson, readText, writeJson, writeText } from '../../foundation/page-storage.ts';
import type { ComposerAttachment } from '../../foundation/store/state.ts';
import { isFiniteNum, isObj, numOrNull, recordOf, recordsIn, textIn } from '../../rules/values.ts';
import { type CarriedComposer, isEmptyCarry, placeDraft } from './handoff.ts';

interface CarryEntry extends CarriedComposer<ComposerAttachment> {
  /** The handoff's prompt, to be edited before it is sent. */
  draft?: { text: string; revision: number };
}

/**
 * Shared by all sessions without an entry, so it must not be changed in place; the writers below
 * spread it into a new object.
 */
const NOTHING: CarryEntry = { text: '', attachments: [] };

const carryKey = (sessionId: string) => `brelo:handoff:carry:${sessionId}`;
const draftLoadedKey = (sessionId: string) => `brelo:handoff:draft-loaded:${sessionId}`;

/** These serve the page where storage fails. */
const entries = ofBox(new Map<string, CarryEntry>());
const loadedDrafts = ofBox(new Map<string, number>());

/**
 * The page's own copy comes before the stored one. Either is checked field by field, as storage
 * may hold anything: a draft without text or a finite revision is left out, and the rest of the
 * entry stays.
 */
export function readEntry(sessionId: string): CarryEntry | null {
  const entry = entries.get(sessionId) ?? readJson(carryKey(sessionId));
  if (!isObj(entry)) return null;
  const { text, revision } = recordOf(entry.draft);
  return {
    text: textIn(entry.text),
    attachments: recordsIn(entry.attachments) as unknown as ComposerAttachment[],
    ...(typeof text === 'string' && isFiniteNum(revision) && { draft: { text, revision } }),
  };
}

function writeEntry(sessionId: string, entry: CarryEntry): void {
  // Memory goes first, so the entry is there for this page whatever becomes of the write to
  // storage.
  entries.set(sessionId, entry);
  writeJson(carryKey(sessionId), entry);
}

/**
 * Adds to what is held and never replaces it, so a second carry lands below the first. An empty
 * carry writes no entry.
 */
export function writeCarry(sessionId: string, carried: CarriedComposer<ComposerAttachment>): void {
  if (isEmptyCarry(carried)) return;
  const held = readEntry(sessionId) ?? NOTHING;
  writeEntry(sessionId, {
    ...held,
    text: appendBelow(held.text, carried.text),
    attachments: [...held.attachments, ...carried.attachments],
  });
}

/**
 * Leaves carried text and attachments as they are. An undefined draft removes the one that was
 * held.
 */
export const persistDraft = (sessionId: string, draft: CarryEntry['draft']): void =>
  writeEntry(sessionId, { ...(readEntry(sessionId) ?? NOTHING), draft });

/**
 * Both places have to go, or readEntry would bring the stored copy back.
 */
export function clearCarry(sessionId: string): void {
  entries.delete(sessionId);
  writeText(carryKey(sessionId), null);
}

/**
 * Reads and clears without an await between, so a second caller gets null and the text isn't put
 * in twice.
 */
export function takeCarry(sessionId: string): CarryEntry | null {
  const entry = readEntry(sessionId);
  if (entry) clearCarry(sessionId);
  return entry;
}

/** The draft, what the composer holds, the carried text. */
export const composeIncoming = (existing: string, { text, draft }: CarryEntry): string =>
  placeDraft(draft?.text ?? '', appendBelow(existing, text));

/**
 * Revision 0 counts as loaded, since `??` passes over only null and undefined.
 */
export const readDraftLoaded = (sessionId: string): number | null =>
  loadedDrafts.get(sessionId) ?? numOrNull(Number.parseFloat(readText(draftLoadedKey(sessionId)) ?? ''));

export function writeDraftLoaded(sessionId: string, revision: number): void {
  loadedDrafts.set(sessionId, revision);
  writeText(draftLoadedKey(sessionId), String(revision));
}
