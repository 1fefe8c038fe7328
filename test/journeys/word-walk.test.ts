/**
 * Somebody writes, sends and switches at random, while the line breaks and other devices are at work. Every word is found
 * again in the end. WALK_SEEDS="1 2 3" takes other walks.
 */
import type { Locator } from 'playwright-core';
import { afterEach, expect, onTestFailed, test } from 'vitest';
import type { WindowApi } from '../../src/shared/api.ts';
import type { PlanProposal } from '../../src/shared/chat.ts';
import { tellAsks } from '../box/agents/session.ts';
import { desksOf } from '../support/desks.ts';
import { promptField, type startPaired } from '../support/paired.ts';
import { CHATS, openChat, startChats } from '../support/three-chats.ts';

declare const api: WindowApi;

const SEEDS = (process.env.WALK_SEEDS ?? '302').split(' ').map(Number);
/**
 * Counts the outer steps. One of them can contain others, such as leaving a chat after a word was
 * written.
 */
const STEPS = 30;

/**
 * Shared by `field`, `beginWalk` and the test itself. Each walk starts its own client, and the
 * hook stops it also when the walk has failed.
 */
let client: Awaited<ReturnType<typeof startPaired>>;
afterEach(() => client?.stop());

const field = () => promptField(client.page);
/**
 * The closing x marks where a word ends: word1x is not found in word10x, and a word that was cut
 * off doesn't count. Repeats are kept, so a word that was sent twice shows up twice.
 */
const wordsIn = (text: string): string[] => text.match(/word\d+x/g) ?? [];

/**
 * A linear congruential generator on 32 bits. `Math.imul` keeps the low half of the product, `>>>
 * 0` makes it unsigned, and the division gives a number from 0 up to but not including 1. Seed 0
 * gives 1,013,904,223 first, about 0.236.
 */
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

type Choice = [name: string, act: () => unknown];

/**
 * `steps` has a list for each subject; whoever adds one whose words end elsewhere tells `wordsElsewhere` where to look. A
 * field beside the chats only needs its entry in `desksOf`.
 */
