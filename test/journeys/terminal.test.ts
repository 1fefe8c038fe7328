/** A real shell behind the box, worked in through the real window. */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Request } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { PtySpawn } from '../../src/shared/box-calls.ts';
import { workday } from '../box/fixtures.ts';
import { expectAccessible } from '../support/axe.ts';
import { promptField, startPaired } from '../support/paired.ts';
import { openTerminal, terminalOf } from '../support/terminal.ts';

/**
 * All tests work in this one window and box, mostly in the terminal that the test before left
 * open. Run alone or in another order, many would miss their session or shell.
 */
let client: Awaited<ReturnType<typeof startPaired>>;
/** Carried the last keys to the box. */
let typed: Request;

/**
 * These are the rows of the widget's DOM renderer, which holds what is on the screen but not what
 * has scrolled out of it. They have text only after `loseGpu`.
 */
const rows = () => terminalOf(client.page).locator('.xterm-rows > div');
/**
 * Blanks can be drawn as no-break spaces, and rows can end in blanks, so both are evened out
 * before a line is compared.
 */
const lines = async () => (await rows().allTextContents()).map(line => line.replaceAll('\u00a0', ' ').trim());
/**
 * A string has to be a whole line, while a pattern may match a part. That is why `shows('42')`
 * isn't met by the typed command `echo $((6 * 7))`, but only by its result.
 */
const shows = (line: string | RegExp) =>
  expect.poll(lines).toContainEqual(typeof line === 'string' ? line : expect.stringMatching(line));
/**
 * Playwright presses Enter for the line break, so an empty command is Enter alone.
 */
const run = (command: string) => client.page.keyboard.type(`${command}\n`);

/** Keys that have no answer by then count as lost, and what is typed after them is held back. */
async function dropLine() {
  // Once the last write has been answered in full, no key is under way when the line goes. A
  // request that failed has no response, hence the optional call.
  await (await typed.response())?.finished();
  await client.box.goOffline();
}

/** Two files: the first tells a program to begin, and it makes the second when it has done its work. */
function makeSigns(): { begin: string; done: string } {
  // The process id keeps two runs on one machine apart. Within one run the names are the same for
  // each test that asks.
  const [begin, done] = ['begin', 'done'].map(name => join(tmpdir(), `brelo-${name}-${process.pid}`));
  // A `begin` left behind would let the next test's program start at once, before the line is
  // down. `force` allows for a file that was never made.
  onTestFinished(() => {
    for (const file of [begin, done]) rmSync(file!, { force: true });
  });
  return { begin: begin!, done: done! };
}

/** Near the end of a text that is printed bold, once the pointer shows that it is a link. */
async function clickLink(text: string) {
  const { page } = client;
  // Bold marks the target: the command that printed the text holds it too, but in plain letters.
  const printed = rows().locator('.xterm-bold', { hasText: text });
  await expect
    .poll(async () => {
      // A row that is being drawn anew has no place.
      const place = await printed.boundingBox();
      // The widget looks for links when the pointer comes from another row.
      await rows().last().hover({ force: true });
      // Twelve pixels before the end lies within the last characters, so a link that is found too
      // short or shifted isn't hit.
      if (place) await page.mouse.move(place.x + place.width - 12, place.y + place.height / 2);
      const link = page.locator('.xterm-cursor-pointer');
      // The box may have to be asked.
      await link.waitFor({ timeout: 1000 }).catch(() => {});
      return link.count();
    })
    .toBe(1);
  // It is pressed where the pointer rests, so what gets the click is the link that was just seen.
  await page.mouse.down();
  await page.mouse.up();
}

/** The GPU draws no text that a test could read. Once it is lost, the widget's own renderer has to take over. */
const loseGpu = () =>
  client.page.evaluate(() => {
    for (const canvas of document.querySelectorAll<HTMLCanvasElement>('.xterm canvas')) {
      canvas.getContext('webgl2')?.getExtension('WEBGL_lose_context')?.loseContext();
    }
  });

