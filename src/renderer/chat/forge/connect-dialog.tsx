/*
 * Shows the GitHub connect panel in a modal; a successful connection first closes the modal and
 * then tells the caller, while cancelling or dismissing just closes it.
 */
import { Modal } from '../../foundation/kit/dialogs.tsx';
import { ConnectGithubPanel } from '../../new-session/github/connect-github-panel.tsx';

interface ConnectDialogProps {
  open: boolean;
  onClose: () => void;
  onConnected: () => void;
}

export const ConnectDialog = ({ open, onClose, onConnected }: ConnectDialogProps) => (
  <Modal size="sm" padded={false} label="Connect GitHub" open={open} onDismiss={onClose} stays>
    <ConnectGithubPanel
      onCancel={onClose}
      onConnected={() => {
        onClose();
        onConnected();
      }}
    />
  </Modal>
);
