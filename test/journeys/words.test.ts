/** No typed word is lost and none is sent twice, whatever the line does. WALK_SEEDS="1 2 3" tries other walks. */
import { writeFileSync } from 'node:fs';
import type { Locator } from 'playwright-core';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import { routine } from '../../src/renderer/demo/routines/fixtures.ts';
import type { WindowApi } from '../../src/shared/api.ts';
import type { PlanProposal } from '../../src/shared/chat.ts';
import { tellAsks } from '../box/agents/session.ts';
import { startBox } from '../box/box.ts';
import { addProject, workday } from '../box/fixtures.ts';
import { onTheForge } from '../box/forge-fixture.ts';
import { bash, todo } from '../box/script.ts';
import { expectAccessible } from '../support/axe.ts';
import { type Desk, desksOf } from '../support/desks.ts';
import { configFile } from '../support/desktop.ts';
import { promptField, startPaired } from '../support/paired.ts';

declare const api: WindowApi;

const NAMES = ['Billing', 'Newsletter', 'Key rotation'];
const SEEDS = (process.env.WALK_SEEDS ?? '302').split(' ').map(Number);
const STEPS = 30;

let client: Awaited<ReturnType<typeof startPaired>>;
afterEach(() => client?.stop());

const field = () => promptField(client.page);
const shown = (text: string) => client.page.getByText(text).filter({ visible: true }).first();
const wordsIn = (text: string): string[] => text.match(/word\d+x/g) ?? [];

async function start() {
  client = await startPaired(agents => {
    addProject(agents, 'infra', 'main', NAMES);
    onTheForge(agents.core);
    const { projects, routines } = agents.core.state;
    const directory = projects[0]!.defaultCwd;
    const sweep = { id: 'sweep', name: 'Sweep', cron: '0 6 * * *', directory, projectName: 'infra' };
    routines.routines.push(routine(sweep));
  });
  return client;
}

/** Its row may move away under the pointer: then another chat opens, and its user tries again. */
async function open(name: string) {
  const title = client.page.getByTitle(`infra / ${name}`).filter({ visible: true });
  const tryIt = async () => {
    await client.page.getByRole('treeitem', { name }).first().click();
    return title.waitFor({ timeout: 3000 }).then(
      () => true,
      () => false,
    );
  };
  await expect.poll(tryIt).toBe(true);
}

function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

/** What the agent keeps of a question: there the page finds an answer of which it has heard nothing. */
function answeredCall(sessionID: string, tool: { messageID: string; callID: string }, given: string[][]) {
  const { messageID, callID } = tool;
  const time = { created: Date.now(), completed: Date.now() };
  const state = { status: 'completed', input: {}, output: given.flat().join() } as const;
  return {
    info: { id: messageID, sessionID, role: 'assistant', time } as const,
    parts: [{ id: callID, messageID, callID, type: 'tool', tool: 'question', state } as const],
  };
}

/**
 * A user who writes, sends and switches, while the line breaks and other devices are at work. `steps` has a list for each
 * subject; whoever adds one whose words end elsewhere tells `wordsElsewhere` where to look. A field beside the chats only
 * needs its entry in `desksOf`.
 */
