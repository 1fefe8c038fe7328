/** One version's news, newest first in every list. */
export interface ChangelogEntry {
  version: string;
  [other: string]: unknown;
}

export interface WhatsNew {
  view: { entries: ChangelogEntry[]; previous: string | null } | null;
  close: () => void;
  showEntry: (entry: ChangelogEntry) => void;
}

export function useWhatsNew(_inputs: {
  connected: boolean;
  apiGeneration: number;
  gateVisible: boolean;
  blocked: boolean;
}): WhatsNew {
  return { view: null, close: () => {}, showEntry: () => {} };
}