beforeAll(async () => {
  client = await startPaired(workday);
  const { page } = client;
  page.on('request', request => {
    // The channel is the encoded end of the address, `pty%3Awrite`.
    if (request.url().endsWith(`/${encodeURIComponent('pty:write')}`)) typed = request;
  });
  await page.getByRole('treeitem', { name: 'Rotate database keys' }).click();
  // An imitated GPU will do here.
  await page.evaluate(() => {
    const { prototype } = WebGL2RenderingContext;
    // The page asks this extension for the name of the GPU, and now gets null as if the browser
    // didn't offer it. Other names pass through, among them the one that `loseGpu` needs. It has
    // to be in place before the terminal opens.
    prototype.getExtension = new Proxy(prototype.getExtension, {
      apply: (getExtension, context, [name]) =>
        name === 'WEBGL_debug_renderer_info' ? null : getExtension.call(context, name),
    });
  });
  await openTerminal(page);
  await loseGpu();
  // The path is part of the prompt, so the shell is ready for keys from here on.
  await rows().getByText('~/projects/infra').waitFor();
});

afterAll(() => client?.stop());

test('200 keys over an uneven line arrive in order, and the shell follows the window’s size', async () => {
  const { page, box } = client;
  // Each write is held for up to 50 ms of its own. Writes sent side by side would overtake one
  // another, and the text would arrive jumbled.
  const evenLine = box.intercept('pty:write', async (_, answer) => {
    await new Promise(resolve => setTimeout(resolve, Math.random() * 50));
    return answer();
  });
  // Fifty words from w100 to w149, four characters each, make the 200 keys.
  const text = Array.from({ length: 50 }, (_, n) => `w${n + 100}`).join('');
  // The shell builds the same text itself, as `printf` repeats its format for each number. One key
  // lost or swapped makes the two differ, and nothing is printed.
  await run(`[ ${text} = "$(printf w%s {100..149})" ] && echo in order`);
  await shows('in order');
  evenLine();

  const before = await rows().count();
  await page.setViewportSize({ width: 1000, height: 600 });
  // The new height can be read only after the widget has changed its rows. Read at once, it could
  // be the old one.
  await expect.poll(() => rows().count()).not.toBe(before);
  const height = await rows().count();
  await box.waitForCall('pty:resize', (_, __, told) => told === height);
  await run('clear; stty size');
  // `stty size` prints rows, then columns. With 24 rows the line has to be 24 and a width of two
  // digits, so the shell itself knows the size, not just the box.
  await shows(new RegExp(`^${height} \\d\\d$`));
});

test('what a program copies is pasted once, and what is found can be copied', async () => {
  const { page } = client;
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText());
  // This is the escape sequence by which a program sets the clipboard, with its text in base64.
  // The accent and the tick take several bytes in UTF-8, so decoding byte by byte would garble
  // them.
  await run(String.raw`clear; printf '\e]52;c;%s\a' ${Buffer.from('café ✓').toString('base64')}`);
  await expect.poll(clipboard).toBe('café ✓');
  await page.keyboard.type('echo "<');
  // A clipboard that answers only once the keys behind the paste have been pressed.
  await page.evaluate(() => {
    const { clipboard } = navigator;
    // The real method is bound before it is replaced, as it needs its clipboard and the new one
    // calls it.
    const read = clipboard.readText.bind(clipboard);
    // The listener runs in the capture phase, so the widget can't keep the key from it.
    const entered = new Promise(resolve =>
      addEventListener('keyup', ({ key }) => key === 'Enter' && resolve(null), true),
    );
    clipboard.readText = () => entered.then(read);
  });
  await page.keyboard.press('Control+Shift+V');
  // These keys are pressed while the paste still waits for its text. They have to stay behind it,
  // or the shell would get `echo "<>"` and the text after that.
  await run('>"');
  await shows('<café ✓>');

  await page.keyboard.press('Control+Shift+F');
  await page.keyboard.type('<CAF');
  await expectAccessible(page);
  // The search field has the focus until now. The shortcut has to copy the match from the
  // terminal, not from that field.
  await terminalOf(page).locator('textarea').focus();
  await page.keyboard.press('Control+Shift+C');
  // The match is copied as it stands on the screen, in small letters, although it was searched in
  // capitals.
  await expect.poll(clipboard).toBe('<caf');
  await page.getByRole('button', { name: 'Close (Esc)' }).click();
});

