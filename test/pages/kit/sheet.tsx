import { ChevronDown, Copy, DraftingCompass, GitBranch, Layers, Search, Sparkle, Zap } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import {
  BANNER_BTN,
  Button,
  type ButtonTone,
  IconButton,
  SplitButton,
} from '../../../src/renderer/foundation/kit/buttons.tsx';
import { Chip, ChipGroup, SplitChip } from '../../../src/renderer/foundation/kit/chips.tsx';
import { classes } from '../../../src/renderer/foundation/kit/classes.ts';
import { CopyButton } from '../../../src/renderer/foundation/kit/copy-button.tsx';
import { Eyebrow } from '../../../src/renderer/foundation/kit/eyebrow.tsx';
import { Checkbox, Field, LABEL_CLS, Segmented, Toggle } from '../../../src/renderer/foundation/kit/form.tsx';
import { Kbd, MetaBadge, Pill, StatusDot, Tag } from '../../../src/renderer/foundation/kit/labels.tsx';
import { Card, ListRow, OutputWell, ROW_SELECTED } from '../../../src/renderer/foundation/kit/layout.tsx';
import { BreloMark } from '../../../src/renderer/foundation/kit/mark.tsx';
import { Callout, UpdateBoxNote } from '../../../src/renderer/foundation/kit/notes.tsx';
import { Bar, BreloLoader } from '../../../src/renderer/foundation/kit/progress.tsx';
import { ToastStack } from '../../../src/renderer/foundation/kit/toasts.tsx';
import { applyTheme, useResolvedTheme } from '../../../src/renderer/foundation/theme/theme.ts';
import styles from './kit.module.css';
import { Live } from './live.tsx';

const stay = () => {};

const SWATCHES = `inset canvas panel card raised border-subtle border border-strong tx1 tx2 tx3 tx4
  accent accent-tx accent-solid accent-soft ok warn danger info cache-read cache-write diff-add diff-del`.split(
  /\s+/,
);

const Group = ({ name, children }: { name: string; children: ReactNode }) => (
  <section className={styles.group}>
    <h2>{name}</h2>
    {children}
  </section>
);

/** picture.mjs puts what lies in here into the state; in a browser it answers to the mouse and the keyboard. */
const State = ({ is, children }: { is: 'hover' | 'focus' | 'focus-visible'; children: ReactNode }) => (
  <span data-state={is} style={{ display: 'contents' }}>
    {children}
  </span>
);

interface FrameProps {
  piece: string;
  name: string;
  /** The room that it takes in the sheet. */
  height: number;
  /** The window: larger than its room by what the piece keeps from the window's edges. */
  window: { top: number; left: number; width: number; height: number };
}

const Frame = ({ piece, name, height, window }: FrameProps) => (
  <div className={styles.frame} style={{ height }}>
    <iframe src={`?piece=${piece}&theme=${useResolvedTheme()}`} title={name} style={window} />
  </div>
);

