/*
 * Drives the kit's buttons, switches, rows and radio cards as a user would, by keyboard and mouse,
 * and checks roles, focus and callbacks. Controls whose value must change between keys are wrapped
 * in small stateful components, because they show only what their owner passes in.
 */
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { Button } from './buttons.tsx';
import { Checkbox, Segmented, Toggle } from './form.tsx';
import { ListRow } from './layout.tsx';
import { RadioCards } from './radio-card.tsx';

test('the switches work by keyboard and say what is chosen', async () => {
  const Settings = () => {
    const [panel, setPanel] = useState('files');
    const [on, setOn] = useState(false);
    const options = [
      { id: 'files', label: 'Files' },
      { id: 'review', label: 'Review' },
    ];
    return (
      <>
        <Segmented label="Panel" options={options} value={panel} onChange={setPanel} />
        <Toggle checked={on} onChange={setOn} ariaLabel="Sound" />
      </>
    );
  };
  render(<Settings />);
  // Two tabs reach Review, where Enter chooses it; the third reaches the switch, which Space turns
  // on.
  await userEvent.keyboard('{Tab}{Tab}{Enter}{Tab} ');
  expect(screen.getByRole('button', { name: 'Review', pressed: true })).toBeTruthy();
  expect(screen.getByRole('button', { name: 'Files', pressed: false })).toBeTruthy();
  expect(screen.getByRole('switch', { name: 'Sound', checked: true })).toBeTruthy();
});

test('an unavailable button keeps its place in the tab order and does nothing, not even submit', async () => {
  // Serves as both submit and click handler, so a single count covers both ways of acting.
  const act = vi.fn((event?: { preventDefault(): void }) => event?.preventDefault());
  render(
    <form onSubmit={act}>
      <Button tone="primary" type="submit" ariaDisabled onClick={() => act()}>
        Create
      </Button>
    </form>,
  );
  await userEvent.keyboard('{Tab}{Enter} ');
  await userEvent.click(screen.getByText('Create'));
  expect(document.activeElement?.textContent).toBe('Create');
  expect(act).not.toHaveBeenCalled();
});

test('a row leaves clicks on its own controls to them', async () => {
  const open = vi.fn();
  const choose = vi.fn();
  render(
    <ListRow
      name="ledger"
      leading={<Checkbox checked={false} onChange={choose} label="pick" />}
      onClick={open}
    />,
  );
  await userEvent.click(screen.getByText('pick'));
  // The checkbox reports true once, and the row around it hears nothing.
  expect([choose.mock.calls, open.mock.calls]).toEqual([[[true]], []]);
  await userEvent.click(screen.getByText('ledger'));
  screen.getByRole('button').focus();
  await userEvent.keyboard('{Enter}');
  // One call comes from the click on the name, the other from Enter on the focused row.
  expect(open).toHaveBeenCalledTimes(2);
});

// Arrows choose as they move and wrap around: from b, right gives c and down gives a. A held arrow
// moves just once. Space on the chosen card calls its onPress, and a second Tab leaves the group,
// so Space then does nothing.
test.each([
  ['{Tab} ', 'pressed b'],
  ['{Tab}{ArrowRight}{ArrowDown}', 'c, a'],
  ['{Tab}{ArrowUp}{ArrowRight}', 'a, b'],
  ['{Tab}{ArrowLeft>4/}', 'a'],
  ['{Tab}{Tab} ', ''],
])('in radio cards that stand on b, "%s" gives: %s', async (keys, expected) => {
  const told: string[] = [];
  const options = ['a', 'b', 'c'].map(value => ({
    value,
    title: value,
    sub: '',
    onPress: () => told.push(`pressed ${value}`),
  }));
  const Cards = () => {
    // The choice must be fed back, since the next arrow starts from the current value.
    const [value, setValue] = useState('b');
    const onChange = (next: string) => {
      told.push(next);
      setValue(next);
    };
    return <RadioCards label="Letter" {...{ options, value, onChange }} />;
  };
  render(<Cards />);
  await userEvent.keyboard(keys);
  expect(told.join(', ')).toBe(expected);
});
