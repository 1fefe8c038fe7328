/*
 * Reads the versions of the client and the server separately, so one can be known while the other
 * is still null.
 */
import { installedApi } from '../foundation/api.ts';
import { useRead } from '../foundation/use-read.ts';
import { strOrNull } from '../rules/values.ts';

/** Each is null until it is known. */
export interface Versions {
  clientVersion: string | null;
  serverVersion: string | null;
}

export function useVersions(): Versions {
  // The method is optional; without it the read has no version to give.
  const client = useRead('client-version', async () => installedApi().getClientVersion?.());
  const server = useRead('server-version', async () => installedApi().getServerVersion?.());
  return { clientVersion: strOrNull(client.data?.version), serverVersion: strOrNull(server.data?.version) };
}