async function beginWalk(seed: number) {
  const { box, page } = await start();
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const desks = desksOf(client);
  const random = seeded(seed);
  const pick = <T>(choices: readonly T[]): T => choices[Math.floor(random() * choices.length)]!;
  const project = box.state.projects[0]!;
  /** Of each chat that was ever open, as the box last had it. */
  const chats = new Map(project.windows.map(window => [window.name, window]));
  const isOpen = (name: string) => project.windows.includes(chats.get(name)!);
  const openNames = () => project.windows.map(({ name }) => name);
  const sessionOf = (name: string) => box.core.session(chats.get(name)!.opencodeSessionId!);
  const typedIn = new Map<string, string>();
  const held: string[] = [];
  let front = NAMES[0]!;

  /** In one piece, to whichever panel the window has by then. */
  const type = async () => {
    const word = `word${typedIn.size}x`;
    typedIn.set(word, front);
    const insert = (input: HTMLTextAreaElement, text: string) => {
      input.focus();
      input.setSelectionRange(input.value.length, input.value.length);
      return input === document.activeElement && document.execCommand('insertText', false, text);
    };
    await expect.poll(() => field().evaluate(insert, ` ${word}`)).toBe(true);
  };
  const sendAfter = (mishap: () => unknown) => async () => {
    const hold = `turn ${typedIn.size}`;
    held.push(hold);
    box.script([{ say: 'On it.' }, { hold }]);
    await type();
    await mishap();
    await page.keyboard.press(pick(['Enter', 'Enter', 'Alt+Enter']));
  };
  const send = sendAfter(() => {});
  const loseAnswer = (channel: string) => {
    const stop = box.intercept(channel, async (_, answer) => {
      stop();
      await answer();
      return null;
    });
  };
  const reconnect = () => page.evaluate(() => api.connectionRetryNow());
  const endTurns = () => {
    for (const hold of held) box.release(hold);
  };
  const goTo = async (name: string) => {
    front = name;
    await open(name);
  };

  /** Another device changes the list of windows. */
  const list = (windows: typeof project.windows) => {
    project.windows = windows;
    box.core.projectsChanged();
  };
  const renumber = () => list(project.windows.map((window, index) => Object.assign(window, { index })));
  const withoutFront = () => project.windows.filter(window => window !== chats.get(front));

  /** Key by key. */
  const typeInto = async (input: Locator, where: string) => {
    const word = `word${typedIn.size}x`;
    typedIn.set(word, where);
    await input.evaluate((field: HTMLTextAreaElement) => {
      field.focus();
      field.setSelectionRange(field.value.length, field.value.length);
    });
    await page.keyboard.type(` ${word}`);
  };
  const closeDialogs = async () => {
    const dialog = page.locator('[aria-modal]:not([data-closing])');
    for (let press = 0; press < 8 && (await dialog.count()) > 0; press += 1) {
      await page.keyboard.press('Escape');
      await page.waitForTimeout(50);
    }
  };
  /** On a broken line a screen may come up without its field: then its user tries again. */
  const reach = async (name: string) => {
    const { open, field } = desks[name]!;
    const tryIt = async () => {
      await closeDialogs();
      const opening = open().then(() => field().waitFor({ timeout: 3000 }));
      return opening.then(
        () => true,
        () => false,
      );
    };
    await expect.poll(tryIt).toBe(true);
    return field();
  };
  const key = (chord: string) => () => page.keyboard.press(chord);
  const draft = async () => {
    await key('Control+t')();
    await typeInto(page.getByRole('textbox', { name: 'Prompt' }).filter({ visible: true }), 'a new session');
  };
  /** To a chat, by any way there is. */
  const leave = async () => {
    const name = pick(openNames());
    const ways: (() => Promise<unknown>)[] = [
      async () => {},
      key('Escape'),
      key(`Control+${openNames().indexOf(name) + 1}`),
      async () => {
        await key('Control+k')();
        await page.keyboard.type(name);
        await key('Enter')();
      },
      async () => {
        await key('Control+,')();
        await page.getByRole('dialog', { name: 'Settings' }).waitFor();
        await key('Escape')();
      },
      draft,
    ];
    await pick(ways)();
    await closeDialogs();
    await goTo(name);
  };
  const stumble = () =>
    pick<() => unknown>([
      () => {},
      () => {},
      () => box.dropSockets(),
      () => box.restart(),
      () => box.core.projectsChanged(),
    ])();
  const writeAt = (name: string) => async () => {
    const { channel, send } = desks[name]!;
    const input = await reach(name);
    stumble();
    await typeInto(input, name);
    if (random() < 0.5) {
      pick<() => unknown>([
        () => {},
        () => loseAnswer(channel),
        () => box.fail(channel, pick(['network', 'The disk is full.']), 1),
      ])();
      await send();
    }
    await leave();
  };

  /** The words that arrived as answers. */
  const answered: string[] = [];
  const ask = (proposal?: PlanProposal) => async () => {
    if (!isOpen(front)) return;
    const session = sessionOf(front);
    if (session.questions.length > 0) return;
    const id = `ask ${typedIn.size}`;
    const questions = [{ header: 'Day', question: 'When?', options: [] }];
    const request = {
      id,
      requestId: id,
      sessionID: session.id,
      questions,
      tool: { messageID: `msg ${id}`, callID: id },
      ...(proposal && { plan: proposal }),
    };
    const answer = (given: string[][] | null) => {
      session.questions = session.questions.filter(each => each.request !== request);
      answered.push(...wordsIn(JSON.stringify(given)));
      if (given) session.messages.push(answeredCall(session.id, request.tool, given));
      tellAsks(box.core, session);
    };
    // An agent asks in its turn, and the page has that before the question.
    if (session.messages.some(({ info }) => info.role === 'assistant'))
      await page
        .locator('[data-role=assistant]')
        .filter({ visible: true })
        .first()
        .waitFor({ timeout: 3000 })
        .catch(() => {});
    session.questions.push({ request, answer });
    tellAsks(box.core, session);
    const input = page
      .getByLabel(proposal ? 'Feedback on the plan' : 'Your own answer: When?')
      .filter({ visible: true })
      .first();
    // The page dismisses what a turn has asked that is over.
    const isAsked = () => session.questions.some(each => each.request === request);
    await expect.poll(async () => !isAsked() || input.isVisible()).toBe(true);
    if (!isAsked()) return;
    await typeInto(input, front);
    await pick<() => unknown>([
      () => {},
      leave,
      () => answer(null),
      async () => {
        if (random() < 0.5) loseAnswer('opencode:question-reply');
        await key('Enter')();
      },
    ])();
  };

  const steps = {
    fields: Object.keys(desks).map(writeAt),
    cards: [ask(), ask({ title: 'The move', text: '' })],
    drafts: [
      async () => {
        await draft();
        await leave();
      },
    ],
    writing: [type, send, send, endTurns, endTurns],
    line: [
      sendAfter(() => loseAnswer('opencode:prompt')),
      sendAfter(() => box.fail('opencode:prompt', pick(['network', 'Too long.']), 1)),
      sendAfter(() => box.dropSockets()),
      async () => {
        box.restart();
        await reconnect();
      },
      async () => {
        await sendAfter(() => box.goOffline())();
        await box.comeBack();
        await reconnect();
      },
    ],
    sessions: [
      () => goTo(pick(openNames())),
      async () => {
        if (random() < 0.5) loseAnswer('opencode:clear-session');
        const detail = { sessionId: sessionOf(front).id };
        await page.evaluate(detail => dispatchEvent(new CustomEvent('brelo-run-clear', { detail })), detail);
      },
      // Another device clears.
      () => {
        if (!isOpen(front)) return;
        chats.get(front)!.opencodeSessionId = box.core.createSession(sessionOf(front).directory).id;
        box.core.projectsChanged();
      },
    ],
    windows: [
      () => {
        list(project.windows.toReversed());
        renumber();
      },
      // The box misses one for a moment.
      async () => {
        const before = project.windows;
        list(withoutFront());
        await type();
        list(before);
      },
      // Another device closes one, and begins another.
      () => {
        if (random() < 0.5 || !isOpen(front)) return;
        const { id, directory } = box.core.createSession(sessionOf(front).directory);
        const fresh = { ...project.windows[0]!, index: 90 + chats.size, name: `Later ${chats.size}` };
        const window = { ...fresh, paneCurrentPath: directory, opencodeSessionId: id };
        chats.set(window.name, window);
        list([...withoutFront(), window]);
        renumber();
      },
    ],
  };

  /** What stands unsent in closed chats is offered as new sessions. */
  const wordsElsewhere = async () => {
    const offered = page
      .getByRole('treeitem')
      .filter({ has: page.getByLabel('Discard this new session', { exact: true }) });
    const words: string[] = [];
    for (const row of await offered.all()) {
      await row.click();
      await page.waitForTimeout(100);
      words.push(...wordsIn(await page.getByRole('textbox', { name: 'Prompt' }).inputValue()));
    }
    return words;
  };

  /** Where the writer of a field finds its words, and what has arrived from there. */
  const wordsAt = async (name: string) => {
    const { onBox } = desks[name]!;
    const retry = page.getByRole('button', { name: 'Retry send' }).filter({ visible: true });
    const input = await reach(name);
    if (await retry.count()) await retry.first().click();
    return [...wordsIn(await input.inputValue()), ...wordsIn(JSON.stringify(onBox?.() ?? ''))].sort();
  };

  const fields = Object.keys(desks);
  return {
    steps,
    pick,
    typedIn,
    sessionOf,
    isOpen,
    openNames,
    goTo,
    reconnect,
    wordsElsewhere,
    answered,
    fields,
    wordsAt,
    closeDialogs,
  };
}

