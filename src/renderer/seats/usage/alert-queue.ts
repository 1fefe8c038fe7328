/**
 * Keeps the usage alerts that are current, in order. The box tells them as one list and as changes to it,
 * each with its run's id and a number; a gap in the numbers, or another run, calls for a new list.
 */
import type { UsageAlert, UsageAlertFrame, UsageAlertsList } from '../../../shared/box-services.ts';

/** More changes than this while a list is awaited, and a newer list is the quicker way. */
export const ALERT_BUFFER_CAP = 200;

/** "hydrate": what is held can't be trusted any more, so the list has to be read again. */
type AlertVerdict = 'hydrate' | 'none';

interface AlertQueue {
  /** Before each reading of the list. The answer goes with the returned number to `applySnapshot`. */
  startHydration(): number;
  applySnapshot(list: UsageAlertsList, epoch: number): AlertVerdict;
  applyFrame(frame: UsageAlertFrame): AlertVerdict;
  visible(): UsageAlert[];
}

export function createAlertQueue(): AlertQueue {
  let hydrating = true;
  let epoch = 0;
  let lastBootId: string | undefined;
  let lastRevision = 0;
  /** Changes that came while a list was awaited. */
  let buffer: UsageAlertFrame[] = [];
  /** The change that called for a new list, to be looked at again after it. */
  let carry: UsageAlertFrame | undefined;
  let queue: UsageAlert[] = [];
  const seen = new Set<string>();

  function add(alert: UsageAlert): void {
    if (seen.has(alert.id)) return;
    seen.add(alert.id);
    queue.push(alert);
  }

  function applyLive(frame: UsageAlertFrame): AlertVerdict {
    const { bootId, revision, alert, retired } = frame;
    if (bootId !== lastBootId || revision > lastRevision + 1) {
      carry = frame;
      return 'hydrate';
    }
    if (revision <= lastRevision) return 'none';
    if (alert) add(alert);
    if (retired) queue = queue.filter(({ id }) => !retired.includes(id));
    lastRevision = revision;
    return 'none';
  }

  return {
    startHydration() {
      epoch += 1;
      hydrating = true;
      buffer = carry ? [carry] : [];
      carry = undefined;
      return epoch;
    },

    applySnapshot({ bootId, revision, alerts }, asked) {
      if (asked !== epoch) return 'none';
      if (buffer.some(frame => frame.bootId !== bootId)) return 'hydrate';
      const listed = new Set(alerts.map(({ id }) => id));
      queue = queue.filter(({ id }) => listed.has(id));
      for (const alert of alerts) add(alert);
      lastBootId = bootId;
      lastRevision = revision;
      const missed = buffer.sort((a, b) => a.revision - b.revision);
      buffer = [];
      hydrating = false;
      const isStale = missed.some(frame => frame.revision > lastRevision && applyLive(frame) === 'hydrate');
      return isStale ? 'hydrate' : 'none';
    },

    applyFrame(frame) {
      if (!hydrating) return applyLive(frame);
      buffer.push(frame);
      return buffer.length > ALERT_BUFFER_CAP ? 'hydrate' : 'none';
    },

    visible: () => [...queue],
  };
}
