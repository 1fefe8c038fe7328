/*
 * Runs the whole onboarding page against a test box, with the main process's own claim code behind
 * a stubbed preload. A claim therefore goes from the form through the bridge to the box, and its
 * pairing lands in `config`, which plays the host's storage. The tests act as a user would, by
 * keyboard, click, link or clipboard, and then compare the page, the store and `config`. Box and
 * store are shared by all tests, so the hooks renew the config and code before each one and clear
 * the store after it.
 */
import { act, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startBox, type TestBox } from '../../../test/box/box.ts';
import { leadRequestsOn } from '../../../test/support/paired-page.ts';
import { cancelClaims, claimPairing } from '../../main/pairing.ts';
import type { BreloPreload, ClaimInput } from '../../shared/bridge.ts';
import type { LocalConfig } from '../../shared/config.ts';
import type { InstallerEvent } from '../../shared/installer.ts';
import { adoptPairing } from '../box/pairing.ts';
import { boxApi, installedApi } from '../foundation/api.ts';
import { getBreloPreload } from '../foundation/bridge.ts';
import { useStore } from '../foundation/store/store.ts';
import { Onboarding } from './onboarding.tsx';
import { takePairLink } from './pair-links.ts';

let box: TestBox;
/** What the host keeps, and what lies on the machine's clipboard. */
let config: LocalConfig;
let clipboard: string;
/**
 * Set when the page subscribes to links, so a test must render before it calls this.
 */
let openLink: (link: string) => void;
const onDone = vi.fn();

beforeAll(async () => {
  box = await startBox({ crossOrigin: true, reusableCode: true });
  vi.stubGlobal('WebSocket', WebSocket);
  leadRequestsOn();
  // The functions read `config` and `clipboard` when they are called, so a test can change either
  // after this setup.
  vi.stubGlobal('__breloPreload', {
    configGet: async () => config,
    // The pairing is merged into the object that `configGet` returns, just as a host would have it
    // after storing.
    authClaim: (input: ClaimInput) => claimPairing(input, pairing => Object.assign(config, pairing)),
    authCancelClaim: async () => cancelClaims(),
    readClipboardText: async () => clipboard,
    onPairLink: (subscriber: (link: string) => void) => {
      // `act` flushes the updates that the link causes, so the next line of a test sees them.
      openLink = link => act(() => subscriber(link));
      return () => {};
    },
  });
});
afterAll(() => box.stop());

beforeEach(() => {
  // A new object each time, because a claim writes into it.
  config = { projects: [] };
  clipboard = '';
  box.pairing.newCode();
});
afterEach(() => {
  // The store outlives the rendered page, so a pairing or link left in it would reach the next
  // test.
  useStore.getState().clearPairing();
  useStore.getState().setPendingPairLink(null);
  useStore.setState({ pairingAgain: false, onboardingForced: false });
  onDone.mockReset();
});

const linkFor = (code: string) =>
  `brelo://pair?box=${box.pairing.boxId}&code=${code}&server=${encodeURIComponent(box.url)}`;
/**
 * These two wait for their element and throw if it doesn't come, so a bare call is an assertion
 * too.
 */
const button = (name: string) => screen.findByRole('button', { name });
const says = (text: RegExp) => screen.findByText(text);
const focused = () => document.activeElement as HTMLInputElement;
/**
 * In the order of the form: address, box id, code.
 */
const typed = () => screen.getAllByRole<HTMLInputElement>('textbox').map(input => input.value);