test('a pasted text waits for Enter, all its lines', async () => {
  const { page } = client;
  await run('clear; echo ready');
  // By then the prompt from before has gone.
  await shows('ready');
  await shows(/^dev@box .* \$$/);
  await page.evaluate(() => navigator.clipboard.writeText('echo $((40 + 2))\necho $((50 + 3))'));
  await page.keyboard.press('Control+Shift+V');
  // The last line of the paste is on the screen, so the first has arrived as well and would have
  // had its chance to run.
  await shows(/echo \$\(\(50 \+ 3\)\)$/);
  // Had the first line run by itself, its result 42 would stand here before Enter.
  expect(await lines()).not.toContain('42');
  await page.keyboard.press('Enter');
  await shows('42');
  await shows('53');
});

test('a command with a hole from a short break of the line doesn’t run, and the next one is whole', async () => {
  const { page, box } = client;
  await run('clear');
  await page.keyboard.type('echo remed');
  await shows(/echo remed$/);
  // With the cursor at the start, the two keys that follow would turn the whole line into a
  // comment.
  await page.keyboard.press('Home');
  await box.goOffline();
  // These keys are lost. Unbroken, the line would end up as `# notecho remed`, which does nothing.
  // If Enter came through without them, the shell would run what is left, and `remed` would be
  // printed.
  await page.keyboard.type('# ');
  await page.getByText('The line dropped and keys were lost.').waitFor();
  await box.comeBack();
  await run('not');
  await page.getByText('Keys were lost: type the command again').waitFor();
  // Nothing of the spoiled line may stick to this one, or the sum would not be printed.
  await run('echo $((6 * 7))');
  await shows('42');
  expect(await lines()).not.toContain('remed');
});

test('neither a few bytes nor output without end hold up the window or Ctrl+C', async () => {
  const { page } = client;
  // Pressed and timed within the page: what reports its traffic to the test falls far behind it.
  const promptIsBack = page.evaluate(
    () =>
      new Promise<number>(resolve => {
        const field = document.querySelector('.xterm textarea')!;
        // The last row with text is the prompt when the shell waits, and a `y` while the output
        // runs.
        const lastLine = () =>
          [...document.querySelectorAll('.xterm-rows > div')].findLast(row => row.textContent?.trim())
            ?.textContent;
        // The five seconds leave time for the command below to be typed and for its output to pile
        // up. That is why this promise is made first and awaited later.
        setTimeout(() => {
          // The widget tells keys by their `keyCode`, so the event has to carry it along with the
          // newer names.
          const press = { key: 'c', code: 'KeyC', keyCode: 67, ctrlKey: true, bubbles: true };
          field.dispatchEvent(new KeyboardEvent('keydown', press));
          const pressedAt = performance.now();
          const timer = setInterval(() => {
            if (!lastLine()?.trim().endsWith('$')) return;
            clearInterval(timer);
            resolve(performance.now() - pressedAt);
          }, 20);
        }, 5000);
      }),
  );
  // The first sequence asks to repeat the x nearly a billion times, and the second to insert as
  // many lines. Taken literally, these few bytes would keep the window busy before `yes` even
  // begins.
  await run(String.raw`clear; printf 'x\e[999999999b\e[999999999L\n'; yes`);
  // Within a second where nothing else runs. Held up, it would take as long as all that was printed before.
  expect(await promptIsBack).toBeLessThan(15_000);
  await run('clear; echo $((6 * 7))');
  await shows('42');
});

test('a path behind wide characters is a link, and a dropped file is typed as one word', async () => {
  const { page } = client;
  // The path is relative and has a line number behind it, and the click lands near that end.
  await run(String.raw`clear; printf 'error in \e[1mdocs/billing.md:3\e[0m\n'`);
  await clickLink('billing.md');
  await page.getByRole('dialog').getByText('Invoices live in one table.').waitFor();
  await page.keyboard.press('Escape');
  // The 18 wide characters take 36 columns. A link placed by counting characters would start 18
  // columns too far left, and the pointer near the end of the path would miss it.
  await run(
    String.raw`clear; printf '日本語日本語日本語日本語日本語日本語 \e[1m~/projects/infra/docs/billing.md\e[0m\n'`,
  );
  await clickLink('billing.md');
  await page.getByRole('dialog').getByText('Invoices live in one table.').waitFor();
  await page.keyboard.press('Escape');

  // The object has to live in the page, so a handle to it goes into both events and they share the
  // same file.
  const dataTransfer = await page.evaluateHandle(() => {
    const transfer = new DataTransfer();
    transfer.items.add(new File(['a'], 'my notes.txt'));
    return transfer;
  });
  await terminalOf(page).dispatchEvent('dragenter', { dataTransfer });
  await page.getByText('Drop to share with Claude').waitFor();
  await terminalOf(page).dispatchEvent('drop', { dataTransfer });
  // The typed path can wrap. If it does so at the blank in the name, trimming takes that blank
  // away, so the pattern allows for none. The quotes make the name one word for the shell.
  await expect.poll(async () => (await lines()).join('')).toMatch(/\$ '\/home\/dev\/.*my ?notes\.txt'/);
});

