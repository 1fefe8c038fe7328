/** What the page does with a session at the user's word: its own slash commands, and the header's menu. */
import { createElement } from 'react';
import { createStore } from 'zustand/vanilla';
import type { CloseRequest, DirtyWorktreeQuestion } from '../../shared/box-calls.ts';
import { boxApi } from '../foundation/api.ts';
import { boxCapability } from '../foundation/capabilities.ts';
import { carryOutStep } from '../foundation/carry-out.ts';
import { closeSession, forkSession } from '../foundation/change-sessions.ts';
import { UPDATE_BOX_NOTE_TEXT } from '../foundation/kit/notes.tsx';
import { beginLanding } from '../foundation/landing.ts';
import { useStore } from '../foundation/store/store.ts';
import { failureText, isUnknownChannelError } from '../rules/failures.ts';
import { type Place, windowAt } from '../rules/place.ts';
import { beginAction } from '../stream/action-errors.ts';
import type { ChatParts } from './chat-parts.ts';
import { loadSession } from './handoff/records.ts';
import { createHandoff } from './handoff/requests.ts';
import { HelpNotice } from './help-notice.tsx';
import { expectSuccessor, handOn, hasSuccessor } from './succession.ts';

interface ActionFields {
  /** The box has found work that was never committed, and asks what becomes of it. */
  dirtyWorktree: DirtyWorktreeQuestion | null;
}

/**
 * The actions that call the box go through attempt, so their promises resolve with null or with
 * the error text already shown, and don't reject. A caller has to look at the value.
 */
export class SessionActions {
  readonly store = createStore<ActionFields>(() => ({ dirtyWorktree: null }));

  constructor(
    private readonly parts: ChatParts,
    private readonly showTail: () => void,
  ) {}

  /** Runs one of the page's own commands. Returns its error, which the chat shows by itself, or null. */
  run(name: string, args: string): Promise<string | null> {
    switch (name) {
      case 'clear':
        return this.clear();
      case 'fork':
        return this.fork();
      case 'compact':
        return this.compact();
      case 'handoff':
        return this.handOff('user', args);
      // Each name without a case of its own ends here, so a new command that lacks one merely
      // brings up the help.
      default:
        useStore.getState().setSystemNotice(createElement(HelpNotice));
        return Promise.resolve(null);
    }
  }

  /** A copy gets a window beside this session's, so there has to be one. */
  get canFork(): boolean {
    return this.place !== null;
  }

  /** With a text for it, the copy comes to the front and has that in its composer. */
  fork = (seedText?: string): Promise<string | null> =>
    this.attempt(async () => {
      // Without a window this ends quietly with null, just as a success does; canFork tells the
      // two apart beforehand.
      if (!this.place) return;
      const land = beginLanding();
      const fork = await forkSession(this.sessionId, this.place, this.cwd);
      // An empty string still counts as a text and brings the copy to the front. The slash command
      // passes none, so its copy stays in the background.
      if (seedText === undefined) {
        useStore.getState().pushAppToast({ message: 'Session forked. The copy is in the sidebar.' });
        return;
      }
      useStore.getState().setSeedPrompt(fork.sessionId, seedText);
      if (fork.place) land(fork.place);
    });

  /** When the box's answer is lost, it is told by its first frame. */
  compact = (): Promise<string | null> =>
    this.attempt(async () => {
      let hasBegun = false;
      // Subscribed before the call goes out, so that a first frame ahead of the answer isn't
      // missed. The flag is never set back: a compaction that has already ended by the time of the
      // reload still counts as begun.
      const stop = this.parts.stream.store.subscribe(({ compactionState }) => {
        hasBegun ||= compactionState?.phase === 'running';
      });
      try {
        await carryOutStep(() => boxApi().opencodeCompactSession(this.sessionId), {
          reload: async () => hasBegun || null,
          isDone: () => true,
        });
      } finally {
        // Also after a failure, or each failed try would leave a listener on the stream's store.
        stop();
      }
    });

  /** Its card comes to the transcript's tail. */
  handOff = (trigger: 'user' | 'button', goal?: string): Promise<string | null> =>
    this.attempt(async () => {
      const { sessionId } = this;
      await createHandoff({ sessionId, trigger, goal });
      // The records are loaded before the scroll, so that the new card is there when the tail
      // comes into view.
      await loadSession(sessionId);
      this.showTail();
    }, "Couldn't hand off");

  clear = (): Promise<string | null> =>
    this.attempt(async () => {
      const { sessionId, cwd, place } = this;
      if (!place) throw new Error("Can't clear — no owning tmux window.");
      // Has to come before the call: the window list may tell of the new session ahead of the
      // reply, and handOn then looks for this choice.
      expectSuccessor(sessionId, () => this.parts.composer.model.fields.choice);
      const { newSessionId } = await boxApi().opencodeClearSession({
        sessionName: place.project,
        windowIndex: place.window,
        cwd,
        title: '',
      });
      // If the list came first, follow has already handed everything on and used up the stored
      // choice; a second handOn would go without it.
      if (newSessionId && !hasSuccessor(sessionId)) handOn(sessionId, newSessionId);
      await useStore.getState().refresh();
    });

  /**
   * Null doesn't prove that the session is gone: the box may have answered with a question, which
   * lands in the store. A further call then carries the user's answer, with the path that the
   * question was about.
   */
  remove = (dirtyWorktree?: CloseRequest['dirtyWorktree'], shownPath?: string): Promise<string | null> =>
    this.attempt(async () => {
      const { sessionId, place } = this;
      if (!place) return;
      // Only a plain false stops the close; a capability that isn't known yet lets it go on.
      if (boxCapability('sessions-close-1') === false) throw new Error(UPDATE_BOX_NOTE_TEXT);
      this.dismissQuestion();
      const owned = windowAt(useStore.getState().projects, place)?.window;
      const question = await closeSession({
        project: place.project,
        windowIndex: place.window,
        deleteConversation: true,
        dirtyWorktree,
        expect: { opencodeSessionId: sessionId, worktreePath: shownPath ?? owned?.worktreePath ?? null },
      });
      if (question) this.store.setState({ dirtyWorktree: question });
    });

  dismissQuestion = (): void => this.store.setState({ dirtyWorktree: null });

  private get sessionId(): string {
    return this.parts.transcript.sessionId;
  }

  private get cwd(): string {
    return this.parts.composer.config.cwd;
  }

  private get place(): Place | null {
    return this.parts.composer.config.place;
  }

  private async attempt(act: () => Promise<unknown>, whatFailed?: string): Promise<string | null> {
    const tell = beginAction(this.parts.stream);
    try {
      await act();
      return null;
    } catch (error) {
      const message = failureText(error, whatFailed);
      // The note replaces the message in both places, so what is returned is what the chat shows.
      const shown = isUnknownChannelError(message) ? UPDATE_BOX_NOTE_TEXT : message;
      tell(shown);
      return shown;
    }
  }
}
