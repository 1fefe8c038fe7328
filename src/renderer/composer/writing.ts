/**
 * What the user is writing, held by key for as long as the page lives: composers come and go with their panels.
 * A chat's key is its session's id. Nothing of this is stored.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { ofBox } from '../foundation/box-left.ts';
import type { ComposerAttachment } from '../foundation/store/state.ts';
import type { AgentMention } from './typeahead.ts';

export interface Writing {
  input: string;
  agentMentions: AgentMention[];
  attachments: ComposerAttachment[];
}

/** Whoever holds one may read, change and follow it, with or without a composer that shows it. */
export type WritingPlace = StoreApi<Writing>;

export const NO_WRITING: Writing = { input: '', agentMentions: [], attachments: [] };

const places = ofBox(new Map<string, WritingPlace>());

export function writingAt(key: string): WritingPlace {
  if (!places.has(key))
    places.set(
      key,
      createStore(() => NO_WRITING),
    );
  return places.get(key)!;
}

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
  const source = places.get(from);
  const target = places.get(to);
  if (!source || source === target) return;
  places.delete(from);
  if (!target) {
    places.set(to, source);
    return;
  }
  const pour = (writing: Writing) => {
    if (writing === NO_WRITING) return;
    source.setState(NO_WRITING, true);
    target.setState(held => joinWritings(held, writing));
  };
  pour(source.getState());
  source.subscribe(pour);
}

export const isAnythingUnsent = (): boolean =>
  [...places.values()].some(place => {
    const { input, attachments } = place.getState();
    return input.trim() !== '' || attachments.length > 0;
  });

/** What was written where nobody can see it any more, now and later. Returns a function that stops it. */
export function handOver(key: string, take: (written: Writing) => void): () => void {
  const place = writingAt(key);
  const look = () => {
    const { input, attachments } = place.getState();
    // An upload ends first: its chip is found by its place.
    if (attachments.some(({ status }) => status === 'uploading')) return;
    if (!input.trim() && attachments.length === 0) return;
    const written = place.getState();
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
