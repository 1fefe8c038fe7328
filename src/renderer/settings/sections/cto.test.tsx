import { screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { changeElsewhere, openSettings } from '../../../../test/support/open-settings.tsx';

// Hoisted above the imports, because modules may read the variable as soon as they load.
vi.hoisted(() => vi.stubEnv('VITE_BRELO_VOICE', '1'));

test("a build with voice calls has the CTO's page, whose allowlist shows what the box allows", async () => {
  const { box } = await openSettings('cto', box => changeElsewhere(box, { cto: {} }));
  await screen.findByText('First call');
  await userEvent.click(screen.getByRole('checkbox', { name: 'On-call CTO enabled' }));
  expect(screen.queryByText('First call')).toBeNull();

  const list = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Trusted actions' });
  // Mixes a comma, a space and a blank line; leaving the field with Tab triggers the save.
  await userEvent.type(list, 'a, b{Enter}{Enter}c');
  await userEvent.tab();
  await waitFor(() =>
    expect(box.state.config.cto).toEqual({ enabled: true, trustedActions: ['a', 'b', 'c'] }),
  );

  box.fail('config:update', 'no');
  await userEvent.clear(list);
  await userEvent.tab();
  await screen.findByText("Couldn't set trusted actions.");
  // After the refusal the field shows the saved names again, one per line, not the emptied text.
  expect(list.value).toBe('a\nb\nc');
});
