/*
 * Searches a terminal's output through xterm's search addon, with the query as its only state.
 * Typing searches at once, while Enter and the arrow buttons step from match to match. Keys are
 * heard on the wrapper, so Escape closes the bar from its buttons too.
 */
import type { SearchAddon } from '@xterm/addon-search';
import { ChevronLeft, ChevronRight, X } from 'lucide-react';
import { type KeyboardEvent, type Ref, useState } from 'react';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { INPUT_BASE } from '../../foundation/kit/form.tsx';
import { PRESSES_REPEAT } from '../../foundation/kit/stray-presses.ts';
import styles from './terminal.module.css';

interface FindBarProps {
  search: SearchAddon;
  inputRef: Ref<HTMLInputElement>;
  onClose: () => void;
}

export function FindBar({ search, inputRef, onClose }: FindBarProps) {
  const [query, setQuery] = useState('');
  const next = () => query && search.findNext(query);
  const previous = () => query && search.findPrevious(query);

  const onKeyDown = (event: KeyboardEvent) => {
    // Enter on a button has to stay that button's press: taken here, it would step on even from
    // Close.
    const stepsOn = event.key === 'Enter' && event.target instanceof HTMLInputElement;
    // While an input method composes, both keys belong to it.
    if (event.nativeEvent.isComposing || !(stepsOn || event.key === 'Escape')) return;
    event.preventDefault();
    if (!stepsOn) onClose();
    else if (event.shiftKey) previous();
    else next();
  };

  return (
    <search className={styles.find} onKeyDown={onKeyDown}>
      <input
        ref={inputRef}
        className={classes(INPUT_BASE, styles.query)}
        value={query}
        placeholder="Find…"
        aria-label="Find"
        {...PRESSES_REPEAT}
        spellCheck={false}
        onChange={({ target: { value } }) => {
          setQuery(value);
          // Incremental lets the match grow where it is: going from "ab" to "abc" doesn't skip to
          // a later one.
          if (value) search.findNext(value, { incremental: true });
        }}
      />
      <IconButton label="Previous (Shift+Enter)" icon={<ChevronLeft size={14} />} onClick={previous} />
      <IconButton label="Next (Enter)" icon={<ChevronRight size={14} />} onClick={next} />
      <IconButton label="Close (Esc)" icon={<X size={14} />} onClick={onClose} />
    </search>
  );
}
