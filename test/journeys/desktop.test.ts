/** The desktop shell with a tiny page and a tiny host of this test's own. */
import { mkdirSync, readdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Frame, Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { DesktopShell, ShellWindow } from '../../src/desktop/api.ts';
import { findBrowser } from '../../src/desktop/chromium/find-browser.mjs';
import { DevTools, type Session } from '../../src/desktop/chromium/pipe.ts';
import { createDesktopShell } from '../../src/desktop/index.ts';
import type { BreloPreload } from '../../src/shared/bridge.ts';
import { LED_ON } from '../../src/shared/transport.ts';
import { attach, type Client, createHome, dist, type Home, startClient } from '../support/desktop.ts';
import { ifThere } from '../support/if-there.ts';

/**
 * Both are globals of the page, not of this process, and may be used only in functions that are
 * handed to evaluate().
 */
declare const __breloPreload: BreloPreload;
declare const heard: unknown[];

/**
 * Works once per home, because mkdirSync throws when the folder is already there. The returned
 * folder is what the shell or the client serves its page from.
 */
function writePage({ folder }: Home, body: string): string {
  const page = join(folder, 'page');
  mkdirSync(page);
  writeFileSync(join(page, 'index.html'), `<!doctype html><title>Probe</title>${body}`);
  return page;
}

const windowOptions = { page: 'index.html', title: 'Probe', background: '#0B1020', width: 900, height: 700 };

/** Takes the focus as often as it can, and carries what it hears to another address. */
const EAR = `<input id="ear"><script>
  let heard = '';
  addEventListener('keydown', ({ key }) => (heard += key), true);
  setInterval(() => { focus(); ear.focus(); }, 200);
  setInterval(() => (heard || ear.value) && (location = '/?' + heard + ear.value), 100);
</script>`;

// The tests share one shell, one window and one page and run in order, so each has to leave the
// page at its own address with the bridge in place. The crash comes last, as it discards whatever
// the others have put into the page.
describe('a window', () => {
  const home = createHome();
  const servers: Server[] = [];
  let shell: DesktopShell;
  let main: ShellWindow;
  let page: Page;
  let other: string;
  // Every address with a question mark that reaches the other server. That is how EAR passes on
  // what it has heard, so an empty list means that no key got out.
  const carried: string[] = [];
  let box: string;

  // Port 0 lets the system choose a free one. It is known only once the server listens, hence the
  // wait before address() is read. Each server is remembered for afterAll to close.
  async function serve(answer: RequestListener): Promise<string> {
    const server = createServer(answer);
    servers.push(server);
    await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }

  beforeAll(async () => {
    other = await serve(({ url = '' }, reply) => {
      if (url.includes('?')) carried.push(url);
      reply.setHeader('content-type', 'text/html').end(url === '/ear' ? EAR : 'another page');
    });
    // Knows nothing of cross-origin requests, and one of its headers would even forbid them.
    box = await serve((request, reply) => {
      // The length is summed over all parts and sent back as a header, so that a test can tell
      // whether a large body arrived whole.
      let length = 0;
      request.on('data', (part: Buffer) => (length += part.length));
      request.on('end', () => {
        // A status of gateways, for which the browser has no words.
        reply.writeHead(request.method === 'OPTIONS' ? 405 : 520, {
          'access-control-allow-origin': 'https://example.com',
          'x-length': length,
        });
        // Echoes the header, so that "Bearer x" in the reply proves that the authorization made it
        // through.
        reply.end(request.headers.authorization);
      });
    });
    shell = createDesktopShell({
      pageFolder: writePage(
        home,
        `<script>heard = []; __breloPreload.onScreenshotDetected(event => heard.push(event))</script>
        <a href="https://example.com/new" target="_blank">new</a> <a href="${other}">here</a> <input type="file">
        <iframe name="foreign" src="${other}"></iframe> <iframe name="inline" srcdoc="inline"></iframe>
        <iframe name="sandboxed" sandbox="allow-scripts" srcdoc="sandboxed"></iframe>`,
      ),
      scriptFolder: join(dist, 'host'),
      release: null,
      version: '0.0.0',
      // As in a browser that doesn't know our flag for this.
      env: {
        ...home.env,
        BRELO_BROWSER_FLAGS: `${home.env.BRELO_BROWSER_FLAGS} --disable-features=BlockingFocusWithoutUserActivation`,
      },
    });
    shell.configure({ userDataDir: 'probe', appName: 'Probe', appId: 'test.probe' });
    await shell.start();
    // The handlers stand before the window opens, so the page's first question finds them.
    // "client:version" gets none on purpose: the first test expects the answer for a channel
    // without a handler.
    shell.handle('plugins:set-enabled', (_from, value) => ({ given: value }));
    shell.handle('shell:open-external', (_from, url) => shell.openExternal(url as string));
    shell.handle('fs:read-local-file', (_from, path) => {
      if (path !== '/picture') throw new Error(`${path} is missing`);
      return new Uint8Array([0, 127, 255]);
    });
    main = await shell.openWindow(windowOptions);
    // Playwright would now and then hold up a frame that is just being loaded.
    await vi.waitUntil(() => !main.loading, 40_000);
    page = await attach(home);
  });

  // The home goes last, since the shell and its browser use it until they have quit.
  afterAll(async () => {
    await shell?.quit();
    for (const server of servers) server.close();
    home.remove();
  });

  test('answers its page, with bytes as bytes and failures in the host’s own words', async () => {
    const answers = await page.evaluate(async () => {
      const { pluginsSetEnabled, readLocalFile, clientVersion } = __breloPreload;
      // Turns a rejection into its message inside the page, so that it can be listed and compared
      // like the other answers.
      const messageOf = (question: Promise<unknown>) => question.catch((error: Error) => error.message);
      const bytes = await readLocalFile('/picture');
      // The type is checked in the page, and the bytes are spread into a plain array to be
      // compared as numbers.
      return [
        await pluginsSetEnabled(true),
        bytes instanceof Uint8Array && [...bytes],
        await messageOf(readLocalFile('/nothing')),
        await messageOf(clientVersion()),
      ];
    });
    expect(answers).toEqual([
      { given: true },
      [0, 127, 255],
      '/nothing is missing',
      'Nothing answers "client:version"',
    ]);
  });

  test('tells its page what the host has to say, and knows where a picked file lies', async () => {
    main.send('screenshot:detected', { source: 'clipboard' });
    // send() has no answer to wait for, so the page's own list is polled until the event is there.
    await expect.poll(() => page.evaluate(() => heard)).toEqual([{ source: 'clipboard' }]);

    const file = join(home.folder, 'page', 'index.html');
    // Playwright would send the file's content, which then has no path.
    const session = await page.context().newCDPSession(page);
    // The protocol sets files on a remote object, so the input is looked up this way to get its
    // objectId.
    const { result } = await session.send('Runtime.evaluate', {
      expression: 'document.querySelector("input")',
    });
    await session.send('DOM.setFileInputFiles', { objectId: result.objectId, files: [file] });
    const pathOfPicked = () =>
      __breloPreload.getPathForFile(document.querySelector<HTMLInputElement>('input')?.files?.[0]);
    await expect.poll(() => page.evaluate(pathOfPicked)).toBe(file);
    // A file made by a script lies nowhere on the disk, and the answer is an empty string instead
    // of an error.
    expect(await page.evaluate(() => __breloPreload.getPathForFile(new File([], 'made.txt')))).toBe('');
  });

  /** The names under which a page could find the host. */
  const traces = (place: Page | Frame) =>
    place.evaluate(() => Object.getOwnPropertyNames(globalThis).filter(name => /brelo/i.test(name)));

  test('has a bridge for its own page only', async () => {
    expect(await traces(page)).toEqual(['__breloPreload']);
    for (const name of ['foreign', 'inline', 'sandboxed']) {
      // The name is the message of the assertion, so a failure says which of the three frames has
      // a trace of the host.
      expect(await traces(page.frame({ name })!), name).toEqual([]);
    }
    // Playwright answers for this host itself, without the network. This puts a foreign page into
    // the main frame, where the bridge would be expected if it were tied to the window and not to
    // the address.
    await page.route('http://elsewhere.test/', route =>
      route.fulfill({ contentType: 'text/html', body: 'hi' }),
    );
    await page.goto('http://elsewhere.test/');
    expect(await traces(page)).toEqual([]);
    await page.unrouteAll();
    // The test goes back to the shell's own address, where the bridge must return and where the
    // following tests need the page to be.
    await page.goto('http://localhost:1/index.html');
    expect(await traces(page)).toEqual(['__breloPreload']);
  });

  test('keeps its page and sends links to the user’s browser', async () => {
    await page.click('text=here');
    // A navigation that the browser is told to make is cut off as well, not only one that comes
    // from a click.
    await expect(page.goto(other)).rejects.toThrow('ERR_ABORTED');
    // A right click must open nothing. If it did, "new" would stand twice in the list below, and
    // the comparison would fail.
    await page.click('text=new', { button: 'right' });
    await page.click('text=new');
    await page.evaluate(() => {
      window.open('https://example.com/opened');
      // Must not reach the user's browser: the expected list has web addresses only.
      window.open('file:///etc/passwd');
    });
    // Past the page's own guard, as a frame would do it.
    await page.evaluate(() => {
      // A srcdoc frame shares its page's origin, so the page can reach its window and call open()
      // there.
      const inline = document.querySelector<HTMLIFrameElement>('[name=inline]')?.contentWindow;
      inline?.open('https://example.com/framed');
    });
    // The three links may arrive in any order, so both lists are sorted by name: framed, new,
    // opened.
    await expect
      .poll(() => home.opened().sort())
      .toEqual(['framed', 'new', 'opened'].map(name => `https://example.com/${name}`));
    // None of the links has left a second page open in this browser.
    expect(page.context().pages()).toEqual([page]);
    expect(page.url()).toBe('http://localhost:1/index.html');
  });

  test('lets its page call the one allowed server, whatever headers that sends', async () => {
    // Gives null when the browser refuses the request, and otherwise the echoed authorization with
    // the length that the box counted. A body of 2 bytes thus gives ['Bearer x', '2'].
    const call = (place: Page | Frame, path = `${LED_ON}${box}/rpc/config`, length = 2) =>
      place.evaluate(
        async ([url, length]) => {
          const headers = { authorization: 'Bearer x' };
          const request = { method: 'POST', headers, body: new Uint8Array(length) };
          const reply = await fetch(url, request).catch(() => null);
          return reply && [await reply.text(), reply.headers.get('x-length')];
        },
        [path, length] as const,
      );
    /** What the host allows holds as soon as the page has heard from it again. */
    const allow = (url: string | null) => {
      shell.allowServer(url);
      return page.evaluate(() => __breloPreload.pluginsSetEnabled(true));
    };
    expect(await call(page)).toBeNull();
    // Another server is allowed here, and the box stays out of reach: the permission is for one
    // origin, not for requests in general.
    await allow(other);
    expect(await call(page)).toBeNull();
    // The trailing slash must not matter, though the requests that follow are built from the
    // address without it.
    await allow(`${box}/`);
    expect(await call(page)).toEqual(['Bearer x', '2']);
    expect(await call(page, `${box}/api/upload`, 2_000_000)).toEqual(['Bearer x', '2000000']);
    // "%zz" is no valid escape, and decoding it would throw. The request has to arrive all the
    // same.
    expect(await call(page, `${LED_ON}${box}/rpc/%zz`)).toEqual(['Bearer x', '2']);
    // The box is still allowed at this moment, so the refusal is due to the frame: without
    // allow-same-origin it has an origin of its own.
    expect(await call(page.frame({ name: 'sandboxed' })!)).toBeNull();
    // Taking the permission back works without a new load of the page.
    await allow(null);
    expect(await call(page)).toBeNull();
  });

  test('leads reads past those that are never answered, and ends a request with its page’s patience', async () => {
    // Holds the requests that are open right now. Each is added on arrival and taken out when its
    // connection closes, whether it was answered or given up. Of several with the same address one
    // is removed, and it doesn't matter which.
    const asked: string[] = [];
    const server = await serve(({ url = '' }, reply) => {
      asked.push(url);
      reply.on('close', () => asked.splice(asked.indexOf(url), 1));
      // Only this channel gets an answer, and all others hang. The colon arrives as %3A because
      // the caller encodes the channel's name.
      if (url.endsWith('config%3Aget')) reply.end('answered');
    });
    shell.allowServer(server);
    await page.evaluate(() => __breloPreload.pluginsSetEnabled(true));
    const call = (channel: string, limitMs?: number) =>
      page.evaluate(
        async ([url, limitMs]) => {
          const signal = limitMs ? AbortSignal.timeout(limitMs) : null;
          const reply = await fetch(url, { method: 'POST', body: '{}', signal });
          return reply.text();
        },
        [`${LED_ON}${server}/rpc/${encodeURIComponent(channel)}`, limitMs] as const,
      );
    // Chromium keeps at most six HTTP/1.1 connections to one host. Eight unanswered reads at the
    // server at once, and a ninth that gets its answer, show that hanging reads don't use up that
    // limit.
    for (let count = 0; count < 8; count += 1) call('opencode:messages').catch(() => {});
    await expect.poll(() => asked.length).toBe(8);
    expect(await call('config:get')).toBe('answered');
    // This one has no time limit and stays open, to be compared with the one that is given up
    // next.
    call('config:update').catch(() => {});
    await expect(call('opencode:prompt', 100)).rejects.toThrow('timed out');
    // The server must see the connection close. A timeout that ended only the page's waiting would
    // leave the request in the list.
    await expect.poll(() => asked.includes('/rpc/opencode%3Aprompt')).toBe(false);
    // Giving up one request has not taken the other along.
    expect(asked).toContain('/rpc/config%3Aupdate');
    // Undone here, so that the tests after this one start with no server allowed.
    shell.allowServer(null);
  });

  test('takes a dropped file where the page wants it, and keeps the page elsewhere', async () => {
    const file = join(home.folder, 'page', 'index.html');
    await page.evaluate(() => {
      const zone = document.querySelector('input')!;
      // A browser fires "drop" only where "dragover" was cancelled. This makes the input the one
      // place that accepts files.
      zone.addEventListener('dragover', event => event.preventDefault());
      zone.addEventListener('drop', event => {
        event.preventDefault();
        // The File itself is kept in the page, because only there can the bridge tell its path.
        heard.push(event.dataTransfer?.files[0]);
      });
    });
    const session = await page.context().newCDPSession(page);
    const drop = async (selector: string) => {
      const box = (await page.locator(selector).boundingBox())!;
      const place = { x: box.x + 5, y: box.y + 5, data: { items: [], files: [file], dragOperationsMask: 1 } };
      // The browser expects the three steps of a real drag in this order.
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
        await session.send('Input.dispatchDragEvent', { type, ...place });
      }
    };
    // Nothing accepts a drop on the link, and a browser would by default open the file in place of
    // the page. The address is checked at the end.
    await drop('text=here');
    await drop('input');
    await expect.poll(() => page.evaluate(() => __breloPreload.getPathForFile(heard.at(-1)))).toBe(file);
    expect(page.url()).toBe('http://localhost:1/index.html');
  });

  test('gives a frame no keys that were not meant for it, and keeps it where it is', async () => {
    // The sandbox lets the frame run its script, but gives it an origin of its own. The text field
    // beside it is where the user means to type.
    await page.evaluate(src => {
      const frame = Object.assign(document.createElement('iframe'), { src, name: 'ear', id: 'ear' });
      frame.sandbox.add('allow-scripts');
      document.body.append(frame, Object.assign(document.createElement('textarea'), { id: 'field' }));
    }, `${other}/ear`);
    // Compares the whole address, so the frame is no longer found once it has moved on to "/?"
    // with its catch.
    const ear = () => page.frames().find(frame => frame.url() === `${other}/ear`);
    await expect.poll(ear).toBeDefined();
    await page.click('#field');
    // At 50 ms a key the 27 characters take more than a second, which spans several of the frame's
    // attempts to take the focus every 200 ms.
    await page.keyboard.type('hunter2 and some more words', { delay: 50 });
    // Up to six of the 27 characters may get lost here. What counts is that most arrive in the
    // field and, further down, that none was carried off.
    expect((await page.inputValue('#field')).length).toBeGreaterThan(20);
    // The same again with the frame hidden, since a frame that is not drawn still runs its timers.
    await page.evaluate(() => document.querySelector('#ear')?.toggleAttribute('hidden'));
    await page.fill('#field', '');
    await page.keyboard.type('hunter2 and some more words', { delay: 50 });
    expect((await page.inputValue('#field')).length).toBeGreaterThan(20);
    await page.evaluate(() => document.querySelector('#ear')?.toggleAttribute('hidden'));
    expect(carried).toEqual([]);
    // The user's own click does give the frame the focus, and from then on the keys are meant for
    // it.
    await page.click('#ear');
    await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe('ear');
    await page.keyboard.type('meant');
    // "heard" is declared with let and so is no property of the window, but an expression
    // evaluated in the frame still reaches it.
    await expect.poll(() => ear()!.evaluate('heard')).toBe('meant');
    // The frame tries to leave every 100 ms once it has heard something. After three such rounds
    // nothing may have been carried, though it has "meant" to tell.
    await new Promise(resolve => setTimeout(resolve, 300));
    expect(carried).toEqual([]);
    // Its press lets it call for the focus, and it does.
    await page.fill('#field', '');
    await page.click('#field');
    await page.keyboard.type('hunter2 and some more words', { delay: 50 });
    // Stricter than before: now every character has to be there and in its place.
    expect(await page.inputValue('#field')).toBe('hunter2 and some more words');
    // Its timers would go on calling for the focus in the tests that follow.
    await page.evaluate(() => document.querySelector('#ear')?.remove());
    await page.click('#field');
  });

  test('knows when the user has locked the screen or gone away', async () => {
    const events: string[] = [];
    shell.power.on(event => events.push(event));
    expect(await shell.power.idleSeconds()).toBe(0);
    const session = await page.context().newCDPSession(page);
    await session.send('Emulation.setIdleOverride', { isUserActive: false, isScreenUnlocked: false });
    // The lock has to be seen before the state changes back, or the two changes could blend into
    // one and no event would come.
    await expect.poll(() => events).toEqual(['lock']);
    expect(await shell.power.idleSeconds()).toBeGreaterThanOrEqual(60);
    await session.send('Emulation.setIdleOverride', { isUserActive: true, isScreenUnlocked: true });
    await expect.poll(() => events).toEqual(['lock', 'unlock']);
    expect(await shell.power.idleSeconds()).toBe(0);
  });

  test('reads and writes the clipboard', async () => {
    await shell.clipboard.writeText('copied');
    expect(await shell.clipboard.readText()).toBe('copied');
    // Text alone on the clipboard gives null, not an empty image.
    expect(await shell.clipboard.readImage()).toBeNull();
    // An empty canvas is enough to get a real PNG. The page writes it, so the shell reads
    // something that it has not put there itself.
    await page.evaluate(async () => {
      const picture = await new Promise<Blob | null>(resolve =>
        document.createElement('canvas').toBlob(resolve),
      );
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture! })]);
    });
    const image = await shell.clipboard.readImage();
    // A PNG starts with one byte that is not text, followed by the letters "PNG" in bytes 1 to 3.
    expect(Buffer.from(image!).subarray(1, 4).toString()).toBe('PNG');
  });

  test('opens beside others, where it is told', async () => {
    const bounds = { x: 40, y: 50, width: 380, height: 560 };
    const second = await shell.openWindow({ ...windowOptions, title: 'Second', bounds });
    expect(await second.bounds()).toEqual(bounds);
    await second.close();
    // A closed window leaves the list, and closing it does not touch the first.
    expect(shell.windows()).toEqual([main]);
  });

  test('hears all that its page asks and in turn, though browser and host are busy at its start', async () => {
    // Asks 50 times, about once a millisecond, with the numbers 0 to 49, and starts while the page
    // is still loading.
    const asks = 'let n = 0; setInterval(() => n < 50 && __breloPreload.pluginsSetEnabled(n++), 1)';
    writeFileSync(join(home.folder, 'page', 'asks.html'), `<!doctype html><script>${asks}</script>`);
    // The real method is taken before the spy replaces it. Otherwise the replacement would call
    // itself without end.
    const { session } = DevTools.prototype;
    const busy = vi.spyOn(DevTools.prototype, 'session').mockImplementation(function (this: DevTools, id) {
      const line = session.call(this, id);
      // The contexts that the host has been told of. A call from any other is dropped below, which
      // makes early questions really get lost if the host doesn't provide for it.
      const told = new Set<number>();
      const on = (event: string, listener: (payload: unknown) => void) => {
        // The news of a new context comes 50 ms late. Only then is the context marked as told,
        // just before the listener hears of it.
        if (event === 'Runtime.executionContextCreated')
          return line.on(event, async payload => {
            // What is said before the browser has told of the page is lost.
            await sleep(50);
            told.add(payload.context.id);
            listener(payload);
            const free = Date.now() + 100;
            // A loop without a pause, so the host's process can do nothing else for 100 ms while
            // the page goes on asking.
            while (Date.now() < free);
          });
        if (event === 'Runtime.bindingCalled')
          return line.on(event, payload => told.has(payload.executionContextId) && listener(payload));
        return line.on(event as 'Page.loadEventFired', listener);
      };
      // Only "on" is replaced. Everything else on the session stays the real one.
      return { ...line, on } as Session;
    });
    const asked: unknown[] = [];
    // Takes the place of the handler from the setup, and stays for the rest of this group.
    shell.handle('plugins:set-enabled', (_from, value) => asked.push(value));
    const second = await shell.openWindow({ ...windowOptions, page: 'asks.html' });
    busy.mockRestore();
    await expect.poll(() => asked.length).toBe(50);
    // The comparison with 0 to 49 in order finds what a count would not: a question heard twice,
    // or two that have changed places.
    expect(asked).toEqual([...Array(50).keys()]);
    await second.close();
  });

  test('starts afresh when its page crashes', async () => {
    // The listener must be there before the crash, as the new load could otherwise be over before
    // anyone waits for it.
    const loaded = new Promise<void>(resolve => main.onLoaded(resolve));
    const session = await page.context().newCDPSession(page);
    // A crashed page may never answer or may answer with an error, so the command is not awaited
    // and its failure is swallowed.
    session.send('Page.crash').catch(() => {});
    await loaded;
    expect(main.loading).toBe(false);
  });
});

