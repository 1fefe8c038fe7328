import type { KeyboardEvent, ReactNode, Ref } from 'react';
import styles from './radio-card.module.css';

interface RadioCard<Value> {
  value: Value;
  title: string;
  sub: string;
  /** At every press, also on the chosen card; not when an arrow key comes by. */
  onPress?: () => void;
  buttonRef?: Ref<HTMLButtonElement>;
}

interface RadioCardsProps<Value> {
  /** The group's accessible name. */
  label: string;
  options: readonly RadioCard<Value>[];
  value: Value;
  onChange: (value: Value) => void;
  className?: string;
  /** Before the cards. */
  children?: ReactNode;
}

const STEPS: Record<string, number | undefined> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

/** A few choices that each need a sentence. Tab stops at the chosen one, and the arrow keys choose its neighbours. */
export function RadioCards<Value extends string>(props: RadioCardsProps<Value>) {
  const { label, options, value, onChange, className, children } = props;
  const tabStop = options.find(option => option.value === value) ?? options[0];
  const choose = (option: RadioCard<Value>) => option.value !== value && onChange(option.value);

  function step(event: KeyboardEvent<HTMLElement>, from: number): void {
    const by = STEPS[event.key];
    if (!by || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    // A choice may be saved at once: a held key would go round and round.
    if (event.repeat) return;
    const to = (from + by + options.length) % options.length;
    event.currentTarget.parentElement!.querySelectorAll<HTMLElement>('[role="radio"]')[to]!.focus();
    choose(options[to]!);
  }

  return (
    <div role="radiogroup" aria-label={label} className={className}>
      {children}
      {options.map((option, at) => (
        // biome-ignore lint/a11y/useSemanticElements: choosing the chosen card again may open a menu, which a radio button wouldn't tell.
        <button
          key={option.value}
          type="button"
          role="radio"
          ref={option.buttonRef}
          className={styles.radioCard}
          aria-checked={option.value === value}
          tabIndex={option === tabStop ? 0 : -1}
          onKeyDown={event => step(event, at)}
          onClick={() => {
            choose(option);
            option.onPress?.();
          }}
        >
          <b>{option.title}</b>
          <small>{option.sub}</small>
        </button>
      ))}
    </div>
  );
}