test.each(SEEDS)(
  'after walk %i every word has arrived once, stands in its field, or is offered again',
  { timeout: 400_000 },
  async seed => {
    const walk = await beginWalk(seed);
    const { box, page } = client;
    const { typedIn, sessionOf } = walk;
    const steps = Object.values(walk.steps).flat();
    await walk.goTo(NAMES[0]!);
    for (let step = 0; step < STEPS; step += 1) await walk.pick(steps)();
    await walk.reconnect();

    // Rows are drawn only near the window.
    await page.setViewportSize({ width: 1000, height: 3000 });
    const askedIn = ({ messages, inbox }: ReturnType<typeof sessionOf>) => [
      ...messages.flatMap(({ info, parts }) => (info.role === 'user' ? wordsIn(JSON.stringify(parts)) : [])),
      ...inbox.waiting.flatMap(({ text }) => wordsIn(text)),
    ];
    const arrived = () => [...[...box.state.sessions.values()].flatMap(askedIn), ...walk.answered];
    const typedWhere = (isWanted: (name: string) => boolean) =>
      [...typedIn].flatMap(([word, name]) => (isWanted(name) ? word : [])).sort();

    for (const name of walk.openNames()) {
      await walk.goTo(name);
      const own = typedWhere(where => where === name);
      const look = async () => {
        const fields = page.locator('main').locator('textarea, input[type=text], input:not([type])');
        const texts = await fields
          .filter({ visible: true })
          .evaluateAll(all => all.map(input => (input as HTMLInputElement).value));
        const written = texts.flatMap(wordsIn);
        // A chat that was cleared and has moved, both in one list, is a closed one to the page.
        const offered = await page.evaluate(() => localStorage.getItem('brelo:unsent:drafts') ?? '');
        const elsewhere = [...arrived(), ...wordsIn(offered)].filter(word => own.includes(word));
        return [...elsewhere, ...written].sort();
      };
      await expect.poll(look).toEqual(own);

      const screen = async () => ({
        words: wordsIn(await page.locator('main').innerText()).sort(),
        running: await page.getByRole('button', { name: 'Stop the running turn' }).isVisible(),
      });
      await expect
        .poll(async () => {
          const session = sessionOf(name);
          expect(await screen()).toEqual({ words: askedIn(session).sort(), running: session.running });
          return true;
        })
        .toBe(true);
    }

    for (const name of walk.fields) {
      const own = typedWhere(where => where === name);
      if (own.length > 0) await expect.poll(() => walk.wordsAt(name)).toEqual(own);
      await walk.closeDialogs();
    }

    const closed = typedWhere(name => !walk.isOpen(name) && !walk.fields.includes(name));
    const look = async () =>
      [...arrived(), ...(await walk.wordsElsewhere())].filter(word => closed.includes(word)).sort();
    await expect.poll(look).toEqual(closed);
  },
);

