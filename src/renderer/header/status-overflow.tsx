/*
 * Draws a button with the number of items left over and a popover that holds them. The controls
 * are the very elements that the header built, so their callbacks still lead back to it. The
 * popover's state lives here and is lost when the bar gets wide enough for everything, as the
 * header then drops this component.
 */
import { Ellipsis } from 'lucide-react';
import { Fragment, useRef, useState } from 'react';
import { Tag } from '../foundation/kit/labels.tsx';
import { Popover } from '../foundation/kit/popover.tsx';
import { countOf } from '../rules/format.ts';
import type { StatusItem } from './status-items.ts';
import styles from './status-overflow.module.css';

/** The items that the header has no room for, working as they do in the bar. */
export function StatusOverflow({ items }: { items: readonly StatusItem[] }) {
  const [open, setOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  // Names both the button and the popover, since a bare "+3" tells a screen reader little.
  const label = countOf(items.length, 'more status item');
  return (
    <>
      <button
        type="button"
        ref={trigger}
        className={styles.trigger}
        title={label}
        aria-label={label}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Tag size="sm" numeric icon={<Ellipsis size={12} />}>
          +{items.length}
        </Tag>
      </button>
      <Popover
        open={open}
        onClose={() => setOpen(false)}
        anchorRef={trigger}
        ariaLabel={label}
        surfaceClassName={styles.items}
      >
        {items.map(({ id, control }) => (
          <Fragment key={id}>{control}</Fragment>
        ))}
      </Popover>
    </>
  );
}
