/** Plays a script as one answer of the agent: the transcript grows, and the frames say so as it happens. */
import { describeTruncation } from '../../../src/renderer/demo/view/truncation.ts';
import type { PermissionRequest, PlanProposal, QuestionRequest } from '../../../src/shared/chat.ts';
import type { ModelRef } from '../../../src/shared/config.ts';
import type { Message, Part, ToolPart, TruncationInfo } from '../../../src/shared/transcript.ts';
import { publishWidget } from '../answers/widgets.ts';
import type { BoxCore } from '../core.ts';
import type { JobScript, Line, Shown, Step, ToolCall } from '../script.ts';
import { type Ask, type ChatSession, HOME, type PermissionAnswer, type QuestionAnswer } from '../state.ts';
import type { Agents } from './agents.ts';
import { tellContext } from './context.ts';
import { requestHandoff } from './handoff.ts';
import { changeInbox, deliver, isSteering, setRunning, tellAsks, tellRuns } from './session.ts';

/** A turn gives up its place for some milliseconds, or until something has happened. */
export type Pause = number | Promise<unknown>;
/**
 * Agents.run drives it: a number is a wait that scales with the box's pace, a promise is waited
 * for as it is. A stop ends either one and closes the generator, so cleanup belongs in `finally`
 * blocks.
 */
export type Turn = Generator<Pause, void, void>;

/**
 * A piece has up to six characters, so this is at most 240 characters a second.
 */
const PIECES_PER_SECOND = 40;
/**
 * What the first message of a session writes to the cache, when no context exists yet.
 */
const CONTEXT_AT_START = 14_000;
/**
 * A rough four characters to a token, rounded up: "hello" counts as 2.
 */
const tokensIn = (text: string) => Math.ceil(text.length / 4);

/** Thrown by the steps that end a turn early; the reply has already said why. */
class TurnOver extends Error {}

/** One answer of the agent. Each time it speaks after using tools it begins a new message, as engines do. */
export class Reply {
  /**
   * The message being written, or null between messages. It is opened by the first part that needs
   * it and let go by `close` or `breakOff`.
   */
  private message: Message | null = null;
  /**
   * Set by a tool call and cleared when the message closes; text that follows a tool looks at it
   * to begin a new message.
   */
  private usedTools = false;
  /**
   * The user's last answer to a question, for lines of the script that are functions of it.
   */
  private answer = '';
  private readonly agents: Agents;
  private readonly core: BoxCore;
  private readonly session: ChatSession;
  private readonly model: ModelRef | null;

  constructor(agents: Agents, session: ChatSession, model?: ModelRef) {
    this.agents = agents;
    this.core = agents.core;
    this.session = session;
    this.model = model ?? agents.core.state.defaultModel;
  }

  /**
   * A script ends in one of three ways. It runs out and closes its message, a step throws TurnOver
   * after closing it, or the turn is cut short from outside. Just the last, or an unexpected
   * error, leaves `ended` false and marks the open message as aborted.
   */
  *play(steps: Step[]): Turn {
    let ended = false;
    try {
      for (const step of steps) yield* this.step(step);
      this.close('stop');
      ended = true;
    } catch (error) {
      // TurnOver stops here, so whoever plays the script sees a normal end.
      if (!(error instanceof TurnOver)) throw error;
      ended = true;
    } finally {
      if (!ended) this.breakOff();
    }
  }