export function Sheet() {
  const theme = useResolvedTheme();
  return (
    <main className={styles.kit}>
      <header className={styles.head}>
        <BreloMark size={36} />
        <h1>Kit</h1>
        <Segmented
          label="Theme"
          options={[
            { id: 'dark', label: 'Dark' },
            { id: 'light', label: 'Light' },
          ]}
          value={theme}
          onChange={applyTheme}
        />
      </header>
      <div className={styles.swatches}>
        {SWATCHES.map(name => (
          <div key={name}>
            <i style={{ background: `var(--${name})` }} />
            {name}
          </div>
        ))}
      </div>
      <div className={styles.type}>
        <span style={{ fontSize: 'var(--font-size-title)', fontWeight: 600 }}>Title 20</span>
        <span style={{ fontSize: 'var(--font-size-body)' }}>Prose 15, on 1.55</span>
        <span>Interface 13, on 1.45</span>
        <span className={styles.meta}>Meta 12</span>
        <span className={LABEL_CLS}>Micro 11</span>
        <code>Code 13</code>
        <code style={{ fontSize: 'var(--font-size-xs)' }}>Output 12</code>
      </div>
      <div className={styles.column}>
        <Buttons />
        <Chips />
        <Labels />
        <Group name="Selected rail row">
          <div className={styles.rail}>
            <button type="button">Rest</button>
            <button type="button" className={ROW_SELECTED}>
              Selected
            </button>
          </div>
        </Group>
        <Group name="Output, heading, copy">
          <Eyebrow>Section</Eyebrow>
          <div className={classes(styles.set, styles.fill)}>
            <OutputWell variant="standalone">npm run migrate -- --env staging</OutputWell>
            <CopyButton text="npm run migrate -- --env staging" />
          </div>
          <UpdateBoxNote />
        </Group>
      </div>
      <div className={styles.column}>
        <Fields />
        <Switches />
        <Cards />
        <Group name="Notes">
          <div className={styles.fill}>
            <Callout tone="info">The conversation moves to another seat when this one runs out.</Callout>
          </div>
          <div className={styles.fill}>
            <Callout tone="ok" size="note">
              Opened #482
            </Callout>
          </div>
          <div className={styles.fill}>
            <Callout tone="warn" size="note">
              This line changed after the comment was written.
            </Callout>
          </div>
        </Group>
        <Group name="List rows">
          <div className={styles.fill}>
            <ListRow
              leading={<StatusDot tone="ok" />}
              name="lint"
              secondary="completed in 41 s"
              trailing="#1204"
            />
            <State is="hover">
              <ListRow
                leading={<StatusDot tone="error" />}
                name="integration"
                secondary="2 of 118 tests failed"
                trailing="#1205"
                onClick={stay}
              />
            </State>
            <ListRow
              leading={<StatusDot tone="running" />}
              name="deploy preview"
              secondary="waiting for a runner"
              trailing="#1206"
            />
          </div>
        </Group>
      </div>
      <div className={styles.column}>
        <Group name="Menu and choice list">
          <Frame
            piece="menus"
            name="Menus"
            height={216}
            window={{ top: -8, left: -8, width: 470, height: 250 }}
          />
        </Group>
        <Group name="Popover">
          <Frame
            piece="context"
            name="Popover"
            height={199}
            window={{ top: -8, left: -8, width: 470, height: 232 }}
          />
        </Group>
        <Group name="Modal">
          <Frame
            piece="confirm"
            name="Modal"
            height={161}
            window={{ top: -16, left: -24, width: 468, height: 193 }}
          />
        </Group>
        <Group name="Toasts">
          <div className={styles.toasts}>
            <ToastStack
              toasts={[
                { id: 'failed', tone: 'error', message: 'Download failed — tap Save to retry', ttl: null },
                {
                  id: 'file',
                  message: (
                    <>
                      ↓ <span className={styles.full}>q3-revenue.csv</span> · 1.2 MB
                      <span className={styles.faint}> — AI sent you a file</span>
                    </>
                  ),
                  actions: [{ label: 'Save', onClick: stay }],
                },
              ]}
              onDismiss={stay}
            />
          </div>
        </Group>
        <Group name="Loader, bar, mark">
          <div className={classes(styles.set, styles.roomy)}>
            <BreloLoader size="screen" label="Loading" />
            <BreloLoader />
            <span style={{ width: 96 }}>
              <Bar size="md" parts={[{ share: 0.58 }]} />
            </span>
            <BreloMark size={36} />
            <BreloMark size={16} />
            <BreloMark />
          </div>
        </Group>
      </div>
      <div className={styles.wide}>
        <Group name="Palette">
          <Frame
            piece="palette"
            name="Palette"
            height={197}
            window={{ top: -48, left: -40, width: 700, height: 300 }}
          />
        </Group>
        <Group name="Live">
          <Live />
        </Group>
      </div>
    </main>
  );
}

const TONES: [ButtonTone, string][] = [
  ['default', 'Review'],
  ['primary', 'Merge'],
  ['ghost', 'Not now'],
  ['danger', 'Reject'],
];

const Buttons = () => (
  <Group name="Buttons">
    <div className={styles.states}>
      {['', 'rest', 'hover', 'focus', 'disabled'].map(state => (
        <span key={state} className={styles.meta}>
          {state}
        </span>
      ))}
      {TONES.map(([tone, label]) => (
        <ButtonStates key={tone} tone={tone} label={label} />
      ))}
    </div>
    <div className={styles.set}>
      <Button tone="primary" size="lg">
        Try again
      </Button>
      <Button tone="default" size="lg">
        Edit target
      </Button>
      <SplitButton
        left="Delegate"
        right={
          <>
            Sonnet
            <ChevronDown size={12} />
          </>
        }
        rightTitle="Choose a model"
        rightAccent
      />
    </div>
    <div className={styles.set}>
      <IconButton label="Copy" icon={<Copy />} />
      <State is="hover">
        <IconButton label="Copy" icon={<Copy />} />
      </State>
      <State is="focus-visible">
        <IconButton label="Copy" icon={<Copy />} />
      </State>
      <IconButton label="Hide artifacts" icon={<Layers />} hook={styles.accent} />
      <IconButton label="Search" icon={<Search />} size="xl" />
      <State is="hover">
        <IconButton label="Search" icon={<Search />} size="xl" />
      </State>
      <Button tone="default" size="sm">
        Retry now
      </Button>
      <button type="button" className={BANNER_BTN}>
        Update all
      </button>
    </div>
  </Group>
);

const ButtonStates = ({ tone, label }: { tone: ButtonTone; label: string }) => (
  <>
    <span className={styles.meta}>{tone}</span>
    <Button tone={tone}>{label}</Button>
    <State is="hover">
      <Button tone={tone}>{label}</Button>
    </State>
    <State is="focus-visible">
      <Button tone={tone}>{label}</Button>
    </State>
    <Button tone={tone} disabled>
      {label}
    </Button>
  </>
);

const PLAN = (
  <>
    <DraftingCompass size={14} />
    Plan
  </>
);

const REPEATS = ['Once', 'Daily', 'Weekdays', 'Weekly'].map(value => ({ value, label: value }));

