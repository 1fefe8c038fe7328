/*
 * Builds a group of tool calls from a line of transcript notation and reads the drawn result back
 * through button titles and text. The notation becomes messages, the layout turns those into
 * blocks, and the first block of tools gives the group that the row or the bare list draws. Which
 * groups are open is held outside the components, so it outlasts an unmount.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { transcript } from '../../../../test/support/transcript-notation.ts';
import { withRunViews } from '../../demo/view/runs.ts';
import { layoutTranscript } from '../../stream/layout.ts';
import { ToolActivityList, ToolGroupRow } from './group.tsx';

function groupOf(line: string, runsAvailable = true) {
  const messages = withRunViews(transcript(line));
  const layout = layoutTranscript(messages, { running: false, showThinking: false, runsAvailable });
  const block = [...layout.blocksByMessage]
    .flatMap(([, blocks]) => blocks)
    .find(({ kind }) => kind === 'tools');
  // The check also narrows the block's type so that `group` can be read. A line without tool calls
  // fails here, not later in a render.
  if (block?.kind !== 'tools') throw new Error('no group');
  return block.group;
}

const cards = () => screen.getAllByRole('button', { name: /^(Expand|Collapse)$/ }).map(({ title }) => title);

test('a run opens into its calls, and is still open when it moves to another row', () => {
  const group = groupOf('u: say / a: bash1 bash2! patch3');
  const row = render(<ToolGroupRow group={group} showThinking={false} />);
  const line = screen.getByTitle('Show tool calls');
  // The patch gets a card below, but the line counts just the two commands, one of them failed.
  expect(line.textContent).toBe('Ran 2 commands· 1 failed');
  fireEvent.click(line);
  expect(cards()).toEqual(['Expand', 'Expand', 'Expand']);

  // The copy is a new object with the same id, and the open state is looked up by id alone.
  row.unmount();
  render(<ToolGroupRow group={{ ...group }} showThinking={false} />);
  expect(screen.getByTitle('Hide tool calls').getAttribute('aria-expanded')).toBe('true');
  expect(cards()).toHaveLength(3);
});

test('the only call of a run is open at once', () => {
  render(<ToolActivityList group={groupOf('u: say / a: bash9')} showThinking={false} />);
  expect(cards()).toEqual(['Collapse']);
});

test('a box that groups no calls gets them grouped all the same, with a note', () => {
  render(<ToolActivityList group={groupOf('u: say / a: read1 bash2', false)} showThinking={false} />);
  expect(screen.getByRole('note').textContent).toBe('Update your box to see tool details');
  expect(cards()).toHaveLength(2);
});
