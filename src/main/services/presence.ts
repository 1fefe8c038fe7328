/** Tells the box how long nobody has been at this desk, so that it knows where to send its notices. */
import type { DesktopShell, Stop } from '../../desktop/api.ts';
import { boxRootUrl, callBox } from '../box-http.ts';
import type { ServiceContext } from '../context.ts';

const POLL_MS = 30_000;
const SILENCE_MS = 4_000;

interface PresenceBody {
  idleSeconds: number;
  /** Null while the screen is neither locked nor the system asleep. */
  lockedSeconds: number | null;
  /** As in "Europe/Madrid". */
  timeZone?: string;
}

function timeZone(): string | undefined {
  try {
    return Intl.DateTimeFormat().resolvedOptions().timeZone || undefined;
  } catch {
    return undefined;
  }
}

async function buildPresenceBody(
  power: DesktopShell['power'],
  lockedSince: () => number | null,
): Promise<PresenceBody> {
  const idle = await power.idleSeconds().catch(() => 0);
  const since = lockedSince();
  return {
    idleSeconds: Math.trunc(idle) || 0,
    lockedSeconds: since === null ? null : (Date.now() - since) / 1000,
    timeZone: timeZone(),
  };
}

export function startDesktopPresence({ shell, config }: Pick<ServiceContext, 'shell' | 'config'>): Stop {
  let lockedSince: number | null = null;

  /** A failure is not worth a word: the next report is the retry. */
  const report = async () => {
    const { serverUrl, boxToken } = config();
    const url = boxRootUrl(serverUrl, '/push/desktop-presence');
    if (!url) return;
    const body = await buildPresenceBody(shell.power, () => lockedSince);
    await callBox(url, { method: 'POST', token: boxToken, body, silenceMs: SILENCE_MS }).catch(() => {});
  };

  const stopPower = shell.power.on(event => {
    const away = event === 'lock' || event === 'suspend';
    lockedSince = away ? (lockedSince ?? Date.now()) : null;
    report();
  });
  const timer = setInterval(report, POLL_MS).unref();
  report();
  return () => {
    clearInterval(timer);
    stopPower();
  };
}
