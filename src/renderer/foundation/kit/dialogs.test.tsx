/*
 * Renders dialogs and drives them by keyboard and mouse, checking where the focus lands and
 * whether the owner is told to dismiss. The owners hold the open state, as the components expect,
 * so closing runs through their callbacks. One test puts the screen in a container of its own,
 * because the focus trap looks at where a focused element stands.
 */
import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useRef, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { ConfirmModal, Modal } from './dialogs.tsx';
import { Popover } from './popover.tsx';

function Screen() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Delete
      </button>
      <ConfirmModal
        open={open}
        title="Delete it?"
        body="It can’t be undone."
        confirmLabel="Yes"
        onConfirm={() => {}}
        onCancel={() => setOpen(false)}
      />
    </>
  );
}

test('a dialog takes the focus, keeps it, stops Escape and gives the focus back', async () => {
  const user = userEvent.setup();
  const shortcuts = vi.fn();
  // Listens in the bubbling phase, so a key that the dialog stops on its way up doesn't get here.
  window.addEventListener('keydown', shortcuts);
  render(<Screen />);
  await user.click(screen.getByText('Delete'));
  const focused = () => document.activeElement?.textContent;

  expect(focused()).toBe('Cancel');
  // Cancel is the first of two stops, so going back from it wraps to Yes, and going on from Yes
  // wraps to Cancel.
  await user.tab({ shift: true });
  expect(focused()).toBe('Yes');
  await user.tab();
  expect(focused()).toBe('Cancel');

  // The Tab presses did reach the window, since the dialog stops only Escape.
  shortcuts.mockClear();
  await user.keyboard('{Escape}');
  expect(shortcuts).not.toHaveBeenCalled();
  // The focus returns as soon as the dialog starts to close, while its removal waits for the exit
  // animation.
  expect(focused()).toBe('Delete');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  window.removeEventListener('keydown', shortcuts);
});

test('what takes the focus behind a dialog gets it when the dialog closes', async () => {
  const root = document.body.appendChild(document.createElement('div'));
  // The trap heeds a focus taken behind the dialog only under this id or in another modal.
  root.id = 'root';
  const user = userEvent.setup();
  const screenWithField = (
    <>
      <Screen />
      <textarea />
    </>
  );
  render(screenWithField, { container: root });
  await user.click(screen.getByText('Delete'));
  document.querySelector('textarea')!.focus();
  // The trap sends the focus back to where it was in the dialog and notes the textarea as the new
  // opener.
  expect(document.activeElement?.textContent).toBe('Cancel');
  await user.keyboard('{Escape}');
  expect(document.activeElement?.tagName).toBe('TEXTAREA');
  root.remove();
});

test('only a click that begins beside the panel dismisses', () => {
  const onDismiss = vi.fn();
  render(
    <Modal label="Notes" onDismiss={onDismiss}>
      <textarea />
    </Modal>,
  );
  const backdrop = screen.getByRole('dialog').parentElement!;

  // Like a text selection dragged out of the panel: pressed inside, released outside, with the
  // click landing on the backdrop.
  fireEvent.mouseDown(screen.getByRole('textbox'));
  fireEvent.click(backdrop);
  fireEvent.click(screen.getByRole('textbox'));
  expect(onDismiss).not.toHaveBeenCalled();

  fireEvent.mouseDown(backdrop);
  fireEvent.click(backdrop);
  expect(onDismiss).toHaveBeenCalledOnce();
});

test('a popover in a dialog is reached by Tab, and Escape closes it alone, from inside and from its anchor', async () => {
  const user = userEvent.setup();
  const onDismiss = vi.fn();
  const Picker = () => {
    const [open, setOpen] = useState(false);
    const anchor = useRef<HTMLButtonElement>(null);
    return (
      <>
        <button type="button" ref={anchor} onClick={() => setOpen(!open)}>
          Model
        </button>
        <Popover open={open} onClose={() => setOpen(false)} anchorRef={anchor} ariaLabel="Models">
          <button type="button">Opus</button>
        </Popover>
      </>
    );
  };
  render(
    <Modal label="Routine" onDismiss={onDismiss}>
      <Picker />
    </Modal>,
  );
  const models = () => screen.queryByRole('dialog', { name: 'Models' });

  await user.click(screen.getByText('Model'));
  // Opening leaves the focus on the anchor; Tab then leads into the popover.
  expect(document.activeElement?.textContent).toBe('Model');
  await user.tab();
  expect(document.activeElement?.textContent).toBe('Opus');
  await user.keyboard('{Escape}');
  expect(models()).toBeNull();

  // Enter reopens it because Escape gave the focus back to the anchor.
  await user.keyboard('{Enter}');
  expect(models()).toBeTruthy();
  await user.keyboard('{Escape}');
  expect(models()).toBeNull();
  expect(document.activeElement?.textContent).toBe('Model');
  expect(onDismiss).not.toHaveBeenCalled();
});