test('an address opens in the browser, although it holds a path', async () => {
  const { page, home } = client;
  // The dropped path still stands at the prompt and would become part of the next command.
  await page.keyboard.press('Control+U');
  // Bold covers just `/b/c/d`, which by itself looks like a path. A click there has to open the
  // whole address.
  await run(String.raw`clear; printf 'https://example.com/a-\e[1m/b/c/d\e[0m\n'`);
  await shows('https://example.com/a-/b/c/d');
  await clickLink('/b/c/d');
  await expect.poll(() => home.opened()).toEqual(['https://example.com/a-/b/c/d']);
});

test('keys of the browser reach the shell, and its screen outlasts a visit to the chat', async () => {
  const { page } = client;
  // A browser would print, close the tab and reload on the last three. The search prompt of the
  // shell shows that Control+R came through and that the page is still there.
  for (const key of ['Control+U', 'Control+P', 'Control+W', 'Control+R']) await page.keyboard.press(key);
  await shows(/reverse-i-search/);
  await page.getByRole('button', { name: 'Chat', exact: true }).click();
  await openTerminal(page);
  await shows(/reverse-i-search/);
  // This leaves the search, and Control+U then clears the line that it may have left.
  await page.keyboard.press('Control+G');
  await page.keyboard.press('Control+U');
  await run('exit 0');
  await shows('[shell exited: 0]');
  // Enter alone starts a new shell after the first exit. After the second, further down, going to
  // the chat and back has to be enough.
  await run('');
  await run('clear; echo $((8 * 8))');
  await shows('64');
  await run('exit 0');
  await shows('[shell exited: 0]');
  await page.getByRole('button', { name: 'Chat', exact: true }).click();
  await promptField(page).and(page.locator(':focus')).waitFor();
  await openTerminal(page);
  await run('clear; echo $((7 * 7))');
  await shows('49');
});

test('Ctrl with a digit leads to another session, and not to the program', async () => {
  const { page } = client;
  // `cat` stays in the foreground and shows whether it was ended by a key that should have led
  // elsewhere.
  await run('clear; echo begun; cat');
  await shows('begun');
  // The first leads here, and would end the program.
  for (const key of ['Control+4', 'Control+5']) await page.keyboard.press(key);
  await promptField(page).and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Control+4');
  // The widget keeps its textarea out of sight, so waiting for it to be visible might never end.
  await terminalOf(page).locator('textarea:focus').waitFor({ state: 'attached' });
  await run('still here');
  // The line stands alone while `cat` runs. Typed at a shell it would have the prompt before it
  // and would not match.
  await shows('still here');
  await page.keyboard.press('Control+C');
});

test('a terminal that is first opened while the line is down starts when it is back', async () => {
  const { page, box } = client;
  await page.getByRole('treeitem', { name: 'Price table' }).click();
  await page.getByRole('button', { name: 'Session actions' }).filter({ visible: true }).waitFor();
  // The line goes before the terminal is opened, so the very first start is the one that fails.
  await box.goOffline();
  await openTerminal(page);
  await loseGpu();
  await shows('Failed to start terminal: No connection to your box');
  await box.comeBack();
  // No key has been pressed since, so the start was tried again by itself.
  await shows(/projects\/marketing/);
  await run('echo $((6 * 7))');
  await shows('42');
  expect((await lines()).join()).not.toContain('Failed');
});