  /**
   * The first key that matches decides what a step is, and what matches none is taken for a
   * failure. Steps that take time are delegated to with `yield*`, so their pauses reach the driver
   * of the turn.
   */
  private *step(step: Step): Turn {
    const { core, session } = this;
    if ('think' in step) yield* this.write('reasoning', step.think);
    else if ('say' in step) yield* this.write('text', step.say, step.perSecond);
    else if ('call' in step) yield* this.call(step);
    else if ('todos' in step) {
      yield* this.call({ call: 'todowrite', input: { todos: step.todos }, title: 'Todos', takes: 80 });
      core.stream(session.id, 'todos', { active: step.todos });
    } else if ('ask' in step) yield* this.ask(step.ask);
    else if ('job' in step) yield* this.delegate(step);
    else if ('plan' in step) yield* this.propose(step.plan);
    else if ('subagent' in step) yield* this.subagent(step);
    else if ('show' in step) yield* this.show(step.show);
    else if ('handOver' in step) this.handOver(step.handOver, step.content);
    else if ('widget' in step) yield* this.widget(step);
    else if ('handoff' in step) {
      // Requested before the call is played, because the call's output has to name the id.
      const { id } = requestHandoff(core, session, 'agent', step.handoff);
      yield* this.call({ call: 'brelo_handoff', output: `Handoff requested.\n<!-- brelo-handoff:${id} -->` });
    } else if ('outgrown' in step) this.agents.onOutgrown(session);
    else if ('progress' in step) {
      // A null progress clears the session's, and the frame then says "done" with an empty label.
      session.progress = step.progress && { sessionID: session.id, ...step.progress };
      core.send({
        kind: 'progress.updated',
        payload: session.progress ?? { sessionID: session.id, state: 'done', label: '' },
      });
      core.tellStatus(session);
    } else if ('retry' in step) {
      // The notice stands for two seconds at the box's pace, then null takes it away.
      core.stream(session.id, 'retry', step.retry);
      yield 2000;
      core.stream(session.id, 'retry', null);
    } else if ('wait' in step) yield step.wait;
    else if ('hold' in step) yield this.agents.gate(step.hold);
    else if ('do' in step) step.do();
    else if ('cut' in step) {
      // Closed before the throw, since `play` doesn't close a message after TurnOver. With nothing
      // open, `close` returns null and the frame goes out without a message id.
      const message = this.close(step.cut === 'tool-cutoff' ? 'tool-calls' : 'length', step.cut);
      core.stream(session.id, 'truncation', {
        messageID: message?.info.id,
        kind: step.cut,
        ...describeTruncation(step.cut),
      });
      throw new TurnOver();
    } else {
      // A failure before the first word opens a message to hold the error. The error is set before
      // closing, which copies the info and so keeps it.
      (this.message ?? this.open()).info.error = { name: 'APIError', data: { message: step.fail } };
      this.close('error');
      core.stream(session.id, 'sessionError', {
        message: step.fail,
        display: { text: step.fail, ...(step.reconnect && { reconnect: step.reconnect }) },
      });
      throw new TurnOver();
    }
  }

  /**
   * Tells just which message changed, not what is in it.
   */
  private changed(messageID: string) {
    this.core.stream(this.session.id, 'messageChanged', { messageID });
  }

  /**
   * Puts a part into the open message, opening one if needed, and returns the stored object
   * itself. Callers go on changing that object, as `write` does with its text.
   */
  private add<P extends Part>(part: Omit<P, 'id' | 'messageID' | 'sessionID'>): P {
    const message = this.message ?? this.open();
    const whole = {
      id: this.core.id('prt'),
      messageID: message.info.id,
      sessionID: this.session.id,
      ...part,
    } as unknown as P;
    message.parts.push(whole);
    this.changed(message.info.id);
    return whole;
  }

  /**
   * Sends no frame of its own; the part added next, or the close after a failure, tells of the new
   * message.
   */
  private open(): Message {
    const { core, session, model } = this;
    const id = core.id('msg');
    this.message = {
      info: {
        id,
        sessionID: session.id,
        role: 'assistant',
        time: { created: core.now() },
        ...(model && { modelID: model.modelID, providerID: model.providerID }),
      },
      parts: [{ id: core.id('prt'), messageID: id, sessionID: session.id, type: 'step-start' }],
    };
    session.messages.push(this.message);
    return this.message;
  }

