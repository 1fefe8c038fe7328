/** Small views that the seat table, the sign-ins and the accounts card all draw. */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type FormEvent, type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { Button } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { Pill } from '../foundation/kit/labels.tsx';
import { takeFocus } from '../foundation/kit/take-focus.ts';
import looks from './looks.module.css';

/**
 * For a view that a button has opened. Its element takes the focus, and gives it back to the button if the view closes
 * while it has it.
 */
export function useBorrowedFocus<T extends HTMLElement>() {
  const element = useRef<T>(null);
  useEffect(() => {
    const opener = document.activeElement as HTMLElement | null;
    takeFocus(element.current);
    return () => {
      if (document.activeElement === document.body) opener?.focus({ preventScroll: true });
    };
  }, []);
  return element;
}

/** For a form whose fields are disabled while it works: the focus waits on its button. */
export const submitBy = (act: () => unknown) => (event: FormEvent) => {
  event.preventDefault();
  (event.nativeEvent as SubmitEvent).submitter?.focus();
  act();
};

/** Pass it as a `ref`: it scrolls to an error that appears far from the control that caused it. */
export const bringIntoView = (element: HTMLElement | null): void =>
  void element?.scrollIntoView({ block: 'nearest' });

/** Props for a view that Escape closes, while the dialog or the menu around it stays open. */
export const ownEscape = (leave: () => void) => ({
  'data-esc-owned': '',
  onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    leave();
  },
});

interface FoldProps {
  open: boolean;
  onToggle: (open: boolean) => void;
  /** For an aside. */
  faint?: boolean;
  children: ReactNode;
}

export const Fold = ({ open, onToggle, faint, children }: FoldProps) => (
  <button
    type="button"
    className={classes(looks.fold, faint ? looks.help : classes(looks.muted, looks.medium))}
    aria-expanded={open}
    onClick={() => onToggle(!open)}
  >
    {open ? <ChevronDown size={12} aria-hidden /> : <ChevronRight size={12} aria-hidden />}
    {children}
  </button>
);

/** A neutral pill that shows its shape. */
export const PlainPill = ({ title, children }: { title?: string; children: ReactNode }) => (
  <span className={looks.plainPill} title={title}>
    <Pill tone="neutral">{children}</Pill>
  </span>
);

export interface Outcome {
  ok: boolean;
  text: string;
}

export const OutcomeLine = ({ ok, text }: Outcome) => (
  <p role={ok ? 'status' : 'alert'} className={classes(looks.help, ok ? looks.ok : looks.danger)}>
    {text}
  </p>
);

interface QuestionInPlaceProps {
  text: string;
  label: string;
  cancelLabel?: string;
  tone: 'primary' | 'danger';
  /** The answer is on its way to the box. */
  busy?: boolean;
  /** Another answer is on its way, so this one has to wait. */
  blocked?: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

/** A question that appears below its subject. "Cancel" has the focus. */
export function QuestionInPlace({
  text,
  label,
  cancelLabel = 'Cancel',
  tone,
  busy,
  blocked,
  onConfirm,
  onCancel,
}: QuestionInPlaceProps) {
  const cancel = useBorrowedFocus<HTMLButtonElement>();
  return (
    <div role="alert" className={looks.question} {...ownEscape(onCancel)}>
      <p>{text}</p>
      <Button tone={tone} size="sm" ariaDisabled={busy || blocked} onClick={onConfirm}>
        {busy ? '…' : label}
      </Button>
      <Button tone="ghost" size="sm" ariaDisabled={busy} buttonRef={cancel} onClick={onCancel}>
        {cancelLabel}
      </Button>
    </div>
  );
}