test('under a waiting request, what the user sends is seen and allows nothing; after a jump Escape stops', async () => {
  const { box, page } = await start();
  await page.setViewportSize({ width: 800, height: 560 });
  box.script([bash('npm run drop-old', '', { needs: { permission: 'bash' } })]);
  await open('Billing');
  await field().fill('Tidy up');
  await field().press('Enter');
  await shown('Allow once').waitFor();
  await field().fill("No, don't run that");
  await field().press('Enter');
  const isInSight = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  };
  await expect.poll(() => shown("No, don't run that").evaluate(isInSight)).toBe(true);
  for (const key of ['Enter', 'Enter', 'Space']) await page.keyboard.press(key);
  const edges = (element: Element) => {
    const { left, right } = element.getBoundingClientRect();
    return [left, right];
  };
  const hasEdgesOfField = async (name: string) =>
    expect(await page.getByRole('article', { name }).first().evaluate(edges)).toEqual(
      await field().locator('../..').evaluate(edges),
    );
  await hasEdgesOfField('Run a shell command?');
  await expectAccessible(page);

  await open('Newsletter');
  box.script([{ ask: [{ header: 'Day', question: 'When?', options: [{ label: 'Friday' }] }] }]);
  await field().fill('Send it out');
  await field().press('Enter');
  await hasEdgesOfField('Day');
  await page.keyboard.press('Control+k');
  await page.getByRole('dialog').getByRole('textbox').or(page.getByRole('combobox')).fill('Billing');
  await page.keyboard.press('Enter');
  await shown('Allow once').waitFor();
  await expect.poll(() => field().evaluate(input => input === document.activeElement)).toBe(true);
  await page.keyboard.press('Escape');
  await box.waitForCall('opencode:abort');
  expect(box.calls.filter(({ channel }) => channel === 'opencode:permission-reply')).toEqual([]);
});