  /** Ends the message: its figures are known now, and what the user sent meanwhile is read. */
  private close(finish: string, cut?: TruncationInfo['kind']): Message | null {
    const { core, session, message } = this;
    if (!message) return null;
    // What the agent wrote and what it read are counted apart. A tool's input counts as written
    // text, its output or a missing one as read.
    const written = { text: 0, reasoning: 0, read: 0 };
    for (const part of message.parts) {
      if (part.type === 'text' || part.type === 'reasoning') written[part.type] += tokensIn(part.text);
      else if (part.type === 'tool') {
        written.text += tokensIn(JSON.stringify(part.state.input ?? {}));
        written.read += tokensIn(part.state.output ?? '');
      }
    }
    // Must be taken before `tellContext` below replaces the context: the whole input of the last
    // message is what this one reads from the cache.
    const before = session.context?.totalInput ?? 0;
    // A first message of 400 characters of text has input 40, output 100 and cache write 14,000,
    // together 14,040 of input. A second one alike reads 14,040 from the cache and writes 100,
    // which makes 14,180.
    const tokens = {
      input: 40 + Math.round(written.read / 4),
      output: written.text,
      reasoning: written.reasoning,
      cache: { read: before, write: before === 0 ? CONTEXT_AT_START : written.read + written.text },
    };
    // Prices are per million tokens. The first message of that example costs (200 + 87,500 +
    // 2,500) / 1e6 = 0.0902. Reasoning isn't charged here.
    const cost =
      (tokens.input * 5 + tokens.cache.write * 6.25 + tokens.cache.read * 0.5 + tokens.output * 25) / 1e6;
    // The closing part can give another reason than the message's `finish`. A "context-wall" cut
    // has finish "length" and the reason "model_context_window_exceeded"; a "tool-cutoff" has
    // finish "tool-calls" and the reason "max_tokens".
    const reason = cut === 'context-wall' ? 'model_context_window_exceeded' : cut ? 'max_tokens' : finish;
    message.info = {
      ...message.info,
      time: { created: message.info.time!.created, completed: core.now() },
      tokens,
      finish,
    };
    message.parts.push({
      id: core.id('prt'),
      messageID: message.info.id,
      sessionID: session.id,
      type: 'step-finish',
      reason,
      tokens,
      cost,
    });
    session.cost += cost;
    session.updatedAt = core.now();
    // From here on the next part opens a new message.
    this.message = null;
    this.usedTools = false;
    this.changed(message.info.id);
    core.stream(session.id, 'stepEnded', { tokens, cost });
    tellContext(core, session, tokens, this.model);
    return message;
  }

  /** The user pressed stop, or the box went down. */
  private breakOff() {
    // Without an open message there is nothing to mark, as when the stop comes before the first
    // word. No tokens or cost are worked out for an aborted message.
    const { message } = this;
    if (!message) return;
    for (const part of message.parts) {
      // A tool that has ended keeps its result. One that is pending or running becomes an error
      // and keeps its input.
      if (part.type !== 'tool' || part.state.time?.end) continue;
      part.state = { ...part.state, status: 'error', error: 'Tool execution aborted' };
    }
    message.info = {
      ...message.info,
      time: { created: message.info.time!.created, completed: this.core.now() },
      error: { name: 'MessageAbortedError', data: { message: 'Aborted' } },
    };
    this.message = null;
    this.changed(message.info.id);
    tellRuns(this.core, this.session);
  }

  /**
   * Streams a text piece by piece into a part of its own. After tools it first closes the message
   * and reads what the user sent meanwhile. That reading writes too, but it doesn't come back
   * here, because closing has cleared `usedTools`.
   */
  private *write(type: 'text' | 'reasoning', line: Line, perSecond = PIECES_PER_SECOND): Turn {
    if (this.usedTools) {
      this.close('tool-calls');
      yield* this.readSteering();
    }
    // Worked out just now, so a function sees the latest answer.
    const text = typeof line === 'string' ? line : line(this.answer);
    yield 300;
    const part = this.add<Part & { type: 'text' | 'reasoning' }>({ type, text: '' });
    let written = '';
    // A stop closes the generator at one of the pauses inside. The `finally` then stores the
    // pieces streamed so far, before `breakOff` ends the message.
    try {
      // The `u` flag counts whole code points, so an emoji isn't cut in half. An empty text
      // matches nothing, and the part stays empty.
      for (const piece of text.match(/[\s\S]{1,6}/gu) ?? []) {
        written += piece;
        this.core.stream(this.session.id, 'flush', {
          messageID: part.messageID,
          partID: part.id,
          field: 'text',
          text: piece,
        });
        // 40 pieces a second make a pause of 25 ms.
        yield 1000 / perSecond;
      }
    } finally {
      // The engine stores a text only when it ends: whoever fetches it before gets "".
      part.text = written;
    }
    this.changed(part.messageID);
  }

