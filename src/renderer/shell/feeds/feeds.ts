/** Keeps the store fed with what the box and the host tell: subscriptions, first reads and polls. */

import { useEffectEvent, useState } from 'react';
import type { CtoState } from '../../../shared/box-services.ts';
import type { ModelRef } from '../../../shared/config.ts';
import { useStore } from '../../foundation/store/store.ts';
import { readOnConnect, useSubscriptions } from '../../foundation/subscriptions.ts';
import { setSessionChoice } from '../../models/session-choice.ts';
import { useUsageAlerts } from '../../seats/usage/use-usage-alerts.tsx';
import type { CompatibilityCard } from '../../updates/compatibility.ts';
import { dispatchAppControl } from '../app-control.ts';
import { useAccountsFeed } from './accounts.ts';
import { useJobsFeed } from './jobs.ts';
import { useMediaFeed } from './media.ts';
import { useModelsFeed } from './models.ts';
import { usePairLinksFeed } from './pair-links.ts';
import { useScreenshotsFeed } from './screenshots.ts';
import { useStatusFeed } from './status.ts';
import { useSyncFeed } from './sync.ts';
import { useUpdatesFeed } from './updates.ts';

export interface FeedContext {
  activeSessionId: string | null;
  card: CompatibilityCard;
  openResumeModal: () => void;
  startIsOver: boolean;
  /** Hands a model to the open chat of that session; false when none is open. */
  applyModel: (sessionId: string, model: ModelRef) => boolean;
}

export function useFeeds(context: FeedContext): { ctoState: CtoState | null } {
  const { activeSessionId, openResumeModal } = context;
  const [ctoState, setCtoState] = useState<CtoState | null>(null);
  const switchModel = useEffectEvent(({ sessionId, ...model }: ModelRef & { sessionId: string }) => {
    if (!context.applyModel(sessionId, model)) setSessionChoice(sessionId, { kind: 'model', model });
  });

  // Ahead of the others, which ask for what the box can do.
  useUpdatesFeed(context.card);
  useSyncFeed(context.startIsOver);
  useStatusFeed();
  useJobsFeed();
  useAccountsFeed();
  useUsageAlerts({ activeSessionId, openResumeModal });
  useMediaFeed();
  useModelsFeed();
  usePairLinksFeed();
  useScreenshotsFeed();
  useSubscriptions(api => {
    let told = 0;
    return [
      readOnConnect(api, () => {
        // A frame that overtakes the answer is the newer of the two.
        const before = told;
        api.ctoStateGet?.().then(
          state => told === before && setCtoState(state),
          () => {},
        );
      }),
      api.onCtoState?.(state => {
        told += 1;
        setCtoState(state);
      }),
    ];
  });
  useSubscriptions(api => [
    api.onAppControl?.(payload =>
      dispatchAppControl(payload, {
        switchModel: target => switchModel(target),
        renameSession: () =>
          void useStore
            .getState()
            .refresh()
            .catch(() => {}),
      }),
    ),
  ]);
  return { ctoState };
}
