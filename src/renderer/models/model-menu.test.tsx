/*
 * Tests the way from a flat list of models to the open menu. The first tests call the grouping,
 * the search and the size format directly; the others render ModelMenu through one helper and
 * drive it by keyboard and mouse. The reached row is read from aria-activedescendant on the
 * focused element, because focus stays in the search field while the highlight moves. What was
 * picked shows in the spied callbacks.
 */
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { createRef } from 'react';
import { expect, test, vi } from 'vitest';
import type { ProviderModel } from '../../shared/chat.ts';
import { ModelMenu, type ModelMenuProps } from './model-menu.tsx';
import { filterModelGroups, formatModelContextSize } from './model-search.ts';
import { buildPickerView } from './picker-view.ts';

/**
 * 'z/gpt-1' becomes provider z, id gpt-1 and name GPT-1; a name in more replaces the last.
 */
const model = (key: string, more: Partial<ProviderModel> = {}): ProviderModel => {
  const [providerID = '', id = ''] = key.split('/');
  return { providerID, id, name: id.toUpperCase(), ...more };
};
/**
 * The order matters: z stands before b, and two before one, so the tests can tell sorting from
 * keeping.
 */
const models = [model('z/gpt-1'), model('b/two'), model('b/off', { enabled: false }), model('b/one')];

const print = (groups: ReturnType<typeof buildPickerView>['groups']) =>
  groups?.map(([provider, members]) => `${provider}: ${members.map(({ id }) => id).join(' ')}`);

test('the box’s groups hold, whatever it calls enabled; without them the page groups by provider', () => {
  const picker = {
    groups: [
      { provider: 'Zed', keys: ['z/gone'] },
      { provider: 'Bee', keys: ['b/off', 'b/one', 'b/gone'] },
    ],
    locked: ['b/one'],
    selectable: ['b/off', 'b/gone'],
    delegateGroups: [],
  };
  // Zed vanishes because its one key names no model in the list, and b/gone drops out likewise.
  // Bee keeps the order of its keys. The locked b/one is shown but not selectable, while b/off is
  // selectable in spite of enabled: false.
  const told = buildPickerView(models, picker);
  expect(print(told.groups)).toEqual(['Bee: off one']);
  expect(told.selectableModels).toEqual([models[2]]);

  // Grouped by the page, b comes before z and the disabled b/off is gone, but two stays ahead of
  // one as in the list.
  const own = buildPickerView(models, null, true);
  expect(print(own.groups)).toEqual(['b: two one', 'z: gpt-1']);
  expect([own.delegateGroups, own.disabledKeys, own.unsupported]).toEqual([own.groups, [], true]);
});

test('the search looks at names and providers, not at ids', () => {
  const groups = buildPickerView([model('gptish/x'), model('a/gpt-9', { name: 'Nine' }), model('b/gpt')])
    .groups!;
  // The query is trimmed and its case ignored. The model b/gpt is found by its name GPT and
  // gptish/x by its provider; a/gpt-9 is called Nine and has the text in its id alone, so it is
  // out.
  expect(print(filterModelGroups(groups, '  GPT '))).toEqual(['b: gpt', 'gptish: x']);
  expect(filterModelGroups(groups, ' ')).toBe(groups);
});

// 1,048,576 is about 1.05 million and loses its fraction, whereas 1.5 million keeps it. 999,999
// still counts in thousands and rounds up to 1000k. Zero reads as no size at all.
test.each([
  [1_048_576, '1M'],
  [1_500_000, '1.5M'],
  [999_999, '1000k'],
  [131_072, '131k'],
  [0, null],
  [undefined, null],
])('a window of %s tokens reads %s', (context, text) => expect(formatModelContextSize(context)).toBe(text));

/**
 * The rows to pick from are auto, server-default, a/one and a/two, with a/old locked between the
 * last two. Props come after the defaults, so a test can take a row away by passing undefined.
 */
function open(props: Partial<ModelMenuProps> = {}) {
  const on = { onSelect: vi.fn(), onClose: vi.fn(), onSelectAuto: vi.fn(), onEnableDeprecated: vi.fn() };
  const groups = buildPickerView([model('a/one'), model('a/old'), model('a/two')]).groups;
  render(
    <ModelMenu
      open
      anchorRef={createRef()}
      groups={groups}
      disabledKeys={['a/old']}
      defaultModel={{ providerID: 'a', modelID: 'two' }}
      {...on}
      {...props}
    />,
  );
  return on;
}

test('the arrow keys go round through what can be picked, and typing begins anew', async () => {
  const { onSelect, onClose } = open();
  const user = userEvent.setup();
  const reached = () => document.activeElement?.getAttribute('aria-activedescendant');
  const path: unknown[] = [];
  // With nothing reached, ArrowUp starts at the last row; the next ArrowDown goes round to the
  // first. The locked a/old is on no stop.
  for (const key of ['ArrowUp', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown']) {
    await user.keyboard(`{${key}}`);
    path.push(reached());
  }
  expect(path).toEqual(['a/two', 'auto', 'server-default', 'a/one', 'a/two']);

  // Typing drops the highlight on a/two, and as no model matches, Enter has nothing to pick.
  await user.keyboard('zzz{Enter}');
  expect([reached(), onSelect.mock.calls]).toEqual([null, []]);
  await user.clear(document.activeElement!);
  // No arrow key is needed: the first match counts as reached.
  await user.keyboard('tw{Enter}');
  expect(onSelect.mock.calls).toEqual([[{ providerID: 'a', modelID: 'two' }]]);
  expect(onClose).toHaveBeenCalledOnce();
});

test('the arrow keys pass a model that stands in two groups', async () => {
  const twice = [model('a/one'), model('a/two')];
  // The stops are server-default, a/one, its second row and a/two, so four steps are needed. If
  // both a/one rows had the same id, the search for the current row would find the first each time
  // and the highlight would never get past the second.
  const { onSelect } = open({
    groups: [
      ['Recent', twice.slice(0, 1)],
      ['A', twice],
    ],
    onSelectAuto: undefined,
  });
  const user = userEvent.setup();
  await user.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}{ArrowDown}{Enter}');
  expect(onSelect.mock.calls).toEqual([[{ providerID: 'a', modelID: 'two' }]]);
});

test('under Auto the routed model is marked too, and a deprecated one can only be enabled', async () => {
  // The override here is the model that Auto has routed to, so two rows are selected and the
  // default row isn't.
  const { onEnableDeprecated, onClose } = open({
    autoActive: true,
    autoReason: 'strong at code',
    modelOverride: { providerID: 'a', modelID: 'one' },
  });
  const selected = screen.getAllByRole('option', { selected: true }).map(({ id }) => id);
  expect(selected).toEqual(['auto', 'a/one']);
  expect(screen.getByText('Auto · strong at code')).toBeTruthy();
  expect(screen.getByRole('option', { name: 'OLD' }).getAttribute('aria-disabled')).toBe('true');

  // Enabling passes the model's key and leaves the menu open.
  await userEvent.click(screen.getByTitle('Enable OLD despite deprecation'));
  expect(onEnableDeprecated.mock.calls).toEqual([['a/old']]);
  expect(onClose).not.toHaveBeenCalled();
});
