/**
 * What the user is writing, held by key: composers come and go with their panels, and windows are closed. A chat's key
 * is its session's id.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { ofBox } from '../foundation/box-left.ts';
import type { ComposerAttachment } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { isWritten, readUnsent, storeSoon, unsentNames, writeUnsent } from '../foundation/unsent.ts';
import { resolveSessionOwner, windowAt } from '../rules/place.ts';
import type { AgentMention } from './typeahead.ts';

export interface Writing {
  input: string;
  agentMentions: AgentMention[];
  attachments: ComposerAttachment[];
  /** The text that comes back when the user is through with the earlier prompts, one of which is the input now. */
  underneath?: string;
  /** Of a chat that the box lists no more. It is stored with every other as well: others may close one meanwhile. */
  window?: { project: string; name: string };
}

/** Whoever holds one may read, change and follow it, with or without a composer that shows it. */
export type WritingPlace = StoreApi<Writing>;

export const NO_WRITING: Writing = { input: '', agentMentions: [], attachments: [] };

const places = ofBox(new Map<string, WritingPlace>());
/** Those that have changed since they were stored. */
const changed = new WeakSet<WritingPlace>();

/** What would stand in the field if the page began anew: also prompts that wait for the chat to take them up. */
function unsentAt(key: string, place: WritingPlace): Writing {
  const { autoSubmitPrompts, seedPrompts, projects } = useStore.getState();
  const { text: first = '', attachments: files = [] } = autoSubmitPrompts[key] ?? {};
  const held = place.getState();
  const owner = resolveSessionOwner(projects, key);
  const window = owner && windowAt(projects, owner)?.window;
  return {
    input: [first, held.underneath ?? held.input, seedPrompts[key] ?? ''].reduce(appendBelow, ''),
    agentMentions: held.agentMentions,
    attachments: [
      ...files.filter(({ id }) => !held.attachments.some(each => each.id === id)),
      ...held.attachments,
    ],
    window: owner && window ? { project: owner.project, name: window.name } : held.window,
  };
}

function store(): void {
  for (const [key, place] of places) if (changed.delete(place)) writeUnsent(key, [unsentAt(key, place)]);
}

function noteChange(place: WritingPlace): void {
  changed.add(place);
  storeSoon(store);
}

export function writingAt(key: string): WritingPlace {
  const held = places.get(key);
  if (held) return held;
  const [saved] = readUnsent<Writing>(key);
  const place = createStore(() => saved ?? NO_WRITING);
  place.subscribe(() => noteChange(place));
  places.set(key, place);
  return place;
}

/** The windows' chats in which something stood unsent when it was last stored. */
export const writtenChats = () =>
  unsentNames().flatMap(sessionId => {
    const [saved] = readUnsent<Writing>(sessionId);
    return saved?.window ? { sessionId, ...saved.window } : [];
  });

useStore.subscribe((state, before) => {
  for (const field of ['autoSubmitPrompts', 'seedPrompts'] as const) {
    if (state[field] === before[field]) continue;
    for (const key of Object.keys({ ...before[field], ...state[field] })) noteChange(writingAt(key));
  }
});

/** One text under the other, with an empty line between. */
export function appendBelow(existing: string, incoming: string): string {
  if (!incoming.trim()) return existing;
  return existing.trim() ? `${existing.trimEnd()}\n\n${incoming}` : incoming;
}

export const joinWritings = (above: Writing, below: Writing): Writing => ({
  input: appendBelow(above.input, below.input),
  agentMentions: [...above.agentMentions, ...below.agentMentions],
  attachments: [...above.attachments, ...below.attachments],
});

/** It goes below what is there. What reaches the old place later, such as a send that has failed, follows it. */
export function moveWriting(from: string, to: string): void {
  const source = writingAt(from);
  const target = places.get(to) ?? (readUnsent(to).length > 0 ? writingAt(to) : source);
  places.delete(from);
  places.set(to, target);
  if (source !== target) {
    const pour = (writing: Writing) => {
      if (writing === NO_WRITING) return;
      source.setState(NO_WRITING, true);
      target.setState(held => joinWritings(held, writing));
    };
    pour(source.getState());
    source.subscribe(pour);
  }
  changed.add(target);
  store();
  writeUnsent(from, []);
}

export const isAnythingUnsent = (): boolean =>
  [...places.values()].some(place => isWritten(place.getState()));

/** What was written where nobody can see it any more, now and later. Returns a function that stops it. */
export function handOver(key: string, take: (written: Writing) => void): () => void {
  const place = writingAt(key);
  const look = () => {
    const written = place.getState();
    // An upload ends first: its chip is found by its place.
    if (written.attachments.some(({ status }) => status === 'uploading')) return;
    if (!isWritten(written)) return;
    place.setState(NO_WRITING, true);
    take(written);
  };
  const stop = place.subscribe(look);
  look();
  return stop;
}

/** An upload ends wherever its chip is by then. */
export function patchAttachment(id: string, change: Partial<ComposerAttachment>): void {
  for (const place of places.values()) {
    const { attachments } = place.getState();
    const at = attachments.findIndex(each => each.id === id);
    if (at >= 0) place.setState({ attachments: attachments.with(at, { ...attachments[at]!, ...change }) });
  }
}
