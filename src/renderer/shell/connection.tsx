/** What the line to the box does, in words, while it isn't simply there. */
import { type ReactNode, useMemo } from 'react';
import { Button } from '../foundation/kit/buttons.tsx';
import { StatusDot } from '../foundation/kit/labels.tsx';
import { TopBar } from '../foundation/kit/top-bar.tsx';
import type { ConnectionState } from '../foundation/store/state.ts';

/**
 * Coarser the longer the wait: whole milliseconds under a second, one decimal under ten seconds,
 * whole seconds under a minute, then whole minutes. The range is chosen before rounding, so 59,999
 * reads 60s and 90,000 reads 2m.
 */
export function formatBackoff(ms: number): string {
  if (ms < 1000) return `${Math.round(ms)}ms`;
  if (ms >= 60_000) return `${Math.round(ms / 60_000)}m`;
  return `${(ms / 1000).toFixed(ms < 10_000 ? 1 : 0)}s`;
}

function formatSince(since: number): string {
  const elapsed = Date.now() - since;
  // A clock that was set back makes `elapsed` negative, which reads as just now too.
  return elapsed < 1000 ? 'just now' : `${formatBackoff(elapsed)} ago`;
}

/**
 * Null means that there is nothing to say, and the banner then draws nothing.
 */
function renderCopy(state: ConnectionState): ReactNode {
  switch (state.state) {
    case 'connecting':
      return `Connecting… (attempt ${state.attempt})`;
    case 'stalled':
      return (
        <>
          Connection dropped, retrying…<small> · {formatSince(state.since)}</small>
        </>
      );
    // `backoffMs` is the whole wait as the state gives it; nothing here counts it down.
    case 'reconnecting':
      return (
        <>
          Reconnecting… attempt {state.attempt} · next try in <b>{formatBackoff(state.backoffMs)}</b>
        </>
      );
    case 'closed':
      // Compared word for word: with any other spelling, the reason itself is shown in brackets in
      // place of the advice to retry.
      return state.reason === 'reconnect window exceeded'
        ? 'Connection lost — stopped retrying. Click Retry now to try again.'
        : `Disconnected (${state.reason})`;
    default:
      return null;
  }
}

export function ReconnectingBanner({
  state,
  onRetryNow,
}: {
  state: ConnectionState;
  onRetryNow: () => void;
}) {
  // Words such as "4.2s ago" stay as they were when the state came.
  const text = useMemo(() => renderCopy(state), [state]);
  return (
    text && (
      <TopBar sign={<StatusDot tone="warn" />} text={text} live>
        <Button tone="default" size="sm" title="Reset backoff and reconnect immediately" onClick={onRetryNow}>
          Retry now
        </Button>
      </TopBar>
    )
  );
}

/** Trying again won't help: only a new code opens the box for this device. */
export const RefusedBanner = ({ onPairAgain }: { onPairAgain: () => void }) => (
  <TopBar sign={<StatusDot tone="warn" />} text="Your box no longer accepts this device." live>
    <Button tone="default" size="sm" onClick={onPairAgain}>
      Pair again
    </Button>
  </TopBar>
);

/** The connection's state in one line. */
export function describe(state: ConnectionState): string {
  // Times stay raw here, in milliseconds and UTC, so the line doesn't depend on when it is
  // written. `toISOString` throws on an invalid date, so `since` has to be a valid time.
  switch (state.state) {
    case 'connecting':
      return `connecting (attempt ${state.attempt})`;
    case 'stalled':
      return `stalled since ${new Date(state.since).toISOString()}`;
    case 'reconnecting':
      return `reconnecting (attempt ${state.attempt}, backoff ${state.backoffMs}ms)`;
    case 'closed':
      return `closed (${state.reason})`;
    default:
      return state.state;
  }
}