function Chips() {
  const [repeat, setRepeat] = useState('Daily');
  return (
    <Group name="Chips">
      <div className={styles.set}>
        <Chip>{PLAN}</Chip>
        <State is="hover">
          <Chip>{PLAN}</Chip>
        </State>
        <Chip on>{PLAN}</Chip>
        <Chip disabled>{PLAN}</Chip>
      </div>
      <ChipGroup label="Repeat" value={repeat} options={REPEATS} onChange={setRepeat} />
      <SplitChip
        left={
          <>
            <Sparkle size={14} />
            Opus 4.7
            <ChevronDown size={12} color="var(--tx4)" />
          </>
        }
        right={
          <>
            High
            <ChevronDown size={12} color="var(--tx4)" />
          </>
        }
        rightAccent
        popup
        extra={<Zap size={14} fill="currentColor" />}
        extraLabel="Fast mode"
        extraPressed
      />
    </Group>
  );
}

const Labels = () => (
  <>
    <Group name="Pills, badges, tags, keys">
      <div className={styles.set}>
        <Pill tone="neutral">Queued</Pill>
        <Pill tone="accent">Running</Pill>
        <Pill tone="ok">Passed</Pill>
        <Pill tone="warn">Blocked</Pill>
        <Pill tone="danger">Failed</Pill>
        <Pill tone="neutral" border>
          Manual
        </Pill>
      </div>
      <div className={styles.set}>
        <MetaBadge>v2.14.0</MetaBadge>
        <MetaBadge tone="warn">stale</MetaBadge>
        <MetaBadge tone="danger">revoked</MetaBadge>
        <Tag icon={<GitBranch size={12} />}>feat/billing</Tag>
        <Tag tone="accent">auto</Tag>
      </div>
      <div className={styles.set}>
        <Pill tone="accent" size="label">
          Label size
        </Pill>
        <Tag size="sm" numeric>
          200k
        </Tag>
        <Tag plain>plain</Tag>
        <Kbd>esc</Kbd>
        <Kbd>↑↓</Kbd>
        <Kbd>⌘K</Kbd>
      </div>
    </Group>
    <Group name="Dots">
      <div className={classes(styles.set, styles.legend)}>
        {['running', 'ok', 'warn', 'error', 'idle'].map(tone => (
          <span key={tone} style={{ display: 'contents' }}>
            <StatusDot tone={tone} />
            <span className={styles.faint}>{tone}</span>
          </span>
        ))}
      </div>
    </Group>
  </>
);

function Fields() {
  const [prompt, setPrompt] = useState(
    'Check the nightly export and open a pull request when a column is missing.',
  );
  return (
    <Group name="Fields">
      <Field
        label="Server address"
        value="https://box.example.com"
        onChange={stay}
        help="The address that the box prints when it starts."
      />
      <State is="focus">
        <Field
          label="Search, focused"
          mono={false}
          leading={<Search size={16} />}
          value="billing"
          onChange={stay}
        />
      </State>
      <Field label="Disabled" disabled value="7411" onChange={stay} />
      <Field
        label="Prompt"
        mono={false}
        multiline
        value={prompt}
        onChange={event => setPrompt(event.target.value)}
      />
    </Group>
  );
}

function Switches() {
  const [background, setBackground] = useState(true);
  const [notify, setNotify] = useState(false);
  const [on, setOn] = useState(true);
  const [off, setOff] = useState(false);
  const [panel, setPanel] = useState('artifacts');
  return (
    <Group name="Switches">
      <div className={styles.set}>
        <Checkbox checked={background} onChange={setBackground} label="Run in background" />
        <Checkbox checked={notify} onChange={setNotify} label="Notify me" />
        <Checkbox checked={false} onChange={stay} label="Locked" disabled />
      </div>
      <div className={styles.set}>
        <Toggle checked={on} onChange={setOn} ariaLabel="On" />
        <Toggle checked={off} onChange={setOff} ariaLabel="Off" />
        <State is="focus-visible">
          <Toggle checked={false} onChange={stay} ariaLabel="Focus" />
        </State>
        <Toggle checked onChange={stay} ariaLabel="Disabled" disabled />
        <Segmented
          label="Panel"
          options={[
            { id: 'artifacts', label: 'Artifacts' },
            { id: 'review', label: 'Review' },
          ]}
          value={panel}
          onChange={setPanel}
        />
      </div>
    </Group>
  );
}

const Cards = () => (
  <Group name="Cards">
    <div className={styles.fill}>
      <Card
        elevated
        header="Nightly export"
        actions={
          <>
            <Button tone="default">Edit</Button>
            <Button tone="ghost">Pause</Button>
          </>
        }
      >
        <span className={styles.faint}>Runs on weekdays at 02:00 in lumerant.</span>
      </Card>
    </div>
    <div className={styles.fill}>
      <Card warn header="The box is on an older version">
        <span className={styles.muted}>Pull requests and checks stay hidden until it is updated.</span>
      </Card>
    </div>
    <div className={styles.fill}>
      <Card danger header="Couldn’t reach the server">
        <span className={styles.muted}>The key was refused. Check the identity file.</span>
      </Card>
    </div>
  </Group>
);