test('a refused start is tried again with Enter, and a program with the oldest mouse protocol gets its clicks', async () => {
  const { page, box } = client;
  await page.getByRole('treeitem', { name: 'Landing page copy' }).click();
  await page.getByRole('button', { name: 'Session actions' }).filter({ visible: true }).waitFor();
  // The failure lasts until `mend` is called, so Enter below meets a box that can start shells
  // again.
  const mend = box.fail('pty:spawn', 'no pty is left');
  await openTerminal(page);
  await loseGpu();
  await shows('Failed to start terminal: no pty is left');
  await shows('[Enter starts it again]');
  mend();
  await run('');
  await shows(/projects\/marketing/);
  // The sequence turns on the oldest mouse reports, and `cat -v` makes their control characters
  // readable.
  await run(String.raw`clear; printf '\e[?9h'; cat -v`);
  await shows(/^$/);
  // Clicks that come before the mode is on are not reported, so each round clicks again. A report
  // is Escape, `[M`, then the button plus 32 and the place. The left button is 0, which makes the
  // blank at the end of the expected text.
  await expect
    .poll(async () => {
      await terminalOf(page)
        .locator('.xterm-screen')
        .click({ position: { x: 12, y: 30 } });
      return (await lines()).join('');
    })
    .toContain('^[[M ');
  await page.keyboard.press('Control+C');
});

test('each start of an agent’s own terminal has the launch options as they are by then, and waits for a change', async () => {
  const { page, box } = client;
  const skips = box.state.settings.launchers[0]!.flags[0]!;
  // Starts without launcher flags give an empty list, which `flatMap` drops. What remains is one
  // value for each start of the agent's terminal, in order.
  const starts = () =>
    box.calls.flatMap(({ channel, args }) =>
      channel === 'pty:spawn' ? ((args[0] as PtySpawn).launcher?.flags.skipPermissions ?? []) : [],
    );
  skips.value = true;
  await page.getByRole('button', { name: 'Chat', exact: true }).click();
  await page.getByRole('button', { name: 'Settings…' }).click();
  await page.getByRole('tab', { name: 'Extensions' }).click();
  // The change is kept waiting on its way, so the terminal is asked for while the box still has
  // the old value.
  const change = box.hold('launchers:set-flag');
  await page.getByRole('checkbox', { name: 'Skip permissions', checked: true }).click();
  await change.arrived();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Session actions' }).click();
  await page.getByRole('menuitem', { name: 'Claude Code' }).click();
  await terminalOf(page).waitFor();
  // A start that didn't wait would show up within this half second.
  await page.waitForTimeout(500);
  expect(starts()).toEqual([]);
  change.end();
  // There is one start, and it has the value from after the change. With `[true]` it would have
  // used the old one.
  await expect.poll(starts).toEqual([false]);

  await loseGpu();
  await shows(/\$$/);
  await run('exit');
  await shows('[Enter starts it again]');
  // On another device.
  skips.value = true;
  await run('');
  // The value was changed in the box alone, so the second start can't rely on what the window
  // remembers.
  await expect.poll(starts).toEqual([false, true]);
});

const row = (name: string) => client.page.getByRole('treeitem', { name });

test.each([
  ['a chat', 'Newsletter for March', 'marketing', 'shop'],
  ['the multiplexer', 'logs', 'shop', 'stall'],
])('a terminal of %s goes on under its project’s new name', async (_, name, project, newName) => {
  const { page } = client;
  // All rows have room. Else the rail moves when the first of two clicks folds its last project.
  await page.setViewportSize({ width: 1200, height: 1100 });
  await row(name).click();
  // The row of the multiplexer's window shows a terminal by itself, while a chat has to be
  // switched to it.
  if (name !== 'logs') await openTerminal(page);
  const prints = (line: string) =>
    expect
      .poll(async () => {
        // Each terminal has one, and it may be a new terminal.
        await loseGpu();
        return lines();
      })
      .toContain(line);
  await terminalOf(page).locator('textarea:focus').waitFor({ state: 'attached' });
  // The variable lives in this one shell. If it is still set after the renaming, the same process
  // goes on behind the new name.
  await run('marked=yes; clear; echo $((6 * 7))');
  await prints('42');
  await row(project).getByText(project).dblclick();
  await page.keyboard.type(`${newName}\n`);
  await row(newName).waitFor();
  // The result from before has to be on the screen still, without another command.
  await prints('42');
  await terminalOf(page).locator('textarea').focus();
  await run('clear; echo marked: $marked');
  await prints('marked: yes');
});

