/** What opens, moves and closes, to be tried by hand. */
import { useRef, useState } from 'react';
import { Button } from '../../../src/renderer/foundation/kit/buttons.tsx';
import { CardMount } from '../../../src/renderer/foundation/kit/card-mount.tsx';
import { ConfirmModal, Modal } from '../../../src/renderer/foundation/kit/dialogs.tsx';
import { Field } from '../../../src/renderer/foundation/kit/form.tsx';
import { Card } from '../../../src/renderer/foundation/kit/layout.tsx';
import { Dropdown, MenuOption } from '../../../src/renderer/foundation/kit/menu.tsx';
import { PaletteRow, PaletteShell } from '../../../src/renderer/foundation/kit/palette-shell.tsx';
import { useStore } from '../../../src/renderer/foundation/store/store.ts';
import { GlobalToasts } from '../../../src/renderer/shell/global-toasts.tsx';
import styles from './kit.module.css';

const MODELS = ['Opus 4.7', 'Sonnet 5', 'Haiku 5'];

function ModelPicker() {
  const anchor = useRef<HTMLSpanElement>(null);
  const [open, setOpen] = useState(false);
  const [model, setModel] = useState(MODELS[0]);
  return (
    <span ref={anchor}>
      <Button tone="default" onClick={() => setOpen(!open)}>
        {model}
      </Button>
      <Dropdown open={open} onClose={() => setOpen(false)} anchorRef={anchor} align="start" role="listbox">
        {MODELS.map(name => (
          <MenuOption
            key={name}
            label={name}
            selected={name === model}
            onSelect={() => {
              setModel(name);
              setOpen(false);
            }}
          />
        ))}
      </Dropdown>
    </span>
  );
}

function Commands({ onClose }: { onClose: () => void }) {
  const [query, setQuery] = useState('');
  const [sel, setSel] = useState(0);
  const found = Array.from({ length: 40 }, (_, index) => `Session ${index + 1}`).filter(name =>
    name.includes(query),
  );
  return (
    <PaletteShell
      label="Sessions"
      placeholder="Search sessions…"
      query={query}
      setQuery={setQuery}
      itemCount={found.length}
      sel={sel}
      setSel={setSel}
      onPick={() => undefined}
      onClose={onClose}
    >
      {pick =>
        found.map((name, index) => (
          <PaletteRow
            key={name}
            selected={index === sel}
            onPoint={() => setSel(index)}
            onPick={() => pick(index)}
          >
            {name}
          </PaletteRow>
        ))
      }
    </PaletteShell>
  );
}

export function Live() {
  const [shown, setShown] = useState<'dialog' | 'palette'>();
  const [confirming, setConfirming] = useState(false);
  const [card, setCard] = useState(0);
  const [name, setName] = useState('Deploy billing service');
  const close = () => setShown(undefined);
  return (
    <>
      <div className={styles.set}>
        <Button tone="default" onClick={() => setShown('dialog')}>
          Dialog
        </Button>
        <Button tone="default" onClick={() => setShown('palette')}>
          Palette
        </Button>
        <ModelPicker />
        <Button
          tone="default"
          onClick={() =>
            useStore.getState().pushAppToast({ message: `Saved at ${new Date().toLocaleTimeString()}` })
          }
        >
          Toast
        </Button>
        <Button tone="default" onClick={() => setCard(card + 1)}>
          Card
        </Button>
      </div>
      <div className={styles.fill}>
        <CardMount show={card % 3 > 0} k={`card-${card}`}>
          <Card elevated header={`Card ${card}`}>
            It grows into place and shrinks away.
          </Card>
        </CardMount>
      </div>
      <Modal label="Rename" open={shown === 'dialog'} onDismiss={close}>
        <div className={styles.group}>
          <Field label="Name" mono={false} value={name} onChange={event => setName(event.target.value)} />
          <div className={styles.set}>
            <ModelPicker />
            <Button tone="danger" onClick={() => setConfirming(true)}>
              Delete
            </Button>
            <Button tone="primary" onClick={close}>
              Save
            </Button>
          </div>
        </div>
      </Modal>
      <ConfirmModal
        open={confirming}
        title="Delete this session?"
        body="This can’t be undone."
        confirmLabel="Delete session"
        onConfirm={() => setConfirming(false)}
        onCancel={() => setConfirming(false)}
      />
      {shown === 'palette' && <Commands onClose={close} />}
      <GlobalToasts />
    </>
  );
}
