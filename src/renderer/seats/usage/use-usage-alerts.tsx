/** Tells the user when a plan's window is nearly or wholly used up, for as long as the box says so. */
import { Bell } from 'lucide-react';
import { type ReactNode, useEffectEvent } from 'react';
import type { InstalledApi } from '../../../shared/api.ts';
import type { BoxReply } from '../../../shared/box-calls.ts';
import type { UsageAlert, UsageAlertsList } from '../../../shared/box-services.ts';
import { boxApi } from '../../foundation/api.ts';
import { carryOut } from '../../foundation/carry-out.ts';
import { nowMs, useNow } from '../../foundation/clock.ts';
import type { ToastAction } from '../../foundation/store/state.ts';
import { useStore } from '../../foundation/store/store.ts';
import { onLineBack, type Stops, useSubscriptions } from '../../foundation/subscriptions.ts';
import { isUnknownChannelError } from '../../rules/failures.ts';
import { formatResetAt, formatWindowReset } from '../../rules/reset-words.ts';
import { createAlertQueue } from './alert-queue.ts';
import styles from './usage-alerts.module.css';

/**
 * Indexed by the failures in a row. Past the end the last wait goes on applying.
 */
const HYDRATE_RETRY_MS = [1000, 2000, 5000, 30_000];

const toastId = (alertId: string): string => `usage-alert-${alertId}`;

interface AlertContext {
  activeSessionId: string | null;
  openResumeModal: () => void;
}

/** A toast's message with a small icon before it. */
const toastLine = (icon: ReactNode, text: string): ReactNode => (
  <span className={styles.line}>
    <span className={styles.icon} aria-hidden>
      {icon}
    </span>
    {text}
  </span>
);

/**
 * Takes the alert away before asking, so that the button can't be pressed twice. The reply is kept
 * outside the callback because the code below needs both it and the ending: the one tells what the
 * box decided, the other whether the call went through.
 */
async function remindAtReset(alert: UsageAlert, sessionID: string): Promise<void> {
  const { pushAppToast, dismissAppToast } = useStore.getState();
  dismissAppToast(toastId(alert.id));
  let reply: BoxReply<'usage:remind-at-reset'> | undefined;
  const ending = await carryOut(
    async () => {
      reply = await boxApi().usageRemindAtReset({ key: alert.key, sessionID });
    },
    { whatFailed: "Couldn't set a reminder" },
  );
  if (reply?.ok) {
    const line = toastLine(<Bell />, `Reminder set for ${formatResetAt(reply.fireAt, nowMs())}.`);
    pushAppToast({ message: line });
  } else if (ending.done || ending.message) {
    // A call that went through without an ok shows the box's own message, a failed one shows the
    // ending's. An ending that is neither done nor has a message stays silent.
    const message = (ending.done ? reply?.message : ending.message) || "Couldn't set a reminder.";
    pushAppToast({ tone: 'error', message });
  }
}

/** Counts down for as long as the toast stands. */
function AlertWords({ text, resetsAt }: Pick<UsageAlert, 'text' | 'resetsAt'>) {
  // Being a component, it can follow the clock by itself while the toast in the store stays as it
  // was pushed.
  const reset = formatWindowReset(resetsAt, useNow());
  return `${text}${reset ? ` — ${reset}` : ''}.`;
}

function showAlert(alert: UsageAlert, { activeSessionId, openResumeModal }: AlertContext): void {
  const toast = {
    id: toastId(alert.id),
    message: <AlertWords text={alert.text} resetsAt={alert.resetsAt} />,
  };
  const { pushAppToast, dismissAppToast } = useStore.getState();
  // A watcher before this one may have left it standing.
  dismissAppToast(toast.id);
  // A warning gets no actions, and its tone and lifetime are left to the store's defaults.
  if (alert.level === 'warn') {
    pushAppToast(toast);
    return;
  }
  const actions: ToastAction[] = [];
  // The chat is the one that was active when the toast was made. Switching chats later doesn't
  // change what its button does.
  if (activeSessionId && alert.canRemind) {
    actions.push({
      label: 'Remind me at reset',
      onClick: () => void remindAtReset(alert, activeSessionId),
    });
  }
  if (activeSessionId && alert.canKeepGoing) {
    actions.push({ label: 'Keep going at reset', onClick: openResumeModal });
  }
  pushAppToast({ ...toast, tone: 'error', ttl: null, actions });
}

/** Calls `show` once for each alert, and takes its toast away when the box retires it. */
function watchAlerts(api: InstalledApi, show: (alert: UsageAlert) => void): Stops {
  const { usageAlerts, onUsageAlert } = api;
  // Both calls are needed: changes alone would miss the alerts that already stand, and a list
  // alone would never retire one.
  if (!usageAlerts || !onUsageAlert) return [];

  const queue = createAlertQueue();
  // Ids already handed to `show`. A toast that the user has closed keeps its id here, so the next
  // change doesn't bring it back.
  const shown = new Set<string>();
  let failures = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let stopped = false;

  // Brings the toasts in line with the queue: with a1 shown and only a2 visible, a1 is dismissed
  // and a2 shown. Running it again without a change does nothing.
  function sync(): void {
    const alerts = queue.visible();
    const current = new Set(alerts.map(({ id }) => id));
    for (const id of shown) {
      if (current.has(id)) continue;
      shown.delete(id);
      useStore.getState().dismissAppToast(toastId(id));
    }
    for (const alert of alerts) {
      if (shown.has(alert.id)) continue;
      shown.add(alert.id);
      show(alert);
    }
  }

  function hydrateLater(): void {
    clearTimeout(retry);
    // The wait is picked before the count goes up, so the first failure waits 1000 ms. The timer
    // passes no argument, so the reading it starts may again repeat once at once.
    retry = setTimeout(hydrate, HYDRATE_RETRY_MS[failures] ?? HYDRATE_RETRY_MS.at(-1));
    failures += 1;
  }

  async function hydrate(isRepeat = false): Promise<void> {
    clearTimeout(retry);
    // Taken before the request, so that the queue can tell which reading an answer belongs to.
    const epoch = queue.startHydration();
    let list: UsageAlertsList | undefined;
    try {
      list = await usageAlerts!();
    } catch (error) {
      // Asking again would bring the same error, so no retry is set.
      if (isUnknownChannelError(error)) return;
    }
    // Without this, an answer that comes after the stop could still show toasts or set a timer
    // that nobody clears.
    if (stopped) return;
    // A failed call leaves `list` undefined, so it ends up here along with a malformed answer.
    if (!Array.isArray(list?.alerts)) return hydrateLater();
    failures = 0;
    if (queue.applySnapshot(list, epoch) === 'none') sync();
    // A box whose list stays behind its own changes must not be asked without a pause.
    else if (isRepeat) hydrateLater();
    else void hydrate(true);
  }

  void hydrate();
  return [
    onUsageAlert(frame => {
      if (queue.applyFrame(frame) === 'hydrate') void hydrate();
      else sync();
    }),
    onLineBack(api, () => void hydrate()),
    () => {
      stopped = true;
      clearTimeout(retry);
    },
  ];
}

/**
 * The event function reads the context of the latest render, so an alert that arrives after a
 * switch of chats gets the new chat, though the watcher was started earlier.
 */
export function useUsageAlerts(context: AlertContext): void {
  const show = useEffectEvent((alert: UsageAlert) => showAlert(alert, context));
  useSubscriptions(api => watchAlerts(api, alert => show(alert)));
}