test('a new session under the number of a closed one has a terminal of its own', async () => {
  const { page, box } = client;
  await row('Refactor auth middleware').click();
  await openTerminal(page);
  await loseGpu();
  // The folder and the variable are both traces of the old shell that a new one must not have.
  await run('clear; cd /tmp; marked=yes; echo $((6 * 7))');
  await shows('42');
  await row('Refactor auth middleware').click({ button: 'right' });
  await page.getByRole('button', { name: 'Close session' }).click();
  await row('Refactor auth middleware').waitFor({ state: 'detached' });

  const lumerant = box.state.projects.find(({ tmuxSession }) => tmuxSession === 'lumerant')!;
  const { id, directory } = box.core.createSession(lumerant.defaultCwd);
  const fresh = { index: 1, name: 'Fresh', active: false, paneCurrentPath: directory, opencodeSessionId: id };
  lumerant.windows.push(fresh);
  // The box's state was changed directly, and this tells the window to take notice.
  box.core.projectsChanged();
  await row('Fresh').click();
  await openTerminal(page);
  await loseGpu();
  await run('clear; echo marked: $marked in $(basename $PWD)');
  // An unset variable leaves no word behind, so there is a single blank between `marked:` and
  // `in`. In the old shell the line would be `marked: yes in tmp`.
  await shows('marked: in lumerant');
});

test('a look at a window of the multiplexer stays with that when the windows are numbered anew', async () => {
  const { page, box } = client;
  // The project is looked up by its window, as an earlier test gave it another name.
  const stall = box.state.projects.find(({ windows }) => windows.some(({ name }) => name === 'logs'))!;
  const logs = stall.windows.find(({ name }) => name === 'logs')!;
  stall.windows.push({ ...logs, index: 4, name: 'prod-db' });
  box.core.projectsChanged();
  for (const name of ['prod-db', 'logs']) {
    await row(name).click();
    await loseGpu();
    await shows(/\$$/);
    // Each shell keeps the name of its window, so a mix-up after the renumbering shows in its
    // answer.
    await run(`clear; here=${name}; echo $((6 * 7))`);
    await shows('42');
  }
  // With the first window gone, the others move up and are numbered from 0. A terminal known by
  // its number alone would now belong to another window.
  stall.windows.shift();
  for (const [index, window] of stall.windows.entries()) window.index = index;
  box.core.projectsChanged();
  await row('Landing page copy').waitFor({ state: 'detached' });
  const isIn = async (name: string) => {
    await loseGpu();
    // The focus is waited for but not set, so this also shows that typing can go on without a
    // click.
    await terminalOf(page).locator('textarea:focus').waitFor({ state: 'attached' });
    await run('clear; echo in $here');
    await shows(`in ${name}`);
  };
  // Whoever types goes on in the same program.
  await isIn('logs');
  for (const name of ['prod-db', 'logs']) {
    await row(name).click();
    await isIn(name);
  }
});

test('a closed session’s terminal ends, and none whose window the box leaves out for a while', async () => {
  const { page, box } = client;
  const [hidden, closed] = ['Investigate 500s in /api/v1/orders', 'Deploy billing service'];
  const sessions = new Map(
    box.state.projects.flatMap(({ windows }) => windows.map(each => [each.name, each.opencodeSessionId])),
  );
  // It names those of the two sessions for which the box was told to end a terminal, going by the
  // session id at the start of the first argument.
  const ended = () =>
    [hidden, closed].filter(name =>
      box.calls.some(
        ({ channel, args }) => channel === 'pty:kill' && `${args[0]}`.startsWith(sessions.get(name)!),
      ),
    );
  for (const name of [hidden, closed]) {
    await row(name).click();
    await openTerminal(page);
    await loseGpu();
    await run('clear; marked=yes; echo $((6 * 7))');
    await shows('42');
  }
  // The full list is kept, and filtering makes a new one, so the project can come back later just
  // as it was.
  const { projects } = box.state;
  box.state.projects = projects.filter(({ tmuxSession }) => tmuxSession !== 'lumerant');
  box.core.projectsChanged();
  await row(hidden).waitFor({ state: 'detached' });
  await row(closed).click({ button: 'right' });
  await page.getByText('Its terminal ends too.').waitFor();
  await page.getByRole('button', { name: 'Close session' }).click();
  // Once the first end has been reported, the exact comparison below shows whether the hidden
  // session's terminal was ended as well.
  await expect.poll(ended).not.toEqual([]);
  expect(ended()).toEqual([closed]);
  box.state.projects = projects;
  box.core.projectsChanged();
  await row(hidden).click();
  await loseGpu();
  await run('clear; echo marked: $marked');
  // The variable has outlasted the time without a row, so it is the same shell.
  await shows('marked: yes');
});

