/*
 * Asks what should become of uncommitted changes in a worktree before it is closed. Whether there
 * is a question decides if the modal is open, by way of useQuiet. The two answers are 'keep' and
 * 'remove'; the Cancel button and dismissing the modal both end in onCancel, with no answer given.
 */
import type { CloseRequest, DirtyWorktreeQuestion } from '../../shared/box-calls.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { Modal, Question } from '../foundation/kit/dialogs.tsx';
import { useQuiet } from '../foundation/kit/use-quiet.ts';

interface DirtyWorktreeDialogProps {
  /** The box has found work that was never committed. Nothing asks nothing. */
  question: DirtyWorktreeQuestion | null | undefined;
  onAnswer: (answer: NonNullable<CloseRequest['dirtyWorktree']>) => void;
  onCancel: () => void;
}

/**
 * The body has its own check on the question, since its title and labels can't be read from null.
 */
export const DirtyWorktreeDialog = ({ question, onAnswer, onCancel }: DirtyWorktreeDialogProps) => (
  <Modal
    size="sm"
    open={useQuiet(Boolean(question), true)}
    label="Uncommitted changes in this worktree"
    onDismiss={onCancel}
  >
    {question && (
      <Question title={question.title} body={question.body}>
        <Button tone="ghost" onClick={onCancel}>
          Cancel
        </Button>
        <Button tone="default" onClick={() => onAnswer('keep')}>
          {question.keepLabel}
        </Button>
        <Button tone="danger" onClick={() => onAnswer('remove')}>
          {question.removeLabel}
        </Button>
      </Question>
    )}
  </Modal>
);
