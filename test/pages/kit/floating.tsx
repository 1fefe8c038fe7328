/** What covers a window or floats in it. The sheet shows each in a small window of its own. */
import { ArrowLeftRight, Link } from 'lucide-react';
import { type ComponentType, useRef, useState } from 'react';
import { Button } from '../../../src/renderer/foundation/kit/buttons.tsx';
import { ConfirmModal } from '../../../src/renderer/foundation/kit/dialogs.tsx';
import {
  Dropdown,
  MenuHeading,
  MenuItem,
  MenuOption,
  MenuSearch,
} from '../../../src/renderer/foundation/kit/menu.tsx';
import { PaletteRow, PaletteShell } from '../../../src/renderer/foundation/kit/palette-shell.tsx';
import { Popover } from '../../../src/renderer/foundation/kit/popover.tsx';
import { Bar } from '../../../src/renderer/foundation/kit/progress.tsx';
import styles from './kit.module.css';

const stay = () => {};

function Menus() {
  const menu = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  return (
    <>
      <div ref={menu} style={{ position: 'absolute', top: 4, left: 8 }} />
      <Dropdown open onClose={stay} anchorRef={menu} align="start">
        <MenuHeading>Mode</MenuHeading>
        <MenuItem variant="active" trailing="✓">
          Chat
        </MenuItem>
        <span data-state="hover">
          <MenuItem>Terminal</MenuItem>
        </span>
        <hr />
        <MenuItem icon={<Link />}>Copy path</MenuItem>
        <MenuItem icon={<Link />}>Copy relative path</MenuItem>
        <hr />
        <MenuItem variant="danger">Delete session</MenuItem>
      </Dropdown>
      <div ref={list} style={{ position: 'absolute', top: 4, left: 196 }} />
      <Dropdown
        open
        onClose={stay}
        anchorRef={list}
        align="start"
        width="narrow"
        role="listbox"
        search={<MenuSearch placeholder="Search models" aria-label="Search models" />}
      >
        <MenuOption selected label="Default" sub="Let the model decide" />
        <MenuOption active label="Low" sub="Fastest, least reasoning" />
        <MenuOption label="High" sub="Slower, more thorough" />
      </Dropdown>
    </>
  );
}

const LEGEND = [
  { name: 'Fresh input', color: 'var(--ok)', tokens: '6.1k' },
  { name: 'Cache write', color: 'var(--cache-write)', tokens: '8k' },
  { name: 'Cache read', color: 'var(--cache-read)', tokens: '61.9k' },
];

function Context() {
  const anchor = useRef<HTMLDivElement>(null);
  return (
    <>
      <div ref={anchor} style={{ position: 'absolute', top: 4, left: 8 }} />
      <Popover
        open
        onClose={stay}
        anchorRef={anchor}
        align="start"
        ariaLabel="Context usage"
        surfaceClassName={styles.context}
        surfaceStyle={{ width: 340 }}
      >
        <p>
          <b>38%</b>
          <span className={styles.faint}>76k / 200k tokens</span>
        </p>
        <Bar
          parts={[
            { share: 0.31, color: 'var(--cache-read)' },
            { share: 0.04, color: 'var(--cache-write)' },
            { share: 0.03, color: 'var(--ok)' },
          ]}
        />
        <ul>
          {LEGEND.map(({ name, color, tokens }) => (
            <li key={name}>
              <i style={{ background: color }} />
              {name}
              <span>{tokens}</span>
            </li>
          ))}
        </ul>
        <Button tone="default" block>
          <ArrowLeftRight size={14} />
          Hand off
        </Button>
      </Popover>
    </>
  );
}

const Confirm = () => (
  <ConfirmModal
    open
    title="Delete this session?"
    body="“Deploy billing service”, its tmux window and its conversation will be deleted on the server. This can’t be undone."
    confirmLabel="Delete session"
    onConfirm={stay}
    onCancel={stay}
  />
);

const SESSIONS = [
  { name: 'Deploy billing service', project: 'infra' },
  { name: 'Backfill the invoices', project: 'infra' },
  { name: 'Landing page copy', project: 'marketing' },
];

function Palette() {
  const [query, setQuery] = useState('bill');
  const [sel, setSel] = useState(0);
  return (
    <PaletteShell
      label="Command palette"
      placeholder="Search sessions…"
      query={query}
      setQuery={setQuery}
      itemCount={SESSIONS.length}
      sel={sel}
      setSel={setSel}
      onPick={() => false}
      onClose={() => location.reload()}
    >
      {pick =>
        SESSIONS.map(({ name, project }, index) => (
          <PaletteRow
            key={name}
            selected={index === sel}
            onPoint={() => setSel(index)}
            onPick={() => pick(index)}
          >
            {name}
            <span className={styles.meta} style={{ marginInlineStart: 'auto' }}>
              {project}
            </span>
          </PaletteRow>
        ))
      }
    </PaletteShell>
  );
}

export const FLOATING: Record<string, ComponentType | undefined> = {
  menus: Menus,
  context: Context,
  confirm: Confirm,
  palette: Palette,
};