test('after a dropped line, and in a new window, all is shown once and no answer is typed', async () => {
  const { page, box } = client;
  // It runs the given step and then waits for a start request made after it, by which the window
  // joins its terminal again. Requests from before the step don't count.
  const joined = async (act: () => unknown) => {
    const calls = box.calls.length;
    await act();
    const hasSpawned = () => box.calls.slice(calls).some(({ channel }) => channel === 'pty:spawn');
    await expect.poll(hasSpawned).toBe(true);
    // The box tells its last output again a moment later.
    await page.waitForTimeout(1000);
  };
  // Lines of digits alone are the output of `seq`. A screen shown twice would give 1, 2, 3 twice
  // over.
  const words = async () => (await lines()).filter(line => /^\d+$/.test(line));
  await row('Add CSV export').click();
  await openTerminal(page);
  await loseGpu();
  const { begin, done } = makeSigns();
  // Both sequences are questions that the widget answers as if keys were typed. The second answer
  // ends in R, so `read` swallows them up to there. When old output is shown again, a repeated
  // answer would have no such reader and would land at the prompt.
  await run(String.raw`printf '\e[c\e[6n'; read -sd R; seq 3`);
  await shows('3');
  await run(
    String.raw`(until [ -e ${begin} ]; do sleep .1; done; printf '\e[c'; echo while away; touch ${done}) &`,
  );
  // The shell reports the job by its number, so it is running before the line goes.
  await shows(/^\[1\] \d+$/);
  await joined(async () => {
    await dropLine();
    // The background job now asks its question and prints while no window listens, and `done`
    // tells when that is over.
    writeFileSync(begin, '');
    await expect.poll(() => existsSync(done)).toBe(true);
    await box.comeBack();
  });
  await shows(/while away$/);
  expect(await words()).toEqual(['1', '2', '3']);
  // The window starts empty here and has to get everything from the box. The reload also discards
  // what `beforeAll` patched into the page.
  await joined(() => page.reload());
  await shows(/while away$/);
  expect(await words()).toEqual(['1', '2', '3']);
  // An answer typed by mistake would stand behind the prompt, and the last line would no longer
  // end in `$`.
  expect((await lines()).findLast(line => line)).toMatch(/(\$|while away)$/);
});

test('a program that ended while the line was down leaves the screen to the next', async () => {
  const { box } = client;
  const { begin, done } = makeSigns();
  await loseGpu();
  // A shell that has ended is there until the box has heard of it.
  const end = `kill -9 $$; while kill -0 $$; do sleep .1; done 2>/dev/null; touch ${done}`;
  await run(`clear; (until [ -e ${begin} ]; do sleep .1; done; ${end}) &`);
  // The program switches to the alternate screen, clears it and goes to its top left corner. The
  // `H` ends that last sequence, and the text begins with `it`.
  await run(String.raw`printf '\e[?1049h\e[2J\e[Hit fills the screen\n'; cat`);
  await shows('it fills the screen');
  await dropLine();
  writeFileSync(begin, '');
  await expect.poll(() => existsSync(done)).toBe(true);
  await box.comeBack();
  await shows('[the program has ended]');
  await run('echo $((6 * 7))');
  await shows('42');
  // The killed program could not switch back from its screen, so that has to be done for it.
  expect(await lines()).not.toContain('it fills the screen');
});

