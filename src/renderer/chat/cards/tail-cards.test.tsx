/*
 * Drives the question and plan cards as a user would, against a faked box, and checks what reaches
 * the box and what ends up in the composer. Both kinds of card are mounted over one session's
 * stream that holds a single question. Tests then make replies fail or change the stream's
 * question list. Many of them follow a failed answer: its card goes, comes back with its words,
 * and gives them to the composer once the question no longer waits.
 */
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { Fragment } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { chatParts } from '../../../../test/support/chat-parts.ts';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { InstalledApi } from '../../../shared/api.ts';
import type { DelegateJob } from '../../../shared/box-services.ts';
import type { PlanProposal, QuestionPrompt, QuestionRequest } from '../../../shared/chat.ts';
import { delegateModelKey } from '../../foundation/preferences.ts';
import { useStore } from '../../foundation/store/store.ts';
import { isWindowHeld } from '../../foundation/unsent.ts';
import { SentWriting } from '../send/sent-writing.ts';
import { PlanQuestion, QuestionCards } from './tail-cards.tsx';
import { leaveWords } from './written-answers.ts';

/**
 * Rejects as fetch does without a network, which the cards report as "No connection to your box".
 */
const offline = () => Promise.reject(new TypeError('Failed to fetch'));
/** Breaks off once the card has gone. */
const brokenAnswer = async () => {
  // The card is dropped before the answer is sent, so this wait ends. Failing only afterwards
  // makes sure that a card found later is the one put back, not the one that was answered.
  await waitFor(() => expect(screen.queryByRole('article')).toBeNull());
  return offline();
};

// The model remembered for jobs is kept here and would otherwise reach the next test.
beforeEach(() => localStorage.clear());
afterEach(() => {
  vi.unstubAllGlobals();
  // `true` replaces the state instead of merging into it, so jobs added by a test are gone as
  // well.
  useStore.setState(useStore.getInitialState(), true);
});

let asked = 0;

/**
 * Mounts the cards with one waiting question and returns the session's parts, the two spies and a
 * user. `more` shapes the question, and `members` overrides single calls of the fake box.
 */
function open(more: Partial<QuestionRequest>, members: InstalledApi = {}) {
  const parts = chatParts('s');
  // What is written on a card outlives it, so each test asks anew.
  asked += 1;
  // The two ids differ on purpose: replies must carry `requestId`, while what is written is kept
  // under `id`.
  const question = { id: `call${asked}`, requestId: 'q', sessionID: 's', questions: [], ...more };
  parts.stream.store.setState({ questions: [question] });
  const reply = vi.fn<InstalledApi['opencodeQuestionReply'] & {}>(async () => {});
  const prompt = vi.fn<InstalledApi['opencodePrompt'] & {}>(async () => {});
  // Asking for the open questions fails by default, so a card that was put back stays until the
  // test itself removes it. Tests in which the box has dropped the question pass an empty list
  // instead.
  installFake({
    opencodeQuestionReply: reply,
    opencodePrompt: prompt,
    opencodeQuestions: offline,
    opencodeModels: async () => [{ providerID: 'openai', id: 'gpt', name: 'GPT' }],
    opencodeDefaultModel: async () => ({ providerID: 'openai', modelID: 'gpt' }),
    ...members,
  });
  // A new key makes React unmount the cards and mount fresh ones, so only what is kept outside the
  // components survives.
  const cards = (edition: number) => (
    <Fragment key={edition}>
      <QuestionCards parts={parts} />
      <PlanQuestion parts={parts} writing={new SentWriting(parts)} />
    </Fragment>
  );
  const { rerender } = render(cards(0));
  return { ...parts, reply, prompt, user: userEvent.setup(), drawAnew: () => rerender(cards(1)) };
}

/**
 * One question of each sort: a single choice with advice, a multiple choice whose advice isn't
 * chosen beforehand, and one that can only be answered by typing. Tests that need just one take a
 * slice.
 */
const form: QuestionPrompt[] = [
  {
    header: 'Address',
    question: 'How long?',
    options: [{ label: '90 days' }, { label: 'Until it is through (Recommended)' }],
  },
  {
    header: 'Teams',
    question: 'Who should know?',
    multiple: true,
    options: [{ label: 'Support (Recommended)' }, { label: 'Finance' }],
  },
  { header: 'Day', question: 'When?', options: [] },
];

