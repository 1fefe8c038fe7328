import { Button } from './buttons.tsx';

interface ConfirmInlineProps {
  label: string;
  busy: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

/** Takes the place of a delete button once it has been pressed. */
export const ConfirmInline = ({ label, busy, onConfirm, onCancel }: ConfirmInlineProps) => (
  <>
    <Button tone="danger" size="sm" disabled={busy} onClick={onConfirm}>
      {busy ? '…' : label}
    </Button>
    <Button tone="ghost" size="sm" disabled={busy} onClick={onCancel}>
      Cancel
    </Button>
  </>
);