test('a key that follows a switch within the same frame never reaches the chat that was left', async () => {
  const { box, page } = await start();
  for (const name of ['Billing', 'Newsletter']) {
    await open(name);
    box.script([{ say: `${name} is under way.` }, { hold: name }]);
    await field().fill('Go');
    await field().press('Enter');
    await shown(`${name} is under way.`).waitFor();
  }
  const pressAtOnce = async (presses: KeyboardEventInit[]) => {
    for (const press of presses) {
      const event = new KeyboardEvent('keydown', { ...press, bubbles: true, cancelable: true });
      document.activeElement?.dispatchEvent(event);
      await Promise.resolve();
    }
  };
  const escapeAfterSwitchTo = async (key: string) => {
    await field().focus();
    await page.evaluate(pressAtOnce, [{ key, ctrlKey: true }, { key: 'Escape' }]);
  };
  // The third has never been opened, and has no field yet.
  await escapeAfterSwitchTo('3');
  await open('Newsletter');
  await escapeAfterSwitchTo('1');
  const { args } = await box.waitForCall('opencode:abort');
  expect(args).toEqual([box.state.projects[0]!.windows[0]!.opencodeSessionId]);
});

/** Without a word to the page. */
async function restart() {
  await client.close();
  client = { ...client, page: await client.open() };
}

const newSession = () => client.page.getByRole('textbox', { name: 'Prompt' });
const openNewSession = () => client.page.getByRole('treeitem', { name: /^new session/ }).click();

/** What is clicked beside each field, one after the other; after a ">" in the list that has opened. */
const CLICKS: [place: string, clicks: string][] = [
  [
    'a chat',
    `the plans, Permissions on, Plan mode, Plan mode, Pick model > Server default, Pick effort > High, secrets,
    Handoff:, Dismiss todo list, Context usage, Session actions > Chat`,
  ],
  ['a chat whose box is full', 'Bypassing, Dismiss'],
  ['an answer', 'May, Plan mode'],
  ['the CTO', 'Bypassing, Work inspector, Pick effort > High'],
  ['a comment', 'Approve'],
  ['a new routine', 'Weekly, Model: > Default, Make changes'],
  ['a new session', 'worktree, Plan mode, Pick model > Server default, worktree, /projects/infra > Cancel'],
];

