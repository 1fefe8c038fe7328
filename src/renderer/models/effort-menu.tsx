/*
 * Offers a model's effort variants in a narrow list above its anchor, with a "Default" on top that
 * stands for no variant. A choice is reported first and the menu closed right after, so the owner
 * keeps both the selection and the open state.
 */
import type { RefObject } from 'react';
import { Dropdown, MenuOption, useMenuFocus } from '../foundation/kit/menu.tsx';
import { titleCase } from '../rules/format.ts';

/**
 * Looked up by the id in lower case; an id that isn't here simply gets no second line.
 */
const HINTS = new Map([
  ['low', 'Fastest, least reasoning'],
  ['high', 'Slower, more thorough'],
]);

interface EffortMenuProps {
  anchorRef: RefObject<HTMLElement | null>;
  variants: readonly { id: string }[];
  selected: string | null;
  /** Null leaves it to the model. */
  onSelect: (variant: string | null) => void;
  onClose: () => void;
}

export function EffortMenu({ anchorRef, variants, selected, onSelect, onClose }: EffortMenuProps) {
  // Returns the handler instead of running it, so each option carries its own variant.
  const pick = (variant: string | null) => () => {
    onSelect(variant);
    onClose();
  };
  return (
    <Dropdown
      open
      onClose={onClose}
      anchorRef={anchorRef}
      placement="above"
      align="end"
      width="narrow"
      role="listbox"
      ariaLabel="Effort"
      {...useMenuFocus()}
    >
      <MenuOption selected={!selected} label="Default" sub="Let the model decide" onSelect={pick(null)} />
      {variants.map(({ id }) => (
        <MenuOption
          key={id}
          selected={id === selected}
          label={titleCase(id)}
          sub={HINTS.get(id.toLowerCase())}
          onSelect={pick(id)}
        />
      ))}
    </Dropdown>
  );
}
