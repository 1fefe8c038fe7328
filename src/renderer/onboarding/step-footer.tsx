/*
 * Lays out a step's Back and onward buttons; the step itself decides where each leads and when the
 * user may go on.
 */
import { ArrowRight, ChevronLeft } from 'lucide-react';
import { Button } from '../foundation/kit/buttons.tsx';
import styles from './step-footer.module.css';

interface StepFooterProps {
  onBack: () => void;
  onContinue: () => void;
  continueLabel?: string;
  /**
   * Holds up only the way on; Back stays usable, so an unfinished step can still be left.
   */
  continueDisabled?: boolean;
}

/** The way on from a step, and back. */
export const StepFooter = ({
  onBack,
  onContinue,
  continueLabel = 'Continue',
  continueDisabled = false,
}: StepFooterProps) => (
  <footer className={styles.footer}>
    <Button tone="ghost" onClick={onBack}>
      <ChevronLeft size={16} aria-hidden="true" />
      Back
    </Button>
    <Button tone="primary" disabled={continueDisabled} onClick={onContinue}>
      {continueLabel}
      <ArrowRight size={16} aria-hidden="true" />
    </Button>
  </footer>
);
