/** What the editor and the two dialogs that move work between chats and routines are made of. */
import {
  CalendarClock,
  Check,
  ChevronDown,
  ChevronRight,
  Folder,
  type LucideIcon,
  Play,
  X,
} from 'lucide-react';
import { type ReactNode, type Ref, useState } from 'react';
import { FolderPickerModal } from '../../files/folder-picker.tsx';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Modal } from '../../foundation/kit/dialogs.tsx';
import { INPUT_BASE, LABEL_CLS, META_CLS } from '../../foundation/kit/form.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { RoutineGlyph } from '../pieces.tsx';
import { tildePath } from '../wording.ts';
import styles from './dialog.module.css';

interface DialogButton {
  busy: boolean;
  disabled: boolean;
  onClick: () => void;
}

interface RoutineModalProps {
  open: boolean;
  title: string;
  icon?: LucideIcon;
  /** Also by Escape or a click beside it, which may be a slip: what was written stays. */
  onClose: () => void;
  /** Throws away what was written, too. */
  onCancel?: () => void;
  confirm: DialogButton & { label: string };
  testRun?: DialogButton;
  children: ReactNode;
}

/** A busy button keeps the focus, so that the keyboard is still in the dialog after a failure. */
const buttonProps = ({ busy, disabled, onClick }: DialogButton) => ({
  ariaDisabled: busy,
  disabled,
  onClick,
});

/** The first field of one line. In a dialog without one the title has the focus. */
const focusName = (body: HTMLElement | null) =>
  takeFocus(body?.querySelector<HTMLElement>('input[type="text"]') ?? null);

export function RoutineModal({
  open,
  title,
  icon: Icon = CalendarClock,
  onClose,
  onCancel = onClose,
  confirm,
  testRun,
  children,
}: RoutineModalProps) {
  return (
    <Modal open={open} size="lg" tall padded={false} label={title} onDismiss={onClose}>
      <div className={styles.header}>
        <Icon size={16} />
        <h2 tabIndex={-1}>{title}</h2>
        <IconButton label="Close" icon={<X />} onClick={onClose} />
      </div>
      <div ref={focusName} className={styles.body}>
        {children}
      </div>
      <div className={styles.footer} aria-busy={confirm.busy || testRun?.busy}>
        {testRun && (
          <Button tone="default" hook={styles.testRun} {...buttonProps(testRun)}>
            <Play size={16} />
            Test run now
          </Button>
        )}
        <Button tone="ghost" onClick={onCancel}>
          Cancel
        </Button>
        <Button tone="primary" {...buttonProps(confirm)}>
          {confirm.label}
        </Button>
      </div>
    </Modal>
  );
}

interface LabelledBlockProps {
  label: string;
  /** The id of the field that the label names. */
  htmlFor?: string;
  help?: ReactNode;
  /** Takes the help's place. */
  error?: string | null;
  children: ReactNode;
}

export function LabelledBlock({ label, htmlFor, help, error, children }: LabelledBlockProps) {
  const Label = htmlFor ? 'label' : 'span';
  return (
    <div className={styles.block}>
      <Label className={LABEL_CLS} htmlFor={htmlFor}>
        {label}
      </Label>
      {children}
      {error ? <ErrorLine message={error} /> : help && <p className={META_CLS}>{help}</p>}
    </div>
  );
}

export const SideBySide = ({ children }: { children: ReactNode }) => (
  <div className={styles.sides}>{children}</div>
);

/** For what looks like a field and holds an icon and a text. */
export const FIELD_LIKE = classes(INPUT_BASE, styles.fieldLike);

interface PickerButtonProps {
  label: string;
  icon: LucideIcon;
  text: string;
  mono?: boolean;
  onClick: () => void;
  buttonRef?: Ref<HTMLButtonElement>;
}

export function PickerButton({ label, icon: Icon, text, mono, onClick, buttonRef }: PickerButtonProps) {
  const Text = mono ? 'code' : 'span';
  return (
    <button
      type="button"
      ref={buttonRef}
      className={FIELD_LIKE}
      title={text}
      aria-label={`${label}: ${text}`}
      aria-haspopup="dialog"
      onClick={onClick}
    >
      <Icon size={14} />
      <Text>{text}</Text>
      <ChevronDown size={12} />
    </button>
  );
}

interface FolderButtonProps {
  folder: string;
  placeholder: string;
  onChange: (folder: string) => void;
}

export function FolderButton({ folder, placeholder, onChange }: FolderButtonProps) {
  const [isPicking, setPicking] = useState(false);
  return (
    <>
      <PickerButton
        label="Folder"
        icon={Folder}
        text={tildePath(folder) || placeholder}
        mono
        onClick={() => setPicking(true)}
      />
      <FolderPickerModal
        open={isPicking}
        initialPath={folder || '~'}
        onSelect={chosen => {
          setPicking(false);
          onChange(chosen);
        }}
        onCancel={() => setPicking(false)}
      />
    </>
  );
}

export const CheckLine = ({ children }: { children: ReactNode }) => (
  <div className={styles.check}>
    <Check size={14} />
    <p>{children}</p>
  </div>
);

interface MoveStripProps {
  icon: LucideIcon;
  name: string;
  /** How it runs today, and how it will. */
  from: string;
  to: string;
}

export const MoveStrip = ({ icon, name, from, to }: MoveStripProps) => (
  <div className={styles.strip}>
    <RoutineGlyph icon={icon} />
    <p>
      <b title={name}>{name}</b>
      <small className={styles.from} title={from}>
        {from}
      </small>
    </p>
    <small className={styles.to}>
      <ChevronRight size={12} />
      {to}
    </small>
  </div>
);