test('after a click beside a field the keys go on in it, and Enter sends', { timeout: 400_000 }, async () => {
  const { box, page } = await start();
  const ask = async () => {
    const options = [{ label: 'Friday' }, { label: 'May' }];
    box.script([{ ask: [{ header: 'Prices', question: 'Until when?', options }] }]);
    await open('Newsletter');
    await field().fill('Raise the prices');
    await field().press('Enter');
  };
  const pull = box.state.forge.pulls[0]!;
  const anchor = { path: pull.files[0]!.path, line: 42, side: 'RIGHT' };
  pull.draft = { headSha: pull.headSha, comments: [{ id: 'later', body: 'Not before Monday.', anchor }] };
  const desks: Record<string, Pick<Desk, 'open' | 'field'>> = {
    ...desksOf(client),
    'a chat': { open: () => open('Billing'), field },
    'a chat whose box is full': { open: async () => box.fail('config:update', 'No room left'), field },
    'an answer': {
      open: ask,
      field: () => page.getByLabel('Your own answer').filter({ visible: true }).last(),
    },
    'a new session': { open: () => page.keyboard.press('Control+t'), field: newSession },
  };
  const click = (name: string) =>
    page
      .getByTitle(name)
      .or(page.getByRole('button', { name }))
      .or(page.getByText(name, { exact: true }))
      .filter({ visible: true })
      .last()
      .click();
  const work = [{ todos: [todo('Look', 'in_progress')] }, bash('git status', 'clean')];
  box.script([...work, { say: 'Looking at [the plans](https://example.org)' }, { hold: 'look' }]);
  await open('Billing');
  await field().fill('Look');
  await field().press('Enter');
  await shown('the plans').waitFor();

  // It can't be pressed, and takes no focus either.
  await page.getByRole('button', { name: 'Fast mode' }).filter({ visible: true }).click({ force: true });
  await expect.poll(() => field().evaluate(input => input === document.activeElement)).toBe(true);

  // Who hasn't written anything reads on by the arrows, and Escape belongs to what has been opened.
  await click('git status');
  await page.keyboard.press('ArrowUp');
  expect(await field().inputValue()).toBe('');
  await click('secrets');
  await page.keyboard.press('Escape');
  await click('secrets');

  for (const [place, clicks] of CLICKS) {
    const desk = desks[place]!;
    await desk.open();
    await desk.field().fill('a-z');
    await page.keyboard.press('ArrowLeft');
    for (const [at, steps] of clicks.split(/,\s+/).entries()) {
      for (const step of steps.split(' > ')) await click(step);
      await page.keyboard.press('Backspace');
      await page.keyboard.type(`${at}`);
      await expect.poll(() => desk.field().inputValue(), { message: `${place}: ${steps}` }).toBe(`a${at}z`);
    }
  }
  await page.keyboard.press('Enter');
  await box.waitForCall('opencode:prompt', ({ text }) => text === 'a4z');
  expect(box.state.config.chatAutoAllow).toBe(true);
  expect(box.calls.filter(({ channel }) => channel === 'opencode:abort')).toEqual([]);

  // Whoever goes back into the field means its agent.
  await open('Billing');
  await click('Plan mode');
  await field().click();
  await page.keyboard.press('Escape');
  await box.waitForCall('opencode:abort');
});

test('a closed window loses nothing that was written, and keeps nothing that was sent', async () => {
  const { box, page } = await start();
  await open('Newsletter');
  await field().fill('Sent already');
  await field().press('Enter');
  await box.waitForCall('opencode:prompt');
  await open('Key rotation');
  await field().fill('For the keys');
  await page.keyboard.press('Control+t');
  await newSession().fill('A new session');
  await page.getByRole('button', { name: /^Plan/ }).click();
  await open('Billing');
  await page.keyboard.type('In mid-w');

  await page.close();
  await restart();
  await expect.poll(() => field().inputValue()).toBe('In mid-w');
  await open('Newsletter');
  expect(await field().inputValue()).toBe('');
  await open('Key rotation');
  expect(await field().inputValue()).toBe('For the keys');
  await openNewSession();
  expect(await newSession().inputValue()).toBe('A new session');
  expect(await client.page.getByRole('button', { name: /^Plan/ }).getAttribute('aria-pressed')).toBe('true');

  // An install has paired the host with another box, and the window was closed before it heard of that.
  const next = await startBox({ fixture: workday });
  onTestFinished(() => next.stop());
  writeFileSync(configFile(client.home), JSON.stringify(next.pair()));
  await restart();
  await client.page.getByRole('treeitem', { name: 'Investigate 500s' }).first().waitFor();
  const kept = await client.page.evaluate(() => JSON.stringify(localStorage));
  expect(kept).not.toMatch(/In mid-w|For the keys|A new session/);
});

test('after a machine was shut down nothing that was sent stands unsent, and the last words are there', async () => {
  const { box, page } = await start();
  await open('Billing');
  await field().fill('Sent already');
  // The browser writes what it is given at first sooner than the rest.
  await page.waitForTimeout(6000);
  await field().press('Enter');
  await box.waitForCall('opencode:prompt');
  await open('Newsletter');
  await page.keyboard.type('The last words');
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).toContain('The last words');
  // Unless it is told to hurry, the browser takes five seconds.
  await page.waitForTimeout(3000);
  const browser = await page.context().browser()!.newBrowserCDPSession();
  // It has no time for an answer.
  void browser.send('Browser.crash').catch(() => {});
  await page.waitForEvent('close');

  await restart();
  await open('Newsletter');
  expect(await field().inputValue()).toBe('The last words');
  await open('Billing');
  expect(await field().inputValue()).toBe('');
});

