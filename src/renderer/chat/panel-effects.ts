/** What the rest of the page asks of a chat: a prompt to send, a text to take up, a place in it to show. */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { ComposerController } from '../composer/controller.ts';
import { appendBelow } from '../composer/writing.ts';
import { isSomebodyWriting } from '../foundation/kit/take-focus.ts';
import { onPageEvent, usePageEvent } from '../foundation/page-events.ts';
import { useStore } from '../foundation/store/store.ts';
import type { ChatParts } from './chat-parts.ts';
import type { Sender } from './send/send.ts';
import { dismissFailure } from './send/sent-writing.ts';

/** Sent once: torn down before it was sent, the prompt is there for the next panel. */
export function useAutoSubmit(sessionId: string, composer: ComposerController, { submit }: Sender): void {
  const prompt = useStore(state => state.autoSubmitPrompts[sessionId]);
  useEffect(() => {
    if (!prompt) return;
    const { text, model, plan, attachments } = prompt;
    composer.model.setModelOverride(model ?? null);
    composer.setPlanOn(plan ?? false);
    if (attachments?.length) composer.setAttachments(() => attachments);
    const timer = setTimeout(() => {
      useStore.getState().setAutoSubmitPrompt(sessionId, null);
      // The user may have written on already. A prompt that is refused stays in the field, above that.
      const later = composer.fields.input;
      composer.setInput(text);
      void submit(text, attachments);
      if (later) composer.setInput(appendBelow(composer.fields.input, later));
    });
    return () => clearTimeout(timer);
  }, [prompt, sessionId, composer, submit]);
}

export function useSeedPrompt(sessionId: string, composer: ComposerController): void {
  const text = useStore(state => state.seedPrompts[sessionId]);
  useEffect(() => {
    if (text === undefined) return;
    const held = composer.fields.input;
    if (!held.endsWith(text)) composer.setInput(appendBelow(held, text));
    const timer = setTimeout(() => useStore.getState().setSeedPrompt(sessionId, null));
    return () => clearTimeout(timer);
  }, [text, sessionId, composer]);
}

/** Tells of each change of the text that is being written. */
export function useTextChange(composer: ComposerController, tell: () => void): void {
  useEffect(
    () => composer.writing.subscribe(({ input }, before) => input === before.input || tell()),
    [composer, tell],
  );
}

/** PageUp and PageDown read back in the transcript, unless the text that is being written has pages of its own. */
export function usePaging({ inputRef }: ComposerController, scroll: { scroller: HTMLElement | null }): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, shiftKey, ctrlKey, metaKey, altKey } = event;
      const step = { PageUp: -1, PageDown: 1 }[key];
      const [field, { scroller }] = [inputRef.current, scroll];
      if (!step || !field || !scroller || event.target !== field) return;
      if (shiftKey || ctrlKey || metaKey || altKey || event.defaultPrevented) return;
      if (field.scrollHeight > field.clientHeight + 1) return;
      event.preventDefault();
      // It then counts as the reader's own scrolling.
      scroller.dispatchEvent(new KeyboardEvent('keydown', { key }));
      scroller.scrollBy({ top: step * scroller.clientHeight * PAGE_SHARE });
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [inputRef, scroll]);
}

export function useComposerEvents(sessionId: string, composer: ComposerController, { submit }: Sender): void {
  const isOwn = (detail: { sessionId: string }) => detail?.sessionId === sessionId;
  usePageEvent('brelo-run-clear', detail => {
    // What the user has been writing stays where it is.
    if (isOwn(detail)) void submit('/clear', []);
  });
  usePageEvent('brelo-forge-comment', detail => {
    if (!isOwn(detail) || !detail.text) return;
    const { input } = composer.fields;
    composer.setInput(input ? `${input}\n${detail.text}` : detail.text);
    composer.focusInput();
  });
  usePageEvent('brelo-attach-files', detail => {
    if (isOwn(detail) && detail.files.length > 0) composer.addDroppedFiles(detail.files);
  });
}

/** The last lines of a page stay in sight on the next. */
const PAGE_SHARE = 0.9;

/** So long the first sight of a session waits for what it asks: a card that comes later pushes the text away. */
const ASKED_MAX_WAIT_MS = 300;

/**
 * When the chat comes on screen, it reads what the agent asks now and lets the user write at once. Returns whether
 * there is enough to show.
 */
export function useActivation(
  { stream, composer }: ChatParts,
  isActive: boolean,
  hasMessages: boolean,
): boolean {
  const [knowsAsked, setKnowsAsked] = useState(false);
  useEffect(() => {
    if (!isActive) return;
    dismissFailure(stream.sessionId);
    const know = () => setKnowsAsked(true);
    void stream.showFirstSight().then(isShown => isShown && know());
    void Promise.all([stream.refreshPermissions(), stream.refreshQuestions()]).then(know);
    const timer = setTimeout(know, ASKED_MAX_WAIT_MS);
    return () => {
      clearTimeout(timer);
      useStore.getState().setSystemNotice(null);
    };
  }, [stream, isActive]);
  const isLoaded = hasMessages && knowsAsked;
  useFocusOnArrival(composer, isActive && isLoaded);
  return isLoaded;
}

/** The field takes the focus some frames after its chat has come into sight, or with the first key that is sooner. */
export function useFocusOnArrival(composer: ComposerController, isShown: boolean): void {
  const isDue = useRef(true);
  const takeFocus = useEffectEvent(() => {
    isDue.current = false;
    if (!isSomebodyWriting()) composer.focusInput();
  });

  useEffect(() => {
    if (!isShown) return;
    let frame = 0;
    const focusSoon = () => {
      isDue.current = true;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => takeFocus());
    };
    focusSoon();
    // A jump may lead to the session that shows already.
    const stops = [
      useStore.subscribe(({ navSeq }, before) => navSeq === before.navSeq || focusSoon()),
      onPageEvent('brelo-scroll-to-message', focusSoon),
    ];
    return () => {
      isDue.current = true;
      cancelAnimationFrame(frame);
      for (const stop of stops) stop();
    };
  }, [isShown]);

  useEffect(() => {
    // Such a key is still aimed at the field of the chat that was left, where Escape would stop the wrong turn.
    const redirect = (event: KeyboardEvent) => {
      const field = composer.inputRef.current;
      if (!isDue.current || !field || field === event.target || field.closest('[hidden]')) return;
      takeFocus();
      if (document.activeElement !== field) return;
      event.stopImmediatePropagation();
      if (!field.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
    };
    window.addEventListener('keydown', redirect, true);
    return () => window.removeEventListener('keydown', redirect, true);
  }, [composer]);
}

/** Every mounted chat listens, so that all of them show their reasoning, or none. */
export function useThinkingKey(toggle: () => void): void {
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key.toLowerCase() !== 'o' || !event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    if (!event.repeat) toggle();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => onKey(event);
    window.addEventListener('keydown', listen);
    return () => window.removeEventListener('keydown', listen);
  }, []);
}
