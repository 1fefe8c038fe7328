import type { Ref } from 'react';
import styles from './radio-card.module.css';

interface RadioCardProps {
  selected: boolean;
  title: string;
  sub: string;
  onSelect: () => void;
  buttonRef?: Ref<HTMLButtonElement>;
}

/** One of a few choices that each need a sentence. They stand in a `radiogroup`. */
export const RadioCard = ({ selected, title, sub, onSelect, buttonRef }: RadioCardProps) => (
  // biome-ignore lint/a11y/useSemanticElements: choosing the chosen card again may open a menu, which a radio button wouldn't tell.
  <button
    type="button"
    role="radio"
    ref={buttonRef}
    className={styles.radioCard}
    aria-checked={selected}
    onClick={onSelect}
  >
    <b>{title}</b>
    <small>{sub}</small>
  </button>
);
