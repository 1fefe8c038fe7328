import { fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { ArtifactPreview } from './artifact-preview.tsx';
import { artifactForPath } from './load-artifact.ts';
import { setPeekFetch } from './peek.ts';

afterEach(() => setPeekFetch(null));

test('the arrows step through a list, and each file is let go when the next one shows', async () => {
  setPeekFetch(async path => {
    const size = path.includes('large') ? 30 * 1024 * 1024 : 4;
    return new Response('a\nb\n', { headers: { 'content-length': String(size) } });
  });
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:picture');
  const released = vi.spyOn(URL, 'revokeObjectURL').mockReturnValue();
  // The index 9 given below is past this list's end and is clamped to 3, so a.png shows first and
  // has no next button.
  const artifacts = ['/table.csv', '/large.mp4', '/notes.md', '/a.png'].map(path =>
    artifactForPath({ path }),
  );
  const [onClose, onOuterKey] = [vi.fn(), vi.fn()];
  render(
    <fieldset onKeyDown={({ key }) => onOuterKey(key)}>
      <ArtifactPreview artifacts={artifacts} index={9} onClose={onClose} onDownload={() => {}} />
    </fieldset>,
  );
  const press = (key: string) => fireEvent.keyDown(document.activeElement!, { key });

  await screen.findByAltText('a.png');
  expect(screen.queryByRole('button', { name: 'Next artifact' })).toBeNull();
  for (const shown of [
    '2 lines · markdown',
    'Too large to preview — 30 MB',
    'Couldn’t load this file to preview.',
  ]) {
    press('ArrowLeft');
    await screen.findByText(shown);
    // A button that goes with its file must not take the keys along.
    screen.getAllByRole('button', { name: 'Download' }).at(-1)!.focus();
  }
  // Only a.png got an object address; the other three end as text or as a message.
  expect(released.mock.calls).toEqual([['blob:picture']]);
  press('Escape');
  expect(onClose).toHaveBeenCalledOnce();
  // Arrow keys do bubble out to the fieldset, so only Escape is checked.
  expect(onOuterKey).not.toHaveBeenCalledWith('Escape');
});