test('by keyboard alone, from the first mistake to the open box', async () => {
  render(<Onboarding onDone={onDone} />);
  // Nothing is clicked first: the address must have the focus already. The two Tabs pass the box
  // id and end at the code.
  await userEvent.keyboard('http://127.0.0.1:9{Tab}{Tab}');
  await userEvent.paste('000-000');
  await userEvent.keyboard('{Enter}');
  await says(/^Couldn't reach the server/);
  // The refused text is selected, so that typing replaces it.
  await userEvent.keyboard(`${box.url}/{Enter}`);
  // The address was right this time, so the refusal concerns the code and the focus moves there.
  await says(/^That code didn't work/);
  // Enter sends the same wrong code again until the box answers with its limit.
  for (let i = 0; i < 5; i++) {
    await userEvent.keyboard('{Enter}');
    await button('Try again');
  }
  await says(/^Too many attempts/);

  // A new code is accepted even after the limit. It replaces the selected text of the old one.
  await userEvent.keyboard(`${box.pairing.newCode()}{Enter}`);
  await says(/^Your server is ready/);
  // The page shows the address as typed, with its slash; what the host and the store keep, checked
  // below, is without it.
  expect(screen.getByText(`Connected to ${box.url}/`)).toBeTruthy();
  // The focus went to the "Next" button on success, so Enter presses it.
  await userEvent.keyboard('{Enter}');
  await waitFor(() => expect(focused().textContent).toBe('Connect your subscriptions'));
  expect(config).toMatchObject({ serverUrl: box.url, boxId: box.pairing.boxId });
  expect(useStore.getState()).toMatchObject({ serverUrl: box.url, loaded: true });
  expect(await boxApi().configGet()).toBeTruthy();
});

test('the next screen gets the box that the host is paired with, whatever the page was on', async () => {
  render(<Onboarding onDone={onDone} />);
  openLink(linkFor(box.pairingCode));
  await userEvent.click(await button('Connect'));
  const next = await button('Next →');
  // Puts an API in place that fails like one of another box. The next screen works only if going
  // on replaces it.
  Object.assign(globalThis, { api: { configGet: () => Promise.reject(new Error('the old box')) } });
  await userEvent.click(next);
  await says(/^Connect your subscriptions/);
  expect(installedApi().syncSnapshot).toBeTruthy();
});

/** For one test the host has an installer, whose installs end at once and well. */
function withInstaller(more?: Partial<BreloPreload>): void {
  const bridge = getBreloPreload();
  // Registered before the stub is changed, so the shared bridge returns even when the test fails.
  onTestFinished(() => void vi.stubGlobal('__breloPreload', bridge));
  let send = (_event: InstallerEvent) => {};
  vi.stubGlobal('__breloPreload', {
    ...bridge,
    installerListHosts: async () => [{ alias: 'prod', patterns: ['prod'] }],
    installerState: async () => ({}),
    onInstallerEvent: (take: typeof send) => {
      send = take;
      return () => {};
    },
    installerStart: async () => {
      // The event comes before the start has answered, so the flow must take the handle from the
      // event and then ignore the same handle in the answer.
      send({ kind: 'done', handleId: 'h', ok: true, code: 0, signal: null });
      return { handleId: 'h' };
    },
    // Claims through the shared bridge, so the pairing reaches `config` as one from the form does.
    installerMintAndClaim: () => bridge?.authClaim?.({ serverUrl: box.url, code: box.pairingCode }),
    ...more,
  });
}

test('what is typed while the file dialog is open outlasts the choice', async () => {
  let choose = (_path: string) => {};
  withInstaller({
    // With no hosts listed the custom entry is selected, whose fields this test needs.
    installerListHosts: async () => [],
    // Keeps the dialog open until the test calls `choose`.
    dialogShowOpenFile: () => new Promise(resolve => (choose = path => resolve({ canceled: false, path }))),
  });
  render(<Onboarding onDone={onDone} />);
  await userEvent.click(await button('Browse'));
  await userEvent.type(screen.getByLabelText('Host or IP'), 'box.example.com');
  choose('/keys/id');
  await screen.findByDisplayValue('/keys/id');
  // An edit built on the form as it was when the dialog opened would have emptied this field
  // again.
  expect(screen.getByLabelText<HTMLInputElement>('Host or IP').value).toBe('box.example.com');
});

test.each(['Next →', 'Keep the current server'])(
  'an install onto another box leaves nothing of the one before, after "%s"',
  async way => {
    withInstaller();
    adoptPairing('http://127.0.0.1:9', { boxId: 'b'.repeat(32), boxToken: 'a'.repeat(32) });
    // Data that belongs to the first box. It must be gone at the end, not only the address and
    // token.
    useStore.setState({ usage: [{ provider: 'of the old box', windows: [] }] });

    render(<Onboarding onDone={onDone} />);
    await userEvent.click(await button('Back'));
    await says(/hosts from/);
    await userEvent.click(await button('Install & pair'));
    await button('Next →');
    // The way back from a link that comes just then leads to the new box, too.
    if (way !== 'Next →') openLink(linkFor('111111'));
    await userEvent.click(await button(way));
    // The host has the new pairing already; the store takes it over only after the click.
    await waitFor(() => expect(useStore.getState().boxToken).toBe(config.boxToken));

    expect(useStore.getState()).toMatchObject({ serverUrl: box.url, boxToken: config.boxToken, usage: [] });
  },
);

test('a refused device is asked for a code and nothing else, until it has given one', async () => {
  adoptPairing(box.url, { boxId: box.pairing.boxId, boxToken: 'a'.repeat(32) });
  // Marks the pairing as refused, which is what hides the way back to it.
  await useStore.getState().relaunchOnboarding({ pairingAgain: true });
  render(<Onboarding onDone={onDone} />);
  await says(/^Your box no longer accepts/);
  // The box would only refuse it again.
  expect(screen.queryByText('Keep the current server')).toBeNull();
  // Only the code is typed: the address is known from the pairing, and the focus is on the code.
  await userEvent.keyboard(`${box.pairingCode}{Enter}`);
  await userEvent.click(await button('Next →'));
  // The new pairing works, so coming back offers to keep it and no longer speaks of a refusal.
  await userEvent.click(await button('Back'));
  await button('Keep the current server');
  expect(screen.queryByText(/^Your box no longer accepts/)).toBeNull();
});

test('a link on the clipboard is offered once, and gives way to one that the user opens', async () => {
  // The spaces and the line break around the link must not keep it from being recognised.
  clipboard = ` ${linkFor('111111')}\n`;
  render(<Onboarding onDone={onDone} />);
  await says(/^from clipboard/);
  expect(typed()).toEqual([box.url, box.pairing.boxId, '111111']);
  await userEvent.click(await button('Discard'));
  // Coming back to the window has the page look at the clipboard again. The same link, once
  // discarded, must not return.
  window.dispatchEvent(new Event('focus'));
  await button('Connect');
  expect(typed()).toEqual(['', '', '']);

  openLink(linkFor('222222'));
  // A link not offered before, so it is the opened link, and not the earlier discard, that keeps
  // it out.
  clipboard = linkFor('333333');
  window.dispatchEvent(new Event('focus'));
  await button('Discard');
  expect(typed()[2]).toBe('222222');
  expect(screen.queryByText('from clipboard')).toBeNull();
});

test('a broken link says so, and a paired user can go back to the box', async () => {
  useStore
    .getState()
    .applyPairing({ serverUrl: box.url, boxId: box.pairing.boxId, boxToken: 'a'.repeat(32) });
  // Comes before the page is rendered, so the error has to wait in the store until the form
  // mounts.
  takePairLink('brelo://pair?box=1');
  render(<Onboarding onDone={onDone} />);
  await says(/^That pairing link isn't valid/);
  expect(focused().getAttribute('aria-label')).toBe('Pairing code');
  await userEvent.click(await button('Keep the current server'));
  expect(onDone).toHaveBeenCalledOnce();
});

test('a cancelled claim leaves the form and the pairing alone, whatever its answer', async () => {
  const answers = box.hold('POST /auth/claim', 'replies');
  render(<Onboarding onDone={onDone} />);
  // One code that the box refuses and one that it accepts: after a cancel neither answer may show.
  for (const code of ['000000', box.pairingCode]) {
    openLink(linkFor(code));
    await userEvent.click(await button('Connect'));
    // It can be pressed once the form has folded, so that a double click on "Connect" doesn't hit it.
    await says(/^Setting up/);
    // Cancelling only now makes sure that the claim has reached the box and isn't merely stopped
    // on its way.
    await answers.arrived();
    await userEvent.click(await button('Cancel'));
    answers.release();
    // There is nothing to wait for when nothing should happen, so the late answer gets a moment to
    // do harm.
    await new Promise(resolve => setTimeout(resolve, 50));
    expect(screen.queryByRole('alert')).toBeNull();
    await button('Connect');
  }
  // Holds for the accepted code too: the host stored nothing from a claim that was cancelled.
  expect(config.serverUrl).toBeUndefined();
  answers.end();
});