  /**
   * Takes the steering prompts out of the inbox, puts them into the transcript and acknowledges
   * each. The others stay waiting.
   */
  private *readSteering(): Turn {
    const { waiting } = this.session.inbox;
    const steering = waiting.filter(isSteering);
    if (steering.length === 0) return;
    // Taken out before they are delivered, so a pause in the writing below can't leave them in
    // both places.
    changeInbox(
      this.core,
      this.session,
      waiting.filter(each => !isSteering(each)),
    );
    for (const prompt of steering) {
      deliver(this.core, this.session, prompt);
      yield* this.write('text', `Understood: ${prompt.text.split('\n')[0]}. I'll work that in.\n`);
    }
  }

  /**
   * Replaces the state with a merged copy, so fields that aren't named, such as the input, stay.
   */
  private update(part: ToolPart, state: Partial<ToolPart['state']>) {
    part.state = { ...part.state, ...state };
    this.changed(part.messageID);
    tellRuns(this.core, this.session);
  }

  /**
   * Adds the call as pending. It sets `usedTools` first, so the next text or reasoning begins a
   * new message.
   */
  private begin(tool: string, input: Record<string, unknown>, title?: string): ToolPart {
    this.usedTools = true;
    const part = this.add<ToolPart>({
      type: 'tool',
      tool,
      callID: this.core.id('call'),
      state: { status: 'pending', input, ...(title && { title }) },
    });
    tellRuns(this.core, this.session);
    return part;
  }

  private finish(part: ToolPart, output: string, more: Partial<ToolPart['state']> = {}) {
    // A call refused before it ran has no start, so start and end are both now.
    const time = { start: part.state.time?.start ?? this.core.now(), end: this.core.now() };
    // A failed call has a reason and no output.
    this.update(part, {
      status: 'completed',
      [more.status === 'error' ? 'error' : 'output']: output,
      time,
      ...more,
    });
    this.core.stream(this.session.id, 'toolBoundary', { tool: part.tool });
  }

  /**
   * The life of a tool call: pending, then permission if it needs one, then running, then
   * completed or failed. It stays pending while the user decides.
   */
  private *call(step: ToolCall): Turn {
    const part = this.begin(step.call, step.input ?? {}, step.title);
    yield 60;
    if (step.needs && !isAllowed(this.core, step.needs.always)) {
      const answer = yield* this.askPermission(part, step.needs);
      if (answer === 'reject') {
        this.finish(part, 'The user rejected permission to use this tool.', { status: 'error' });
        // Without steps for a refusal the script simply goes on with its next step. With them,
        // they are played instead of the rest and the turn ends.
        if (!step.refused) return;
        for (const next of step.refused) yield* this.step(next);
        this.close('stop');
        throw new TurnOver();
      }
    }
    this.update(part, { status: 'running', time: { start: this.core.now() } });
    yield step.takes ?? 400;
    // For a call that fails, the step's output is stored as its error.
    this.finish(part, step.output ?? '', {
      ...(step.metadata && { metadata: step.metadata }),
      ...(step.fails && { status: 'error' }),
    });
  }

  private *askPermission(
    part: ToolPart,
    { permission, always = [] }: NonNullable<ToolCall['needs']>,
  ): Generator<Pause, PermissionAnswer, void> {
    const { filePath, command, url } = part.state.input ?? {};
    // The subjects of the request are the file, the command and the address in the tool's input,
    // as far as they are strings.
    const request: PermissionRequest = {
      id: this.core.id('per'),
      sessionID: this.session.id,
      permission,
      patterns: [filePath, command, url].filter(subject => typeof subject === 'string'),
      metadata: {
        // Of a file that is only read, nothing but the patterns tells.
        ...(typeof filePath === 'string' && permission !== 'read' && { filepath: filePath }),
        ...(typeof command === 'string' && { command }),
        ...(typeof url === 'string' && { url }),
      },
      always,
    };
    const answer = yield* waitForAnswer(this.core, this.session, this.session.permissions, request);
    // Kept on the box and not on the session, so a later call in another session passes too if all
    // its patterns are there.
    if (answer === 'always') for (const pattern of always) this.core.state.allowed.add(pattern);
    return answer;
  }