test('a form is sent when each of its questions has an answer', async () => {
  const { reply, user } = open({ questions: form });
  const submit = screen.getByText('Submit') as HTMLButtonElement;
  const [, teams, day] = screen.getAllByPlaceholderText('Or type your own answer…') as HTMLInputElement[];
  // The advised option of the first question counts already.
  expect(screen.getByText('1 of 3 answered')).toBeTruthy();
  // Finance is clicked before Support, and the expected answer keeps that order.
  await user.click(screen.getByLabelText('Finance'));
  await user.click(screen.getByLabelText(/^Support/));
  await user.type(teams!, ' and Ada ');
  // Blanks are no answer, so this Enter must neither send the form nor enable the button.
  await user.type(day!, '  {Enter}');
  expect(submit.disabled).toBe(true);

  await user.type(day!, 'Friday');
  // The form is complete by now, so it is only the composing and the Shift key that hold these two
  // back.
  fireEvent.keyDown(day!, { key: 'Enter', isComposing: true });
  fireEvent.keyDown(day!, { key: 'Enter', shiftKey: true });
  expect(reply).not.toHaveBeenCalled();
  await user.keyboard('{Enter}');
  const answers = [
    ['Until it is through (Recommended)'],
    ['Finance', 'Support (Recommended)', 'and Ada'],
    ['Friday'],
  ];
  expect(reply).toHaveBeenCalledWith('q', answers, 's');
  await waitFor(() => expect(screen.queryByText('Submit')).toBeNull());
});

// The text starts as "On Fday" with the caret three steps back, after "On F". Typing "ri" makes
// "On Friday" only if the new field gets the focus and the caret's place as well as the text.
test('whoever writes an answer goes on in it when the transcript is drawn anew', async () => {
  const { reply, user, composer, drawAnew } = open({ questions: form.slice(2) });
  render(<textarea ref={composer.inputRef} />);
  await user.type(screen.getByLabelText('Your own answer: When?'), 'On Fday{ArrowLeft>3}');
  drawAnew();
  await user.keyboard('ri{Enter}');
  expect(reply).toHaveBeenCalledWith('q', [['On Friday']], 's');
});

test('an answer that fails comes back with what was written', async () => {
  const { reply, user, stream } = open({ questions: form.slice(2) });
  // Fails once; the second press of Submit meets the default reply and goes through.
  reply.mockImplementationOnce(brokenAnswer);
  await user.type(screen.getByRole('textbox'), 'On Friday, after the backfill{Enter}');
  await waitFor(() => expect(stream.fields.sendError).toBe('No connection to your box'));
  await user.click(await screen.findByText('Submit'));
  expect(reply).toHaveBeenCalledTimes(2);
  expect(reply).toHaveBeenLastCalledWith('q', [['On Friday, after the backfill']], 's');
});

test('the notice that a question has gone goes when the agent asks it again', async () => {
  const { user, stream, composer } = open({ questions: form.slice(2) });
  const { questions } = stream.fields;
  await user.type(screen.getByRole('textbox'), 'On Friday');
  // The question vanishes without an answer from here, so its words move to the composer and a
  // notice says so.
  act(() => stream.store.setState({ questions: [] }));
  expect(stream.fields.sendError).toMatch(/^The agent no longer waits/);
  // The same request returns. That withdraws the notice, but the words stay in the composer.
  act(() => stream.store.setState({ questions }));
  expect([stream.fields.sendError, composer.fields.input]).toEqual([null, 'On Friday']);
});

// The box refuses the answer and then lists no questions. The card that was put back goes with
// that refresh, and its words are added to the composer's text after a blank line.
test('an answer that is refused because its question has gone is in the composer, below what is there', async () => {
  const { reply, user, composer } = open({ questions: form.slice(2) }, { opencodeQuestions: async () => [] });
  reply.mockRejectedValueOnce(new Error('no such question'));
  composer.setInput('Next:');
  await user.type(screen.getByRole('textbox'), 'On Friday{Enter}');
  await waitFor(() => expect(composer.fields.input).toBe('Next:\n\nOn Friday'));
});

