/** What a successor shows of the sessions before it. */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { memo, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { MeasureColumn } from '../../foundation/kit/layout.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { renderMarkdown } from '../../transcript/text/markdown.tsx';
import styles from './afterwards.module.css';

const DELETED = 'This session was deleted.';

export const CarriedContextBlock = memo(function CarriedContextBlock({ preamble }: { preamble: string }) {
  const [isOpen, setOpen] = useState(false);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <MeasureColumn>
      <div className={styles.carried}>
        <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <Chevron size={12} />
          Carried-over context — sent with the next message.
        </button>
        {isOpen && <div className={styles.preamble}>{renderMarkdown(preamble)}</div>}
      </div>
    </MeasureColumn>
  );
});

interface PreviousSessionBarProps {
  label: string;
  deleted?: boolean;
  isActive: boolean;
  onBack: () => void;
}

/** In the composer's place, and with its focus. */
export function PreviousSessionBar({ label, deleted, isActive, onBack }: PreviousSessionBarProps) {
  const button = useRef<HTMLButtonElement>(null);
  const back = useEffectEvent(onBack);
  useEffect(() => {
    if (!isActive) return;
    if (document.activeElement === document.body) button.current?.focus();
    // A jump after which this chat still shows was meant for its current session.
    let frame = 0;
    const stop = useStore.subscribe(({ navSeq }, before) => {
      if (navSeq !== before.navSeq) frame = requestAnimationFrame(() => back());
    });
    return () => {
      stop();
      cancelAnimationFrame(frame);
    };
  }, [isActive]);
  return (
    <MeasureColumn>
      <div className={styles.bar}>
        <p title={label}>{deleted ? DELETED : `Viewing a previous session — ${label} (read-only)`}</p>
        <Button tone="primary" buttonRef={button} onClick={onBack}>
          Back to current
        </Button>
      </div>
    </MeasureColumn>
  );
}

const DeletedSessionNotice = () => <p className={styles.notice}>{DELETED}</p>;

/** A previous session without a transcript to show: deleted, or as the children say. The way back is there. */
export const UnshownSession = ({ children, ...bar }: PreviousSessionBarProps & { children?: ReactNode }) => (
  <div className={styles.unshown}>
    {bar.deleted ? <DeletedSessionNotice /> : children}
    <PreviousSessionBar {...bar} />
  </div>
);
