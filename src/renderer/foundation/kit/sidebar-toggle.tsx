/** Hides and shows the sidebar. While it is hidden, the header at the window's top edge carries the button. */
import { PanelLeft } from 'lucide-react';
import { MOD_KEY } from '../platform.ts';
import { toggleSidebarHidden, useSidebarHidden } from '../sidebar-hidden.ts';
import { IconButton } from './buttons.tsx';
import styles from './sidebar-toggle.module.css';

export function SidebarToggleButton({ hidden }: { hidden: boolean }) {
  const label = hidden ? 'Show sidebar' : 'Hide sidebar';
  return (
    <IconButton
      label={label}
      title={`${label} (${MOD_KEY}B)`}
      icon={<PanelLeft size={16} />}
      hook="brelo-sidebar-toggle"
      onClick={toggleSidebarHidden}
    />
  );
}

export function SidebarRevealButton() {
  return useSidebarHidden() ? (
    <span className={styles.reveal}>
      <SidebarToggleButton hidden />
    </span>
  ) : null;
}
