/** What can be done with a session, behind the dots at the end of its header. */
import { Ellipsis } from 'lucide-react';
import { type RefObject, useRef, useState } from 'react';
import { IconButton } from '../foundation/kit/buttons.tsx';
import { Dropdown, MenuHeading, MenuItem, useMenuFocus } from '../foundation/kit/menu.tsx';
import type { SessionMode } from '../foundation/preferences.ts';

/**
 * Only 'branched-from' gets a prefix: with the title "Login" it reads "Branched from Login", any
 * other kind just "Login". An empty title counts as a missing one.
 */
function previousEntryLabel({ title, kind }: { title?: string; kind?: unknown }): string {
  const name = title || 'Untitled session';
  return kind === 'branched-from' ? `Branched from ${name}` : name;
}

/** A session before this one in a chain of handoffs. */
export interface PreviousSession {
  id: string;
  kind: 'previous' | 'branched-from';
  at?: number;
  title?: string;
}

/**
 * The menu carries out nothing itself; each choice ends in one of these callbacks.
 */
export interface SessionMenuProps {
  mode: SessionMode;
  /** Without it the session is only a chat. */
  onModeChange?: (mode: SessionMode) => void;
  /** The agents that the box can run in a terminal. */
  availableLaunchers?: readonly { id: string; label: string }[];
  onFork: () => void;
  onCompact: () => void;
  /**
   * Only asks: the header answers with a confirm dialog. The same goes for `onRequestDelete`.
   */
  onRequestClear: () => void;
  onRequestDelete: () => void;
  previous?: readonly PreviousSession[];
  /**
   * Without it the previous sessions aren't listed, even if there are some.
   */
  onOpenPrevious?: (sessionId: string) => void;
}

/**
 * Mounts the list of actions only while it is open, so its focus handling starts afresh each time.
 */
export function SessionMenu(actions: SessionMenuProps) {
  const [open, setOpen] = useState(false);
  // The dropdown is anchored to this button.
  const trigger = useRef<HTMLButtonElement>(null);
  return (
    <>
      <IconButton
        label="Session actions"
        icon={<Ellipsis size={16} />}
        buttonRef={trigger}
        ariaHaspopup="menu"
        ariaExpanded={open}
        onClick={() => setOpen(!open)}
      />
      {open && <Actions {...actions} anchorRef={trigger} onClose={() => setOpen(false)} />}
    </>
  );
}

interface ActionsProps extends SessionMenuProps {
  anchorRef: RefObject<HTMLElement | null>;
  onClose: () => void;
}

/**
 * The two lists default to empty, so their sections vanish when the header passes none. The
 * remaining callbacks are gathered in `on`.
 */
function Actions({ anchorRef, onClose, mode, availableLaunchers = [], previous = [], ...on }: ActionsProps) {
  // Closes the menu before it acts, so that a choice which opens a dialog doesn't leave the menu
  // standing beside it.
  const select = (act: () => void) => () => {
    onClose();
    act();
  };
  // Taken out as constants so that the check on `onOpenPrevious` still counts for the type checker
  // inside the items' callbacks. On a property of `on` it would be lost there.
  const { onModeChange, onOpenPrevious } = on;
  // The tick needs an exact match with `mode`. A launcher with the id "x" is therefore the mode
  // "tui:x", both when compared and when chosen.
  const modeItem = (itsMode: SessionMode, label: string) => (
    <MenuItem
      key={itsMode}
      variant={itsMode === mode ? 'active' : 'normal'}
      trailing={itsMode === mode && '✓'}
      onSelect={select(() => onModeChange?.(itsMode))}
    >
      {label}
    </MenuItem>
  );

  return (
    <Dropdown open onClose={onClose} anchorRef={anchorRef} {...useMenuFocus()}>
      {onModeChange && (
        <>
          <MenuHeading>Mode</MenuHeading>
          {modeItem('chat', 'Chat')}
          {modeItem('terminal', 'Terminal')}
          {availableLaunchers.length > 0 && <MenuHeading>AI-CLI</MenuHeading>}
          {availableLaunchers.map(({ id, label }) => modeItem(`tui:${id}`, label))}
          <hr />
        </>
      )}
      <MenuItem onSelect={select(on.onFork)}>Fork session</MenuItem>
      <MenuItem onSelect={select(on.onCompact)}>Compact context</MenuItem>
      <MenuItem onSelect={select(on.onRequestClear)}>Clear session</MenuItem>
      {previous.length > 0 && onOpenPrevious && (
        <>
          <hr />
          <MenuHeading>Previous sessions</MenuHeading>
          {previous.map(entry => (
            <MenuItem key={entry.id} onSelect={select(() => onOpenPrevious(entry.id))}>
              <span title={previousEntryLabel(entry)}>{previousEntryLabel(entry)}</span>
            </MenuItem>
          ))}
        </>
      )}
      <hr />
      <MenuItem variant="danger" onSelect={select(on.onRequestDelete)}>
        Delete session
      </MenuItem>
    </Dropdown>
  );
}
