/** The cards that list a session's scheduled tasks and its webhooks. */

import { Bell, Clock, type LucideIcon, Webhook, X } from 'lucide-react';
import { memo, type ReactNode, useEffect, useState } from 'react';
import type { WebhookMeta } from '../../../shared/box-services.ts';
import type { RoutineFollowup, ScheduledJob } from '../../../shared/routines.ts';
import { nowMs, useAgeTick } from '../../foundation/clock.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { copyText } from '../../foundation/kit/copy-button.tsx';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { MetaBadge } from '../../foundation/kit/labels.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { takeKeys } from '../../foundation/kit/take-focus.ts';
import { late } from '../../foundation/late.tsx';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useBoxZone } from '../../routines/box-zone.ts';
import { followupFromJob } from '../../routines/editor/followup.ts';
import { useDialogRequest } from '../../routines/editor/use-dialog-request.ts';
import { describeCron, describeNextRun } from '../../routines/schedule-words.ts';
import { formatMoment } from '../../rules/format.ts';
import { textIn } from '../../rules/values.ts';
import { SecretsCard } from '../../secrets/secrets-card.tsx';
import frame from '../cards/frame.module.css';
import styles from './resource-cards.module.css';
import type { Resource, SessionResources } from './use-session-resources.ts';

/**
 * The dynamic import keeps the dialog's code out of this module, and the dialog is only rendered
 * once somebody has asked to convert a task.
 */
const ConvertToRoutineModal = late(() =>
  import('../../routines/editor/convert-dialog.tsx').then(code => code.ConvertToRoutineModal),
);

const COPIED_MS = 1500;

/** Whichever of the session's cards is open. */
export const OpenResourceCard = ({ resources, isCto }: { resources: SessionResources; isCto?: boolean }) => (
  <ErrorBoundary key={resources.openPanel}>
    {resources.openPanel === 'schedules' && (
      <ScheduledTasksCard
        sessionId={resources.sessionId}
        mayConvert={!isCto}
        resource={resources.schedules}
        onClose={resources.closePanel}
      />
    )}
    {resources.openPanel === 'secrets' && (
      <SecretsCard
        className={frame.frame}
        sessionId={resources.sessionId}
        secrets={resources.secrets.entries}
        error={resources.secrets.error}
        prefillKey={resources.secretKeyHint}
        request={resources.opened}
        reload={resources.secrets.refresh}
        onDelete={resources.secrets.remove}
        onClose={resources.closePanel}
      />
    )}
    {resources.openPanel === 'webhooks' && (
      <WebhooksCard resource={resources.webhooks} onClose={resources.closePanel} />
    )}
  </ErrorBoundary>
);

interface CardProps<Entry> {
  resource: Resource<Entry>;
  onClose: () => void;
}

/**
 * The caller supplies the words and draws a single entry. The frame, the count and the loading,
 * empty and error states are shared.
 */
interface ResourceCardProps<Entry> extends CardProps<Entry> {
  icon: LucideIcon;
  title: string;
  empty: string;
  row: (entry: Entry) => ReactNode;
}

/**
 * Missing entries mean that nothing has been read yet, which differs from an empty list: the first
 * shows 'Loading…', the second the caller's empty text. An error takes the place of both, but
 * entries that are already there stay listed below it. Two entries and an error therefore give the
 * count '· 2', the error line and both rows.
 */
function ResourceCard<Entry extends { id: string }>(props: ResourceCardProps<Entry>) {
  const { icon: Icon, title, empty, row, resource, onClose } = props;
  const { entries, error } = resource;
  // The negative tabIndex lets code focus the section without making it a stop for the Tab key.
  return (
    <section ref={takeKeys} tabIndex={-1} className={classes(frame.frame, styles.card)} aria-label={title}>
      <div className={styles.head}>
        <Icon size={14} />
        <p>
          <b>{title}</b>
          {!!entries?.length && ` · ${entries.length}`}
        </p>
        <IconButton label="Close" icon={<X />} onClick={onClose} />
      </div>
      {error && <ErrorLine message={error} />}
      {entries?.length ? (
        <ul>
          {entries.map(entry => (
            <li key={entry.id}>{row(entry)}</li>
          ))}
        </ul>
      ) : (
        !error && <p className={styles.empty}>{entries ? empty : 'Loading…'}</p>
      )}
    </section>
  );
}

const RemoveButton = (props: { title: string; onClick: () => void; children: string }) => (
  <Button tone="ghost" size="sm" hook={styles.remove} {...props} />
);

/**
 * Reads the store once instead of subscribing, which is enough for a click handler that needs the
 * name at that moment. It gives null when no project has a window on this session.
 */
const windowNameOf = (sessionId: string): string | null =>
  useStore
    .getState()
    .projects.flatMap(({ windows }) => windows)
    .find(({ opencodeSessionId }) => opencodeSessionId === sessionId)?.name ?? null;