  /**
   * Plays a question as a tool call and returns one list of chosen labels for each question. A
   * plan goes along in the request when `propose` asks.
   */
  private *ask(
    questions: QuestionRequest['questions'],
    plan?: PlanProposal,
  ): Generator<Pause, QuestionAnswer, void> {
    const part = this.begin('question', { questions });
    this.update(part, { status: 'running', time: { start: this.core.now() } });
    // The same id serves as the request's two ids.
    const id = this.core.id('que');
    const answer = yield* waitForAnswer(this.core, this.session, this.session.questions, {
      id,
      requestId: id,
      sessionID: this.session.id,
      questions,
      tool: { messageID: part.messageID, callID: part.callID! },
      ...(plan && { plan }),
    });
    // Null means dismissed, which ends the turn. The steps after the question aren't played.
    if (answer === null) {
      this.finish(part, 'The user dismissed this question.', { status: 'error' });
      this.close('tool-calls');
      throw new TurnOver();
    }
    // Picking A and B in the first question and C in the second gives "A, B, C".
    this.answer = answer.flat().join(', ');
    this.finish(
      part,
      questions.map(({ question }, i) => `${question} → ${answer[i]?.join(', ') || 'no answer'}`).join('\n'),
    );
    return answer;
  }

  /**
   * The turn ends whatever the answer is; "Yes" also switches plan mode off. A dismissed plan has
   * thrown inside `ask` already and doesn't get to the check.
   */
  private *propose(plan: PlanProposal): Turn {
    const answer = yield* this.ask(
      [{ header: 'Plan', question: 'Build this plan?', options: [{ label: 'Yes' }, { label: 'No' }] }],
      plan,
    );
    if (answer?.[0]?.[0] === 'Yes') this.core.stream(this.session.id, 'planMode', { on: false });
    this.close('tool-calls');
    throw new TurnOver();
  }

  private *subagent(step: Extract<Step, { subagent: string }>): Turn {
    const { core, session, model } = this;
    const { subagent: description, agent = 'general', prompt = description, steps } = step;
    const child = core.createSession(session.directory, { title: description, agent, parentId: session.id });
    const part = this.begin('task', { description, prompt, subagent_type: agent }, description);
    // The child's id is in the metadata before the child starts, so the running call already
    // points to its session.
    this.update(part, {
      status: 'running',
      time: { start: core.now() },
      metadata: {
        sessionId: child.id,
        parentSessionId: session.id,
        truncated: false,
        ...(model && { model }),
      },
    });
    core.stream(session.id, 'childSession', { childSessionId: child.id });
    // Played inside this turn, so the parent waits for it, and stopping the parent closes the
    // child as well.
    const result = yield* workAside(this.agents, child, prompt, steps, model ?? undefined);
    // The child's own reply swallows its failure, so it is looked up in the script. The parent's
    // call then ends with the same message.
    const failure = steps.find(each => 'fail' in each)?.fail;
    if (failure) this.finish(part, failure, { status: 'error' });
    else
      this.finish(
        part,
        `<task id="${child.id}" state="completed">\n<task_result>\n${result}\n</task_result>\n</task>`,
      );
  }

  /**
   * Unlike a subagent, the job runs in a turn of its own, and this turn goes on at once. It is
   * started before the call is played, because the output names its id.
   */
  private *delegate(script: JobScript): Turn {
    const job = this.agents.startJob(this.session, script);
    yield* this.call({
      call: 'delegate',
      input: { description: script.job, prompt: script.plan.map(([line]) => line).join('\n') },
      output: `Started background job "${script.job}" (id ${job.id}).`,
    });
  }

  private *widget({ widget: title, html, aspectRatio }: Extract<Step, { widget: string }>): Turn {
    const { core, session } = this;
    yield* this.call({ call: 'widget_show', input: { title }, title, output: 'Shown in the transcript.' });
    // A step without html plays a widget that fails.
    const outcome = html
      ? { action: 'show', ...publishWidget(core, html), title, aspectRatio }
      : { action: 'fail' };
    // The call above has left its message open, so there is one to point to.
    core.send({
      kind: 'widget',
      payload: { ...outcome, sessionId: session.id, messageId: this.message!.info.id },
    });
  }

