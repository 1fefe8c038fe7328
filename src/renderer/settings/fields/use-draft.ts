import { type ChangeEvent, useLayoutEffect, useRef, useState } from 'react';

interface DraftOptions {
  /** A text that it doesn't accept stays in the field and is not saved. */
  accepts?: (text: string) => boolean;
}

/**
 * A text that is saved when its field is left, also by vanishing: a field that is taken from the page reports no
 * blur. Until something is typed the field follows `value`. `commit` shows the text in `value` at once.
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

  const latest = useRef(leave);
  useLayoutEffect(() => {
    latest.current = leave;
  });
  useLayoutEffect(() => () => void latest.current(), []);

  function onChange({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>): void {
    typed.current = target.value;
    setDraft(target.value);
    setStatus(held => (held === 'saved' ? null : held));
  }

  return { status, input: { value: draft ?? value, onChange, onBlur: leave } };
}
