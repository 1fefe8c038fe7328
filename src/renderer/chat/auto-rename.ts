/** Names a chat's window after what is talked about: when its first turn has ended, and then every fifth. */
import { boxApi } from '../foundation/api.ts';
import { renameWindow } from '../foundation/change-sessions.ts';
import { useStore } from '../foundation/store/store.ts';
import { resolveSessionOwner } from '../rules/place.ts';
import type { ChatParts } from './chat-parts.ts';
import {
  buildTitleInstruction,
  buildTitlePromptInput,
  countUserTurns,
  findSessionTitle,
  sanitizeGeneratedTitle,
  shouldAutoRename,
} from './titles.ts';

export class AutoRename {
  /** The count of user turns at the last rename; 0 before the first. */
  private renamedAt = 0;
  private turnHasEnded = false;
  private inFlight = false;

  constructor(private readonly parts: ChatParts) {}

  start(): () => void {
    const { stream, transcript } = this.parts;
    const stops = [
      stream.store.subscribe(({ running }, before) => {
        if (running === before.running) return;
        this.turnHasEnded = !running;
        this.check();
      }),
      transcript.store.subscribe(({ messages }, before) => messages === before.messages || this.check()),
      useStore.subscribe(
        (now, before) => now.autoRenameSessions === before.autoRenameSessions || this.check(),
      ),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  private check(): void {
    if (!this.turnHasEnded || this.inFlight || !useStore.getState().autoRenameSessions) return;
    const { composer, transcript } = this.parts;
    if (!composer.config.place) return;
    const turns = countUserTurns(transcript.messages);
    if (turns <= this.renamedAt) return;
    this.turnHasEnded = false;
    const isFirst = this.renamedAt === 0;
    if (!isFirst && !shouldAutoRename(turns)) return;
    // A first rename that fails is tried again after the next turn, a later one only after five more.
    if (!isFirst) this.renamedAt = turns;
    this.inFlight = true;
    this.rename(isFirst)
      .then(isRenamed => {
        if (isRenamed) this.renamedAt = turns;
      })
      // The window keeps its name.
      .catch(() => {})
      .finally(() => {
        this.inFlight = false;
      });
  }

  private async rename(isFirst: boolean): Promise<boolean> {
    const { sessionId, messages } = this.parts.transcript;
    const directory = this.parts.composer.config.cwd;
    const known = isFirst && findSessionTitle(await boxApi().opencodeListSessions(directory), sessionId);
    const instruction = buildTitleInstruction(buildTitlePromptInput(messages));
    const newName = sanitizeGeneratedTitle(
      known || (await boxApi().opencodeGenerateTitle({ directory, instruction, sessionId })),
    );
    // By now the window may be closed or cleared, and its number another conversation's.
    const owner = resolveSessionOwner(useStore.getState().projects, sessionId);
    if (!newName || !owner) return false;
    await renameWindow(owner, newName);
    return true;
  }
}