test('a new window draws a running program’s screen apart from what stood there before', async () => {
  const { page, box } = client;
  // The box is shared with the tests that follow, so its old value is put back at the end.
  const { startUpMs } = box.terminals;
  onTestFinished(() => {
    box.terminals.startUpMs = startUpMs;
  });
  // The box would tell again that the screen was cleared.
  await run('clear; exit');
  await shows('[Enter starts it again]');
  await run('');
  // `%.0s` uses up one number without printing it, so the line `full` appears 20 times.
  await run(String.raw`draw() { printf '\e[H\e[2J'; printf 'full\n%.0s' {1..20}; }; echo before`);
  await shows('before');
  // The program draws on the alternate screen, draws again when the size changes, and leaves that
  // screen on Ctrl+C. The short `read` in the loop lets the traps run soon after their signal.
  await run(
    String.raw`(trap draw WINCH; trap "printf '\e[?1049l'; exit" INT; printf '\e[?1049h'; draw; while :; do read -t .05; done)`,
  );
  await shows('full');
  box.terminals.startUpMs = 250;
  await page.reload();
  await shows('full');
  // It is drawn anew a moment later.
  await page.waitForTimeout(1000);
  await terminalOf(page).locator('textarea').focus();
  // Leaving the alternate screen uncovers what is beneath it. If the new window had drawn the
  // program there, `full` would stand beside `before`.
  await page.keyboard.press('Control+C');
  await shows('before');
  expect(await lines()).not.toContain('full');
});

test('output that the box no longer remembers has a sign, with a progress bar in it too', async () => {
  const { page, box } = client;
  const { begin, done } = makeSigns();
  // One `seq 1000` is 3893 bytes, and 60 rounds make over 230,000 while the line is down. After
  // each, `bar` is printed, and the sequences go up a line and erase it, as a progress bar does.
  await run(
    String.raw`clear; echo waits; until [ -e ${begin} ]; do sleep .1; done; for n in {1..60}; do seq 1000; printf 'bar\n\e[A\e[K'; done; touch ${done}`,
  );
  await shows('waits');
  await dropLine();
  writeFileSync(begin, '');
  await expect.poll(() => existsSync(done)).toBe(true);
  await box.comeBack();
  await shows('1000');
  await page.keyboard.press('Control+Shift+F');
  // The sign stands far above the last lines, outside the rows that are read. The search brings it
  // onto the screen.
  await page.keyboard.type('left out');
  await shows('[output left out]');
  await page.getByRole('button', { name: 'Close (Esc)' }).click();
});

test('a half-written line stays when the box has restarted its shells', async () => {
  const { page, box } = client;
  await run('clear');
  await page.keyboard.type('echo half');
  await shows(/echo half$/);
  await dropLine();
  // The shells end while the window can't hear of it, so the box has to start a new one on return.
  box.terminals.stop();
  await box.comeBack();
  await shows(/\$$/);
  // The shell draws its prompt anew a moment later.
  await page.waitForTimeout(1000);
  await run('echo $((6 * 7))');
  await shows('42');
  // The half line remains as text above the new prompt. The new shell didn't get it, or the sum
  // typed after it would not have been worked out.
  await shows(/echo half$/);
});

test('a new program keeps the size that it began with, and the next one’s table its first line', async () => {
  const { page, box } = client;
  const { launchers } = box.terminals;
  // Later starts of a shell have to get a real one again, even if this test fails.
  onTestFinished(() => void launchers.delete('shell'));
  // The set takes the width at the start and each one told later. A size of 1 means that the
  // program never had to change.
  const widths = new Set<number>();
  launchers.set('shell', (screen, { cols }) => {
    widths.add(cols);
    screen.print('ready');
    return { write() {}, resize: width => widths.add(width) };
  });
  await run('clear; exit');
  await shows('[Enter starts it again]');
  await run('');
  await shows('ready');
  // The box is told the size a moment later.
  await page.waitForTimeout(1000);
  expect(widths.size).toBe(1);

  // The edge is 112 characters long and each numbered row 88, so the edge is what wraps first in a
  // narrow terminal.
  const edge = `+${'-'.repeat(110)}+`;
  const table = [edge, '| Name', edge, ...Array.from({ length: 9 }, (_, n) => `| ${n} ${'.'.repeat(84)}`)];
  await dropLine();
  box.terminals.stop();
  // It is replaced after the old program has ended and before the line is back, so the next start
  // prints the table at once.
  launchers.set('shell', screen => {
    screen.print(table.join('\r\n'));
    return { write() {} };
  });
  await box.comeBack();
  await shows(/^\| 8/);
  // The rows are joined without a break, so a wrapped edge becomes whole again. A first line that
  // was lost or written over would leave no edge before `| Name`.
  expect((await lines()).join('')).toContain(`${edge}| Name${edge}| 0`);
});