const ScheduledTasksCard = memo(function ScheduledTasksCard({
  sessionId,
  mayConvert,
  ...card
}: CardProps<ScheduledJob> & { sessionId: string; mayConvert: boolean }) {
  // The request and its open flag are separate: the request mounts the dialog and fills it, the
  // flag shows or hides it. The opening serves as the key, so a new one starts the dialog with
  // fresh state.
  const convert = useDialogRequest<RoutineFollowup>();
  const zone = useBoxZone();
  // The next run is worded relative to the current time. The card is memoized and its props may
  // stay the same for long, so the tick is what renders it again and keeps that wording current.
  useAgeTick();
  // Both outcomes of the dialog end here: a saved routine is passed by its id, a test run by its
  // runId. The list is read again because a job that has gained a routineId must no longer offer
  // the conversion.
  const converted = (where: { id: string } | { runId: string }) => {
    convert.close();
    void card.resource.refresh();
    raisePageEvent('brelo-open-routine', where);
  };
  // Conversion is offered only for a recurring prompt that belongs to no routine yet, and a job
  // without a kind counts as a prompt. So { recurring: true } with neither kind nor routineId gets
  // the button, while the same job with the kind 'notify' gets a bell and no button. An empty
  // label falls back to the prompt, whose full text is in the tooltip either way.
  const row = (job: ScheduledJob) => {
    const cron = textIn(job.cron);
    const next = describeNextRun(cron, nowMs(), zone);
    return (
      <>
        <div className={styles.lines}>
          <p title={job.prompt}>
            {job.kind === 'notify' && <Bell size={12} />}
            <span>{job.label || job.prompt}</span>
          </p>
          <code>
            {describeCron(cron, zone, job.recurring)}
            {next && (
              <>
                {' · '}
                <em title="Next run">next {next}</em>
              </>
            )}
          </code>
        </div>
        {mayConvert && job.recurring && (job.kind ?? 'prompt') === 'prompt' && !job.routineId && (
          <Button
            tone="default"
            size="sm"
            title="Run this in a fresh session each time, on the Routines page"
            onClick={() => convert.show(followupFromJob(job, sessionId, windowNameOf(sessionId)))}
          >
            Make it a routine
          </Button>
        )}
        <RemoveButton title="Cancel this scheduled task" onClick={() => card.resource.remove(job.id)}>
          Cancel
        </RemoveButton>
      </>
    );
  };
  return (
    <>
      <ResourceCard
        icon={Clock}
        title="Scheduled"
        empty="No scheduled tasks in this session."
        row={row}
        {...card}
      />
      {convert.request && (
        <ConvertToRoutineModal
          key={convert.opening}
          open={convert.open}
          followup={convert.request}
          onClose={convert.close}
          onSaved={({ id }) => converted({ id })}
          onTestRun={runId => converted({ runId })}
        />
      )}
    </>
  );
});

/**
 * The time decides, not the count: without lastDeliveredAt the hook reads 'never fired', whatever
 * deliveries says. With a time and 3 deliveries the text ends in '· 3×', and a missing count shows
 * as 0×.
 */
const deliveryText = ({ lastDeliveredAt, deliveries = 0 }: WebhookMeta): string =>
  lastDeliveredAt ? `${formatMoment(lastDeliveredAt)} · ${deliveries}×` : 'never fired';

const WebhooksCard = memo(function WebhooksCard(card: CardProps<WebhookMeta>) {
  // The id is wrapped in an object so that each copy is a new value, even for the same hook. The
  // effect then restarts its timer: copying at 0 ms and again at 1000 ms keeps 'copied!' until
  // 2500 ms. With a bare id the second copy would change nothing, and the label would go at 1500
  // ms.
  const [copied, setCopied] = useState<{ id: string } | null>(null);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(null), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);
  // The label changes only after the copy has succeeded; a refusal raises a toast and leaves the
  // row as it was.
  const copy = ({ id, url }: WebhookMeta) =>
    copyText(url).then(
      () => setCopied({ id }),
      () => useStore.getState().pushAppToast({ tone: 'error', message: "Couldn't copy the address" }),
    );

  // A hook without a URL has no button and no separator, only its delivery text. The shown address
  // drops its http or https prefix to save room, while the tooltip and the copy keep the whole
  // URL.
  const row = (hook: WebhookMeta) => (
    <>
      <div className={styles.lines}>
        <p>
          <span title={hook.label}>{hook.label}</span>
          {hook.unsigned && (
            <MetaBadge
              tone="danger"
              title="No signature required — anyone with the URL can trigger this hook"
            >
              unsigned
            </MetaBadge>
          )}
        </p>
        <code className={styles.delivery}>
          {hook.url && (
            <button type="button" title={`Copy delivery URL\n${hook.url}`} onClick={() => copy(hook)}>
              {copied?.id === hook.id ? 'copied!' : hook.url.replace(/^https?:\/\//, '')}
            </button>
          )}
          <span title="Last delivery">
            {hook.url && '· '}
            {deliveryText(hook)}
          </span>
        </code>
      </div>
      <RemoveButton
        title="Revoke this webhook (further POSTs will 404)"
        onClick={() => card.resource.remove(hook.id)}
      >
        Revoke
      </RemoveButton>
    </>
  );
  return (
    <ResourceCard
      icon={Webhook}
      title="Webhooks"
      empty="No webhooks in this session. Ask the agent to create one (“have the build server ping this session when the task finishes”)."
      row={row}
      {...card}
    />
  );
});