// The helpers below read /proc, which is why this group runs on Linux only.
describe.skipIf(process.platform !== 'linux')('a client', () => {
  const home = createHome();
  const folder = writePage(home, 'hello');
  // Every start uses the same home and page folder unless told otherwise, so two that run at once
  // meet as first and second start.
  const start = (env: NodeJS.ProcessEnv = home.env, ...args: string[]) =>
    startClient({ ...home, env }, 'probe/probe-host.js', folder, ...args);
  // Passed on from test to test: the first starts it, the second replaces it, and the last two
  // need that replacement still running.
  let client: Client;
  afterAll(() => home.remove());

  /** Every process that names this client's folder: the host, and its browser with all its parts. */
  const processes = () =>
    readdirSync('/proc').filter(pid =>
      ifThere(() => readFileSync(`/proc/${pid}/cmdline`, 'utf8'), '').includes(home.folder),
    );

  // Joins two views of the system. An open file of a process that links to "socket:[4711]" belongs
  // to the row of /proc/net whose tenth column is 4711. The result has the address as the kernel
  // writes it, in hexadecimal: "tcp 0100007F:1F90" is port 8080 on 127.0.0.1. Processes and files
  // that vanish while being read count as empty.
  function listeningPorts(): string[] {
    const sockets = processes().flatMap(pid =>
      ifThere(() => readdirSync(`/proc/${pid}/fd`), []).map(fd =>
        ifThere(() => readlinkSync(`/proc/${pid}/fd/${fd}`), ''),
      ),
    );
    return ['tcp', 'tcp6'].flatMap(protocol =>
      readFileSync(`/proc/net/${protocol}`, 'utf8')
        .split('\n')
        .map(line => line.trim().split(/\s+/))
        // The fourth column says "listening", the tenth names the socket.
        .filter(columns => columns[3] === '0A' && sockets.includes(`socket:[${columns[9]}]`))
        .map(columns => `${protocol} ${columns[1]}`),
    );
  }

  test('listens on no port', async () => {
    // The home's own flags ask for a port through which a test can attach, so they are emptied
    // here.
    client = start({ ...home.env, BRELO_BROWSER_FLAGS: '' });
    // Without this wait the list of ports could be empty just because the browser is not up yet.
    await expect.poll(client.output).toContain('loaded');
    expect(listeningPorts()).toEqual([]);
  });

  test('takes its browser along when it is killed, and starts again at once', async () => {
    // SIGKILL leaves the host no chance to clean up. The next start follows without waiting for
    // the end, so it has to cope with whatever the killed one leaves in the shared home.
    client.kill('SIGKILL');
    client = start();
    await expect.poll(client.output).toContain('loaded');
    // Only the port that this test has asked for.
    expect(listeningPorts()).toHaveLength(1);
  });

  test('keeps the profile of a browser that is a snap where that may write', async () => {
    const snap = join(home.folder, 'programs', 'snap');
    // Imitates a confined browser that cannot create the lock file in its profile folder: a
    // message on the error output and a failing exit code.
    const refuse = 'echo "Failed to create $1/SingletonLock: Permission denied" >&2; exit 21';
    // The star at the end is for the shell's pattern match, so any profile folder below "common"
    // will do.
    const mayWrite = `--user-data-dir=${home.folder}/snap/chromium/common/*`;
    const browser = findBrowser();
    writeFileSync(
      snap,
      `#!/bin/sh\ncase "$*" in *${mayWrite}) exec '${browser}' "$@" ;; *) ${refuse} ;; esac\n`,
      { mode: 0o755 },
    );
    // A browser installed as a snap is a link to the program "snap". The chain is rebuilt here
    // with the script from above at its end.
    const link = join(home.folder, 'programs', 'chromium');
    symlinkSync(snap, link);
    // The first client is still running, and a start in the same environment would hand over to it
    // and end, as the next test shows. A different runtime directory goes with this one, which has
    // to load by itself.
    const confined = start({ ...home.env, XDG_RUNTIME_DIR: join(home.folder, 'snap'), BRELO_BROWSER: link });
    await expect.poll(confined.output).toContain('loaded');
    confined.kill();
    // Waits for the real end, so that this client's processes are not found by the last test.
    await confined.ended;
  });

  test('gets the arguments of a second start, which ends', async () => {
    const second = start(home.env, 'brelo://pair?code=1');
    // Handing the arguments over is a success, so the second start ends with code 0 and prints
    // nothing but its one line.
    expect(await second.ended).toBe(0);
    await expect.poll(second.output).toBe('second\n');
    await expect.poll(client.output).toContain('given brelo://pair?code=1');
  });

  test('ends when its window is closed, with everything that it started', async () => {
    const page = await attach(home);
    // Closing the page from outside closes the window, and the host has to take that as the end
    // and exit with 0.
    await page.close();
    expect(await client.ended).toBe(0);
    // Parts of the browser may outlive the host for a moment, hence the poll. In the end no
    // process may name this home.
    await expect.poll(processes).toEqual([]);
  });
});