  /** The box takes a file for saved as soon as its user wants them all. */
  private handOver(name: string, content: string): void {
    const { state } = this.core;
    const remotePath = `${HOME}/.brelo-outbox/${name}`;
    // The file is kept whether or not it counts as pulled; the setting changes just the flag in
    // the frame.
    state.files.set(remotePath, content);
    const autoPulled = state.config.allowAgentPush === true;
    // The size is in bytes: "é" is one character and counts 2.
    const file = { remotePath, name, size: Buffer.byteLength(content), sessionName: this.session.title };
    this.core.send({ kind: 'agentFile', payload: { ...file, autoPulled } });
  }

  private *show({ path, mime, title = '', width, height, content, until, fails }: Shown): Turn {
    const { core, session } = this;
    const kind = mime.startsWith('video/') ? 'video' : 'image';
    // Ties the later frames to the place reserved by the first one.
    const handle = core.hexId();
    const about = { kind, title, ...(width && { width }), ...(height && { height }) };
    yield* this.call({
      call: 'media_begin',
      input: about,
      output: `Reserved.\nHandle: ${handle}`,
      takes: 100,
    });
    const place = { sessionID: session.id, messageID: this.message!.info.id, handle };
    core.send({ kind: 'media', payload: { action: 'begin', ...place, ...about } });
    // Waits for the named gate, or 1.5 seconds at the box's pace if there is none.
    yield until ? this.agents.gate(until) : 1500;
    // The place is given up with a frame, and `media_show` isn't called.
    if (fails) return core.send({ kind: 'media', payload: { action: 'fail', ...place } });
    // Without content the path may name a file that the box has already; if it doesn't, the size
    // is 0.
    if (content) core.state.files.set(path, content);
    const size = Buffer.byteLength(core.state.files.get(path) ?? '');
    const measure = width && height ? ` ${width}x${height}` : '';
    yield* this.call({
      call: 'media_show',
      input: { handle, path, title },
      output: `Displayed ${path} (${mime}${measure}, ${size} bytes) in the transcript.`,
      takes: 100,
    });
    core.send({ kind: 'media', payload: { action: 'show', ...place, path, mime, title, width, height } });
  }
}

/** A session that works for another one: it runs its script and answers with the last thing it said. */
export function* workAside(
  agents: Agents,
  session: ChatSession,
  text: string,
  steps: Step[],
  model?: ModelRef,
): Generator<Pause, string, void> {
  const { core } = agents;
  // The session counts as running until the `finally` below, which also covers a stop.
  setRunning(core, session, true);
  try {
    deliver(core, session, { sessionId: session.id, text, attachments: [], messageID: core.id('msg') });
    yield* new Reply(agents, session, model).play(steps);
    // Sent after a failure or a cut as well, since `play` returns normally from them, but not
    // after a stop.
    core.stream(session.id, 'turnComplete', { complete: true });
  } finally {
    setRunning(core, session, false);
  }
  const said = session.messages.flatMap(({ info, parts }) => (info.role === 'assistant' ? parts : []));
  // Looks through all the agent's messages of the session, and gives an empty string if none holds
  // a text.
  return said.findLast(part => part.type === 'text')?.text ?? '';
}

/**
 * `every` is true for an empty list, so without the check of the length a call that names no
 * patterns would pass unasked.
 */
const isAllowed = ({ state }: BoxCore, always: string[] = []) =>
  state.config.chatAutoAllow === true ||
  (always.length > 0 && always.every(pattern => state.allowed.has(pattern)));

/**
 * Puts the request on the session's list, tells of it and pauses until someone calls its `answer`.
 * The entry is taken off and told again at the end, also when the turn is stopped while waiting.
 */
function* waitForAnswer<Request, Answer>(
  core: BoxCore,
  session: ChatSession,
  asks: Ask<Request, Answer>[],
  request: Request,
): Generator<Pause, Answer, void> {
  // Wrapped in an object, because null is itself an answer: a dismissed question.
  let given: { answer: Answer } | undefined;
  // The function given to a promise runs at once, so the request is on the list before `tellAsks`
  // tells of it.
  const answered = new Promise<void>(resolve => {
    asks.push({
      request,
      answer: answer => {
        given = { answer };
        resolve();
      },
    });
  });
  tellAsks(core, session);
  try {
    yield answered;
  } finally {
    asks.splice(
      asks.findIndex(ask => ask.request === request),
      1,
    );
    tellAsks(core, session);
  }
  // Reached only once the promise has resolved, and `given` is set just before that. A stop leaves
  // through the `finally` instead.
  return given!.answer;
}