// Each row gives the state of the tool call that asked, what is typed after the failure, and what
// the composer must hold. Output "On Friday" covers the first answer, so nothing is left over. It
// doesn't contain "On Friday or so", so those words are handed on, as they are when the call ended
// in an error.
test.each([
  ['has arrived', { status: 'completed', output: 'On Friday' }, '', ''],
  [
    'has arrived and was written on',
    { status: 'completed', output: 'On Friday' },
    ' or so',
    'On Friday or so',
  ],
  ['hasn’t arrived', { status: 'error' }, '', 'On Friday'],
])(
  'an answer without a reply that %s, in a chat that another device then clears',
  async (_, state, more, left) => {
    // The part's callID must equal the one in the question's `tool`, or the look at the message
    // finds no call.
    const message = vi.fn(async () => ({ parts: [{ type: 'tool', callID: 'c', state }] }));
    const { reply, user, stream, composer } = open(
      { questions: form.slice(2), tool: { messageID: 'm', callID: 'c' } },
      { opencodeMessage: message as never },
    );
    reply.mockImplementationOnce(brokenAnswer);
    await user.type(screen.getByRole('textbox'), 'On Friday{Enter}');
    await waitFor(() => expect(stream.fields.sendError).toBe('No connection to your box'));
    if (more) await user.type(await screen.findByRole('textbox'), more);
    // The card is still up at this point, so it is this step that sets off the look at the tool
    // call.
    leaveWords('s');
    await waitFor(() => expect(message).toHaveBeenCalled());
    // Lets the steps that follow the fetched message finish. The first row expects an empty
    // composer, which would also be true too early.
    await new Promise(resolve => setTimeout(resolve));
    expect(composer.fields.input).toBe(left);
  },
);

// "90 days" is not the advised option, so finding it checked shows that the earlier choice goes
// before the advice.
test('what was chosen is chosen still when a box that is starting asks again', async () => {
  const { user, stream } = open({ questions: form.slice(0, 1) });
  await user.click(screen.getByLabelText('90 days'));
  const { questions } = stream.fields;
  act(() => stream.store.setState({ questions: [] }));
  act(() => stream.store.setState({ questions }));
  expect((screen.getByLabelText('90 days') as HTMLInputElement).checked).toBe(true);
});

test('a card goes with its question, before the next letter', async () => {
  const { user, stream, composer } = open({ questions: form.slice(2) });
  await user.type(screen.getByRole('textbox'), 'On Fri');
  // Until then the words are nowhere else.
  expect(isWindowHeld()).toBe(true);
  act(() => stream.store.setState({ questions: [] }));
  // Looked up without waiting: card, words and the hold on the window must all have changed within
  // the one update.
  expect(screen.queryByRole('textbox')).toBeNull();
  expect(composer.fields.input).toBe('On Fri');
  expect(isWindowHeld()).toBe(false);
});

// A string stands where the list of questions belongs. Dismissing needs no more than the two ids.
test('a malformed question still can be dismissed', async () => {
  const reject = vi.fn(async () => {});
  const { user } = open({ questions: 'none' as never }, { opencodeQuestionReject: reject });
  await user.click(screen.getByText('Dismiss'));
  expect(reject).toHaveBeenCalledWith('q', 's');
});

/**
 * Has one step and no count of files, so the subtitle ends after "1 step".
 */
const plan: PlanProposal = { title: 'Move billing', text: 'Plan body', steps: 1, pageUrl: 'https://plans/1' };
const feedbackField = () => screen.getByPlaceholderText('Anything to change before we start?');

test('a plan is built with what the user adds to it', async () => {
  const { reply, prompt, user, composer } = open({ plan });
  // Turned on first, so that the last check proves that building turns it off.
  composer.setPlanOn(true);
  await user.type(feedbackField(), ' add tests ');
  // The name appears once the models have loaded. Clicking earlier could build without the model
  // that is expected below.
  await screen.findByText('Ready to build · GPT · 1 step');
  await user.click(screen.getByText('Build here'));
  await waitFor(() => expect(prompt).toHaveBeenCalled());
  expect(reply).toHaveBeenCalledWith('q', [['Yes']], 's');
  const model = { providerID: 'openai', modelID: 'gpt' };
  const options = expect.objectContaining({ appGenerated: true });
  expect(prompt).toHaveBeenCalledWith(
    's',
    'Plan body\n\nadd tests',
    model,
    [],
    undefined,
    undefined,
    options,
  );
  expect(composer.fields.planOn).toBe(false);
});

// A failed "Yes" stops the build before its prompt, and the feedback is still on the card for
// another try.
test('a plan whose answer fails is not built, and keeps the feedback', async () => {
  const { reply, prompt, user, stream, composer } = open({ plan });
  reply.mockImplementationOnce(brokenAnswer);
  await user.type(feedbackField(), 'add tests');
  await user.click(screen.getByText('Build here'));
  await waitFor(() => expect(stream.fields.sendError).toBe('No connection to your box'));
  await waitFor(() => expect((feedbackField() as HTMLInputElement).value).toBe('add tests'));
  expect(prompt).not.toHaveBeenCalled();

  await user.click(screen.getByText('Build here'));
  await waitFor(() => expect(prompt).toHaveBeenCalledOnce());
  // The second answer removes the card as well. The first one's lapse must not take that for a
  // lost question and give the text back.
  expect(composer.fields.input).toBe('');
});

