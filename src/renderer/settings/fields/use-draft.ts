import { type ChangeEvent, type FocusEvent, type KeyboardEvent, useRef, useState } from 'react';
import { MODAL, STAYS } from '../../foundation/kit/focus-trap.ts';
import { LEFT_BY_CLICK } from '../../foundation/kit/keys-after-click.ts';
import { ownEscape } from '../../seats/pieces.tsx';

type TextInput = HTMLInputElement | HTMLTextAreaElement;

/** Whoever goes to another window, or to a palette above this one's dialogs, may come back with the rest. */
function isLeft({ target, relatedTarget }: FocusEvent): boolean {
  const modal = relatedTarget?.closest(MODAL);
  return target !== document.activeElement && (!modal || modal.contains(target));
}

interface DraftOptions {
  /** A text that it doesn't accept stays in the field and is not saved. */
  accepts?: (text: string) => boolean;
}

/**
 * A text that is saved when its field is left, or by Enter in a single line. Escape takes back what has been typed, and
 * no key leads elsewhere until then: half a credential must not take a whole one's place. Until something is typed the
 * field follows `value`. `commit` shows the text in `value` at once.
 */
export function useDraft(
  value: string,
  commit: (text: string) => Promise<boolean>,
  { accepts }: DraftOptions = {},
) {
  const [draft, setDraft] = useState<string | null>(null);
  const [status, setStatus] = useState<'saving' | 'saved' | null>(null);
  const typed = useRef<string | null>(null);
  const commits = useRef(0);

  async function leave(): Promise<void> {
    const text = typed.current;
    if (text === null || accepts?.(text) === false) return;
    typed.current = null;
    setDraft(null);
    if (text === value) return;
    const own = ++commits.current;
    setStatus('saving');
    const saved = await commit(text);
    if (own === commits.current) setStatus(saved && typed.current === null ? 'saved' : null);
  }

  function onChange({ target }: ChangeEvent<TextInput>): void {
    typed.current = target.value;
    setDraft(target.value);
    setStatus(held => (held === 'saved' ? null : held));
  }

  const takingBack = ownEscape(() => {
    typed.current = null;
    setDraft(null);
  });

  const isUnsaved = draft !== null && draft !== value;

  function onKeyDown(event: KeyboardEvent<TextInput>): void {
    if (event.key === 'Enter' && event.currentTarget instanceof HTMLInputElement) void leave();
    else if (isUnsaved) takingBack.onKeyDown(event);
  }

  return {
    status,
    input: {
      ...LEFT_BY_CLICK,
      ...(isUnsaved && takingBack),
      ...(isUnsaved && accepts?.(draft) !== false && STAYS),
      value: draft ?? value,
      onChange,
      onKeyDown,
      onBlur: (event: FocusEvent) => void (isLeft(event) && leave()),
    },
  };
}
