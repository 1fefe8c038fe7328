import type { RefObject } from 'react';
import { Dropdown, MenuHeading, MenuOption, useMenuFocus } from '../../foundation/kit/menu.tsx';

interface ChoiceMenuProps {
  /** The list's accessible name. */
  label: string;
  anchorRef: RefObject<HTMLElement | null>;
  options: { label: string; sub: string; selected: boolean; onSelect?: () => void }[];
  /** Stands where there are no options. */
  empty?: string;
  onClose: () => void;
}

/** A wide list to pick one thing from. Mount it only while it is open. */
export const ChoiceMenu = ({ label, anchorRef, options, empty, onClose }: ChoiceMenuProps) => (
  <Dropdown
    open
    role="listbox"
    ariaLabel={label}
    width="wide"
    align="start"
    anchorRef={anchorRef}
    onClose={onClose}
    {...useMenuFocus()}
  >
    {options.length === 0 && <MenuHeading>{empty}</MenuHeading>}
    {options.map(({ onSelect, ...option }, at) => (
      <MenuOption
        key={at}
        {...option}
        onSelect={() => {
          onClose();
          onSelect?.();
        }}
      />
    ))}
  </Dropdown>
);