async function beginWalk(seed: number) {
  client = await startChats();
  const { box, page } = client;
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const desks = desksOf(client);
  const random = seeded(seed);
  // Each call uses up one number, so a seed leads to the same choices only as long as the calls
  // come in the same order. A new choice anywhere changes the rest of the walk. The list must not
  // be empty.
  const pick = <T>(choices: readonly T[]): T => choices[Math.floor(random() * choices.length)]!;
  const done: string[] = [];
  /** What stands there twice is done twice as often. */
  const doOne = async (choices: readonly Choice[]) => {
    const [name, act] = pick(choices);
    // Noted before it is done, so the log of a failed walk ends with the step that got stuck.
    done.push(name);
    await act();
  };
  const project = box.state.projects[0]!;
  /** Of each chat that was ever open, as the box last had it. */
  const chats = new Map(project.windows.map(window => [window.name, window]));
  // Compares the objects themselves, so whoever changes a window must change it in place. A copy
  // in the list would make the chat count as closed.
  const isOpen = (name: string) => project.windows.includes(chats.get(name)!);
  const openNames = () => project.windows.map(({ name }) => name);
  const sessionOf = (name: string) => box.core.session(chats.get(name)!.opencodeSessionId!);
  // Each word with the place where it was typed. Its size is also the number of the next word, so
  // entries must not be removed.
  const typedIn = new Map<string, string>();
  const held: string[] = [];
  // The chat in which the writer believes to be. It can have been closed by another device in the
  // meantime, and words are still noted under its name.
  let front = CHATS[0]!;

  const nextWord = (where: string): string => {
    const word = `word${typedIn.size}x`;
    // Noted before a key is pressed, so a word that never gets into a field is missed at the end.
    typedIn.set(word, where);
    done.push(`${word} in ${where}`);
    return word;
  };
  /** In one piece, to whichever panel the window has by then. */
  const type = async () => {
    const word = nextWord(front);
    const insert = (input: HTMLTextAreaElement, text: string) => {
      input.focus();
      input.setSelectionRange(input.value.length, input.value.length);
      return input === document.activeElement && document.execCommand('insertText', false, text);
    };
    await expect.poll(() => field().evaluate(insert, ` ${word}`)).toBe(true);
  };
  // Makes a step that types a word, lets the mishap happen and only then presses a key to send.
  // The turn it starts stays held under a name of its own until `endTurns`, so later words can
  // meet a running turn.
  const sendAfter = (mishap: () => unknown) => async () => {
    const hold = `turn ${typedIn.size}`;
    held.push(hold);
    box.script([{ say: 'On it.' }, { hold }]);
    await type();
    await mishap();
    // Enter stands there twice and is chosen in two of three cases.
    await page.keyboard.press(pick(['Enter', 'Enter', 'Alt+Enter']));
  };
  const send = sendAfter(() => {});
  // The box does its work through `answer()`, but the page gets null for it. The interception ends
  // itself first, so it hits one call and a repeat gets through.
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
    // Set before the chat is opened, so it names the goal and not what is on the screen at the
    // moment.
    front = name;
    done.push(`to ${name}`);
    await openChat(page, name);
  };

  /** Another device changes the list of windows. */
  const list = (windows: typeof project.windows) => {
    project.windows = windows;
    box.core.projectsChanged();
  };
  // `Object.assign` writes the index into the same objects, which `isOpen` and `chats` rely on.
  const renumber = () => list(project.windows.map((window, index) => Object.assign(window, { index })));
  const withoutFront = () => project.windows.filter(window => window !== chats.get(front));

  /** Key by key. */
  const typeInto = async (input: Locator, where: string) => {
    const word = nextWord(where);
    await input.evaluate((field: HTMLTextAreaElement) => {
      field.focus();
      field.setSelectionRange(field.value.length, field.value.length);
    });
    // Unlike `type`, this sends real keys one after the other to whatever has the focus, so a
    // mishap can fall between two letters.
    await page.keyboard.type(` ${word}`);
  };
  const closeDialogs = async () => {
    // A dialog that is on its way out is not counted, or one Escape too many would hit what lies
    // beneath it. Eight presses are the limit, so a dialog that stays can't hang the walk here.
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
    await doOne([
      ['leave by a click', () => {}],
      ['leave by Escape', key('Escape')],
      ['leave by its number', key(`Control+${openNames().indexOf(name) + 1}`)],
      [
        'leave by the search',
        async () => {
          await key('Control+k')();
          await page.keyboard.type(name);
          await key('Enter')();
        },
      ],
      [
        'leave by the settings',
        async () => {
          await key('Control+,')();
          await page.getByRole('dialog', { name: 'Settings' }).waitFor();
          await key('Escape')();
        },
      ],
      ['leave by a new session', draft],
    ]);
    await closeDialogs();
    await goTo(name);
  };
  const stumble = () =>
    doOne([
      ['nothing happens', () => {}],
      ['nothing happens', () => {}],
      ['the sockets drop', () => box.dropSockets()],
      ['the box restarts', () => box.restart()],
      ['the projects are told again', () => box.core.projectsChanged()],
    ]);
  const writeAt = (name: string) => async () => {
    const { channel, send } = desks[name]!;
    const input = await reach(name);
    // Not awaited, so that the line may break while the word is being typed. In two of five cases
    // nothing happens.
    void stumble();
    await typeInto(input, name);
    if (random() < 0.5) {
      // An async function runs without a pause up to its first `await`, so the failure is already
      // set up when `send` is called below.
      void doOne([
        ['send', () => {}],
        ['send, and lose the answer', () => loseAnswer(channel)],
        ['send, and fail', () => box.fail(channel, pick(['network', 'The disk is full.']), 1)],
      ]);
      await send();
    }
    await leave();
  };

  /** The words that arrived as answers. */
  const answered: string[] = [];
  // Makes a step that asks in the front chat, as a plan if there is a proposal. It does nothing in
  // a closed chat or where a question is still open, so a session has one at a time.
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
    // Null means that the question was dropped without an answer, and then nothing is added to the
    // words. Otherwise the answer also goes into the messages, where a page that lost the reply
    // can still find it.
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
    // Two ends are fine: the field is there, or the question has gone. In the second case no word
    // is typed, so none can be missed.
    await expect.poll(async () => !isAsked() || input.isVisible()).toBe(true);
    if (!isAsked()) return;
    await typeInto(input, front);
    // Whichever way it goes, the word was noted for the front chat, and there the final check
    // looks for it unless it has arrived as an answer.
    await doOne([
      ['leave it there', () => {}],
      ['go elsewhere', leave],
      ['the question goes', () => answer(null)],
      [
        'answer',
        async () => {
          if (random() < 0.5) loseAnswer('opencode:question-reply');
          await key('Enter')();
        },
      ],
    ]);
  };

  // The groups are only for reading. They are flattened before a choice is made, so each entry has
  // the same chance and one that is listed twice has double.
  const steps: Record<string, Choice[]> = {
    fields: Object.keys(desks).map(name => [`write at ${name}`, writeAt(name)]),
    cards: [
      ['be asked a question', ask()],
      ['be asked about a plan', ask({ title: 'The move', text: '' })],
    ],
    drafts: [
      [
        'begin a new session',
        async () => {
          await draft();
          await leave();
        },
      ],
    ],
    writing: [
      ['type', type],
      ['send', send],
      ['send', send],
      ['the turns end', endTurns],
      ['the turns end', endTurns],
    ],
    line: [
      ['send, and lose the answer', sendAfter(() => loseAnswer('opencode:prompt'))],
      ['send, and fail', sendAfter(() => box.fail('opencode:prompt', pick(['network', 'Too long.']), 1))],
      ['send as the sockets drop', sendAfter(() => box.dropSockets())],
      [
        'the box restarts',
        async () => {
          box.restart();
          await reconnect();
        },
      ],
      [
        'send as the box goes away for a moment',
        async () => {
          // The box goes away between typing and the key, so the message is sent into a dead line
          // and has to survive until the box is back.
          await sendAfter(() => box.goOffline())();
          await box.comeBack();
          await reconnect();
        },
      ],
    ],
    sessions: [
      ['switch', () => goTo(pick(openNames()))],
      [
        'clear',
        async () => {
          if (random() < 0.5) loseAnswer('opencode:clear-session');
          const detail = { sessionId: sessionOf(front).id };
          await page.evaluate(
            detail => dispatchEvent(new CustomEvent('brelo-run-clear', { detail })),
            detail,
          );
        },
      ],
      [
        'another device clears',
        () => {
          if (!isOpen(front)) return;
          // The window stays and gets a fresh session in the same folder. What was unsent in the
          // chat must outlive the change.
          chats.get(front)!.opencodeSessionId = box.core.createSession(sessionOf(front).directory).id;
          box.core.projectsChanged();
        },
      ],
    ],
    windows: [
      [
        'the windows turn about',
        () => {
          // The order is told first and the new numbers after it, so the page sees a list whose
          // indexes don't fit its order for a moment.
          list(project.windows.toReversed());
          renumber();
        },
      ],
      [
        'the box misses a window for a moment',
        async () => {
          const before = project.windows;
          list(withoutFront());
          // Typed while the front chat is missing from the list. The same array is then put back,
          // so the chat counts as open again.
          await type();
          list(before);
        },
      ],
      [
        'another device closes a window, and begins another',
        () => {
          // In half of the cases nothing is done. Otherwise the front chat is closed while `front`
          // still names it, so words typed next are noted for a closed chat.
          if (random() < 0.5 || !isOpen(front)) return;
          const { id, directory } = box.core.createSession(sessionOf(front).directory);
          const fresh = { ...project.windows[0]!, index: 90 + chats.size, name: `Later ${chats.size}` };
          const window = { ...fresh, paneCurrentPath: directory, opencodeSessionId: id };
          // Closed chats are never taken out of the map, so its size keeps growing and the names
          // stay different.
          chats.set(window.name, window);
          list([...withoutFront(), window]);
          renumber();
        },
      ],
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
    // What failed on its way is sent again before the count, so it is found either in the field or
    // on the box.
    if (await retry.count()) await retry.first().click();
    return [...wordsIn(await input.inputValue()), ...wordsIn(JSON.stringify(onBox?.() ?? ''))].sort();
  };

  const fields = Object.keys(desks);
  return {
    steps: Object.values(steps).flat(),
    doOne,
    done,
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
    onTestFailed(() => console.error(`What was done:\n${walk.done.join('\n')}`));
    await walk.goTo(CHATS[0]!);
    for (let step = 0; step < STEPS; step += 1) await walk.doOne(walk.steps);
    // The last step may have left the line broken, and what is still to be sent needs it.
    await walk.reconnect();

    // Rows are drawn only near the window.
    await page.setViewportSize({ width: 1000, height: 3000 });
    // Words the user has sent, whether the agent has them already or they wait in the inbox.
    // Repeats are kept, so a message that arrived twice makes the comparison fail.
    const askedIn = ({ messages, inbox }: ReturnType<typeof sessionOf>) => [
      ...messages.flatMap(({ info, parts }) => (info.role === 'user' ? wordsIn(JSON.stringify(parts)) : [])),
      ...inbox.waiting.flatMap(({ text }) => wordsIn(text)),
    ];
    // Goes through the sessions of the box and not through the windows, so what went to a cleared
    // or closed chat is found too.
    const arrived = () => [...[...box.state.sessions.values()].flatMap(askedIn), ...walk.answered];
    // Both sides of each comparison are sorted as text, so word10x coming before word2x does no
    // harm.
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
        // What arrived or is offered is narrowed to this chat's words, but `written` is not: a
        // word of another chat in this field fails too. If word0x was sent and word3x stands in
        // the field, the list is exactly those two. Were word3x also sent, it would be there
        // twice.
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
          // A mismatch throws inside the poll, which tries again. Both sides are read anew each
          // time, because a turn may still be ending on the box.
          expect(await screen()).toEqual({ words: askedIn(session).sort(), running: session.running });
          return true;
        })
        .toBe(true);
    }

    for (const name of walk.fields) {
      const own = typedWhere(where => where === name);
      // A field in which nothing was written isn't opened at all.
      if (own.length > 0) await expect.poll(() => walk.wordsAt(name)).toEqual(own);
      await walk.closeDialogs();
    }

    // Takes in the words of "a new session" as well: no window has that name, so it doesn't count
    // as open.
    const closed = typedWhere(name => !walk.isOpen(name) && !walk.fields.includes(name));
    const look = async () =>
      [...arrived(), ...(await walk.wordsElsewhere())].filter(word => closed.includes(word)).sort();
    // Each of these words has to be there exactly once, either arrived or in one of the offered
    // sessions. The rows are gone through again on each try.
    await expect.poll(look).toEqual(closed);
  },
);
