import { Check, Search } from 'lucide-react';
import {
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useRef,
} from 'react';
import { moveMenuHighlight } from '../../rules/keyboard.ts';
import { classes } from './classes.ts';
import { Kbd } from './labels.tsx';
import styles from './menu.module.css';
import { Popover, type PopoverProps } from './popover.tsx';

interface DropdownProps extends Omit<PopoverProps, 'surfaceClassName' | 'surfaceStyle'> {
  width?: 'menu' | 'wide' | 'narrow';
  /** A `MenuSearch`; it stays in place above the rows, as the header does. */
  search?: ReactNode;
  header?: ReactNode;
  footer?: ReactNode;
}

/** A list box holds nothing but its options: with a search field or a footer it is one piece of a dialog. */
export function Dropdown({
  width = 'menu',
  role = 'menu',
  search,
  header,
  footer,
  children,
  ...popover
}: DropdownProps) {
  const isFramed = role === 'listbox' && Boolean(search || footer);
  return (
    <Popover
      {...popover}
      role={isFramed ? 'dialog' : role}
      surfaceClassName={classes(styles.dropdown, styles[width])}
    >
      {search && <div className={styles.search}>{search}</div>}
      <div className={styles.list} {...(isFramed && { role, 'aria-label': popover.ariaLabel })}>
        {header && <div className={styles.header}>{header}</div>}
        <div className={styles.body}>{children}</div>
      </div>
      {footer && <div className={styles.footer}>{footer}</div>}
    </Popover>
  );
}

export const MenuSearch = (input: ComponentProps<'input'>) => (
  <>
    <Search size={14} />
    <input autoComplete="off" spellCheck={false} {...input} />
    <Kbd>esc</Kbd>
  </>
);

const ROWS = '[role="menuitem"], [role="option"]';

/**
 * For a dropdown without a search field, mounted only while it is open: it takes the focus, and the arrow keys, Home
 * and End go through its rows.
 */
export function useMenuFocus(): Pick<PopoverProps, 'panelRef' | 'onKeyDown'> {
  const panelRef = useRef<HTMLDivElement>(null);
  useEffect(() => panelRef.current?.focus({ preventScroll: true }), []);

  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    const rows = [...event.currentTarget.querySelectorAll<HTMLElement>(ROWS)];
    const at = rows.indexOf(document.activeElement as HTMLElement);
    const next = {
      ArrowDown: moveMenuHighlight(at, 1, rows.length),
      ArrowUp: moveMenuHighlight(at, -1, rows.length),
      Home: 0,
      End: rows.length - 1,
    }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    rows[next]?.focus();
  };
  return { panelRef, onKeyDown };
}

export const MenuHeading = ({ children }: { children?: ReactNode }) => (
  <div className={styles.heading} role="presentation">
    {children}
  </div>
);

interface MenuItemProps {
  variant?: 'normal' | 'danger' | 'active';
  /** "button" where it stands in no menu. */
  role?: 'menuitem' | 'button';
  icon?: ReactNode;
  trailing?: ReactNode;
  onSelect?: () => void;
  tabIndex?: number;
  children?: ReactNode;
}

export const MenuItem = ({
  variant = 'normal',
  role = 'menuitem',
  icon,
  trailing,
  onSelect,
  tabIndex = -1,
  children,
}: MenuItemProps) => (
  <button
    type="button"
    role={role}
    className={classes(styles.item, styles[variant])}
    tabIndex={tabIndex}
    onClick={onSelect}
  >
    {icon}
    <span className={styles.label}>{children}</span>
    {trailing && <span className={styles.trailing}>{trailing}</span>}
  </button>
);

/** For a row's element: whenever the flag turns true, the row scrolls into view by the least movement. */
export function useSelectedIntoView<T extends Element>(selected: boolean): RefObject<T | null> {
  const row = useRef<T>(null);
  useEffect(() => {
    if (selected) row.current?.scrollIntoView?.({ block: 'nearest' });
  }, [selected]);
  return row;
}

interface MenuOptionProps {
  selected?: boolean;
  /** The keyboard's highlight. */
  active?: boolean;
  label: ReactNode;
  sub?: ReactNode;
  trailing?: ReactNode;
  onSelect?: () => void;
  id?: string;
}

export const MenuOption = ({
  selected = false,
  active = false,
  label,
  sub,
  trailing,
  onSelect,
  id,
}: MenuOptionProps) => (
  <button
    type="button"
    role="option"
    ref={useSelectedIntoView<HTMLButtonElement>(active)}
    id={id}
    className={classes(
      styles.option,
      !!sub && styles.two,
      active && styles.highlighted,
      selected && styles.selected,
    )}
    aria-selected={selected}
    onClick={onSelect}
  >
    {selected && <Check size={14} />}
    <span className={styles.name}>{label}</span>
    {trailing && <span className={styles.trailing}>{trailing}</span>}
    {sub && <span className={styles.sub}>{sub}</span>}
  </button>
);
