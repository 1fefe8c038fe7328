/** Asks the box for what the typeahead offers: its commands once for each folder, files as they are typed. */
import type { SlashCommand } from '../../shared/chat.ts';
import { boxApi } from '../foundation/api.ts';
import type { Reference } from './typeahead.ts';

export interface Found {
  /** Null until the first answer. */
  commands: SlashCommand[] | null;
  files: string[];
  references: Reference[];
  /** Files are being looked for. */
  searching: boolean;
}

const SEARCH_DELAY_MS = 80;
const MAX_FILES = 20;
const NOTHING_FOUND: Partial<Found> = { files: [], searching: false };

export class Lookups {
  /** The folder whose commands are held or on their way. */
  private commandFolder: string | null = null;
  private commandsAsked = Promise.resolve();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private searches = 0;

  constructor(private readonly show: (found: Partial<Found>) => void) {}

  /** Ends when the box has answered, or can't. */
  loadCommands(folder: string): Promise<void> {
    if (this.commandFolder !== folder) {
      this.commandFolder = folder;
      this.commandsAsked = this.askCommands(folder);
    }
    return this.commandsAsked;
  }

  private async askCommands(folder: string): Promise<void> {
    const scope = folder ? ([{ directory: folder }] as const) : ([] as const);
    const commands = await boxApi()
      .opencodeCommands(...scope)
      .catch(() => null);
    if (this.commandFolder !== folder) return;
    if (Array.isArray(commands))
      this.show({ commands: commands.filter(each => typeof each?.name === 'string') });
    else this.commandFolder = null;
  }

  searchFiles(query: string, directory: string): void {
    this.cancel();
    this.searches += 1;
    if (directory) this.timer = setTimeout(() => void this.search(query, directory), SEARCH_DELAY_MS);
    this.show(directory ? { searching: true } : NOTHING_FOUND);
  }

  cancel(): void {
    clearTimeout(this.timer);
  }

  private async search(query: string, directory: string): Promise<void> {
    const own = this.searches;
    const { opencodeFindFiles, opencodeReferences } = boxApi();
    const asked = Promise.all([opencodeFindFiles({ query, directory }), opencodeReferences()]);
    const answer = await asked.catch(() => null);
    if (own !== this.searches) return;
    if (answer) this.show({ files: answer[0].slice(0, MAX_FILES), references: answer[1], searching: false });
    else this.show(NOTHING_FOUND);
  }
}
