import { ChevronDown } from 'lucide-react';
import { classes } from './classes.ts';
import { INPUT_BASE } from './form.tsx';
import styles from './select.module.css';

interface SelectProps<Value extends string> {
  /** Its accessible name. */
  label: string;
  title?: string;
  options: readonly { value: Value; label: string }[];
  /** One that isn't among the options shows as no choice. */
  value: Value;
  onChange: (value: Value) => void;
}

/** The system's own list behind a field's face: for plain choices, however many. */
export function Select<Value extends string>({ label, title, options, value, onChange }: SelectProps<Value>) {
  return (
    <div className={styles.frame}>
      <select
        className={classes(INPUT_BASE, styles.select)}
        aria-label={label}
        title={title}
        value={value}
        onChange={event => onChange(event.target.value as Value)}
      >
        {!options.some(option => option.value === value) && <option value={value} hidden />}
        {options.map((option, at) => (
          <option key={at} value={option.value}>
            {option.label}
          </option>
        ))}
      </select>
      <ChevronDown size={12} />
    </div>
  );
}