test('a window closes only at its user’s word while a prompt is on its way, and a crash loses no word of it', async () => {
  const { box, page } = await start();
  const begin = async (text: string) => {
    await page.keyboard.press('Control+t');
    await newSession().fill(text);
    await newSession().press('Enter');
  };
  const stay = async () => {
    const question = page.waitForEvent('dialog');
    await page.close({ runBeforeUnload: true });
    await (await question).dismiss();
  };
  const ways = [box.hold('tmux:new-window'), box.hold('opencode:prompt')];
  await begin('Work through the night');
  for (const way of ways) {
    await way.arrived();
    await stay();
    way.end();
  }
  await box.waitForCall('opencode:prompt');

  const mends = (['opencode:prompt', 'opencode:inbox'] as const).map(call => box.fail(call, 'network'));
  await field().fill('And tomorrow');
  await field().press('Enter');
  await shown('No answer from your box').waitFor();
  await stay();
  for (const mend of mends) mend();
  await expect.poll(() => field().inputValue()).toBe('And tomorrow');

  const lost = box.hold('tmux:new-window');
  await begin('And the next day');
  await lost.arrived();
  await page.waitForFunction(() => JSON.stringify(localStorage).includes('And the next day'));
  await restart();
  await openNewSession();
  expect(await newSession().inputValue()).toBe('And the next day');
});

/** As the browser would tell the page that its window is closed. */
const closingAsks = () =>
  client.page.evaluate(() => !dispatchEvent(new Event('beforeunload', { cancelable: true })));

test('closing asks for words that would be lost, and for no field that was only opened or emptied again', async () => {
  const { page } = await start();
  for (const [name, { open: reach, field }] of Object.entries(desksOf(client))) {
    await open('Billing');
    await reach();
    await field().focus();
    const asks = [await closingAsks()];
    for (const key of ['x', 'Backspace']) {
      await page.keyboard.press(key);
      asks.push(await closingAsks());
    }
    // The CTO's field is there again.
    expect([name, ...asks]).toEqual([name, false, name !== 'the CTO', false]);
    while ((await page.locator('[aria-modal]:not([data-closing])').count()) > 0)
      await page.keyboard.press('Escape');
  }
  await open('Billing');
  for (const name of ['secrets', '+ Add secret'])
    await page.getByRole('button', { name, exact: true }).filter({ visible: true }).last().click();
  expect(await closingAsks()).toBe(false);
  await page.getByLabel('Value').fill('x');
  expect(await closingAsks()).toBe(true);
  await page.getByLabel('Value').fill('');
  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name: 'Models' }).click();
  const edit = page.getByRole('button', { name: /^Edit / }).first();
  await edit.click();
  for (const text of ['x', '']) {
    await page.getByRole('textbox', { name: 'Description' }).fill(text);
    expect(await closingAsks()).toBe(text !== '');
  }
});

test('a window whose storage is full closes only at its user’s word while something stands unsent', async () => {
  const { page } = await start();
  await open('Billing');
  await page.evaluate(() => {
    for (let length = 2 ** 23; length >= 1; length /= 2) {
      try {
        localStorage.setItem(`full ${length}`, 'x'.repeat(length));
      } catch {}
    }
  });
  await page.keyboard.type('Half a thought');
  const question = page.waitForEvent('dialog');
  await page.close({ runBeforeUnload: true });
  await (await question).dismiss();
  await page.evaluate(() => {
    for (const key of Object.keys(localStorage)) if (key.startsWith('full')) localStorage.removeItem(key);
  });
  await page.keyboard.type(' more');
  expect(await closingAsks()).toBe(false);
});

test('a text whose chat was closed goes to no other agent that was begun under its number', async () => {
  const { box, page } = await start();
  await open('Newsletter');
  await field().fill('Tell them about the price');
  await open('Billing');
  const project = box.state.projects[0]!;
  const { id } = box.core.createSession(project.defaultCwd);
  project.windows = project.windows.with(1, { ...project.windows[1]!, name: 'Later', opencodeSessionId: id });
  box.core.projectsChanged();
  await open('Later');
  expect(await field().inputValue()).toBe('');
  await shown('“Newsletter” is closed').waitFor();
  await page.getByRole('button', { name: 'Show', exact: true }).click();
  expect(await newSession().inputValue()).toBe('Tell them about the price');
});
