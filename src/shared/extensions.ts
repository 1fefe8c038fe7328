/** Folders and repositories that a chat can attach as `@alias`. */

export interface OpencodeReference {
  /** The alias. */
  name: string;
  path?: string;
  repository?: string;
  branch?: string;
  description?: string;
  hidden?: boolean;
}

export type ReferenceUpsert = { alias: string; description?: string } & (
  | { path: string }
  | { repository: string }
);