// What returns is the prompt that would have followed the answer: for Send the feedback alone, for
// Build the plan's text with the feedback below it.
test.each([
  ['Send', 'is lost', brokenAnswer, 'add tests'],
  ['Build here', 'is refused', () => Promise.reject(new Error('no such question')), 'Plan body\n\nadd tests'],
])(
  'when the answer to "%s" %s and the box no longer asks, its words are in the composer',
  async (button, _, fail, words) => {
    // With an empty list from the box the card put back goes at the next refresh, and the text
    // goes to the composer.
    const { reply, prompt, user, composer, stream } = open({ plan }, { opencodeQuestions: async () => [] });
    reply.mockImplementationOnce(fail);
    await user.type(feedbackField(), 'add tests');
    await user.click(screen.getByText(button));
    await waitFor(() => expect(composer.fields.input).toBe(words));
    expect(stream.fields.sendError).toMatch(/^The plan no longer waits/);
    expect(prompt).not.toHaveBeenCalled();
  },
);

test('a plan whose answer got no reply comes back once, with what was written since', async () => {
  const { reply, user, composer, stream } = open({ plan });
  reply.mockImplementationOnce(brokenAnswer);
  await user.click(screen.getByText('Build here'));
  await waitFor(() => expect(stream.fields.sendError).toBe('No connection to your box'));
  // Nothing was written when "Build here" was pressed, so these words can only come from the card
  // that is back.
  await user.type(await screen.findByPlaceholderText('Anything to change before we start?'), 'add tests');
  // Leaving the words and then losing the question could both give the text back. The first to do
  // so removes the plan's entry in `answers`, so the composer gets it once.
  leaveWords('s');
  act(() => stream.store.setState({ questions: [] }));
  expect(composer.fields.input).toBe('Plan body\n\nadd tests');
});

// Here the "No" arrives and the prompt after it fails. The card has gone for good, so the composer
// is the one place left for the feedback.
test('feedback that can’t be sent after the plan has gone is in the composer', async () => {
  const { reply, user, composer } = open({ plan }, { opencodePrompt: offline });
  await user.type(feedbackField(), 'add tests{Enter}');
  await waitFor(() => expect(composer.fields.input).toBe('add tests'));
  expect(reply).toHaveBeenCalledWith('q', [['No']], 's');
});

test('the Enter that sends feedback writes nothing in the composer, which has the focus by then', async () => {
  const { reply, user, composer } = open({ plan });
  // A real field on the composer's ref, so that the focus has somewhere to go when the card
  // closes.
  render(<textarea ref={composer.inputRef} />);
  await user.type(feedbackField(), 'add tests{Enter}');
  expect(reply).toHaveBeenCalled();
  // Shows that the focus did move; without that, the empty field below would prove nothing.
  expect(document.activeElement).toBe(composer.inputRef.current);
  expect(composer.inputRef.current?.value).toBe('');
});

test('a job takes the plan on the model that is remembered, unless too many run', async () => {
  const start = vi.fn(async () => ({ ok: false }));
  // The remembered model "gone" isn't among those the box lists, so the job is expected on the
  // session's "gpt".
  localStorage.setItem(delegateModelKey('infra'), JSON.stringify({ providerID: 'openai', modelID: 'gone' }));
  const { user, stream } = open({ plan }, { delegateStart: start, delegateList: async () => [] });
  // The button's label shows the model once the list is there, and the click relies on it.
  await screen.findByText('GPT');
  await user.click(screen.getByText('Delegate'));
  await waitFor(() => expect(stream.fields.sendError).toBe("Couldn't start the background job."));
  expect(start).toHaveBeenCalledWith({
    prompt: 'Plan body',
    sessionID: 's',
    directory: '/home/dev/infra',
    model: { providerID: 'openai', modelID: 'gpt' },
  });
  // Delegating doesn't answer the question, whether the job starts or not.
  expect(stream.fields.questions).toHaveLength(1);

  // Five running jobs reach DELEGATE_CAP. Both halves of the split button then carry the same
  // title and are disabled.
  const jobs = Array.from({ length: 5 }, (_, i) => [i, { id: `${i}`, status: 'running' } as DelegateJob]);
  useStore.setState({ jobs: Object.fromEntries(jobs) });
  const full = await screen.findAllByTitle('Too many background jobs running (5)');
  expect(full.map(button => (button as HTMLButtonElement).disabled)).toEqual([true, true]);
});
