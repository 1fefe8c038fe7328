/** Gives a session's header what the forge says of its branch, and the ways to act on it. */

import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import { appendBelow } from '../../composer/writing.ts';
import { boxApi } from '../../foundation/api.ts';
import { boxCapability } from '../../foundation/capabilities.ts';
import { late, useEverOpened } from '../../foundation/late.tsx';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { useStore } from '../../foundation/store/store.ts';
import { usePoll } from '../../foundation/use-read.ts';
import type { HeaderForge } from '../../header/forge/header-forge.ts';
import { useLive } from '../../stream/use-live.ts';
import type { ChatParts } from '../chat-parts.ts';
import { type KindName, MAY } from '../kind.ts';
import type { Sender } from '../send/send.ts';
import { BranchWork, proposalFor } from './branch-work.ts';

const FORGE_POLL_MS = 5000;

const ConnectDialog = late(() => import('./connect-dialog.tsx').then(code => code.ConnectDialog));

/**
 * Failing to save is ignored, as no one waits for the outcome.
 */
function dismissConnectOffer(): void {
  useStore
    .getState()
    .saveConfig({ forgeConnectOfferDismissed: true })
    .catch(() => {});
}

interface ForgeOptions {
  parts: ChatParts;
  sender: Sender;
  kind: KindName;
  cwd: string;
  isSeen: boolean;
}

export function useForge({ parts, sender, kind, cwd, isSeen }: ForgeOptions): {
  header: HeaderForge;
  dialog: ReactNode;
} {
  const { transcript, stream, composer } = parts;
  const { sessionId } = transcript;
  // One BranchWork belongs to one folder and session; a change of either makes a new one with
  // empty facts. The model and branch are passed as functions, so that they are read fresh without
  // making the work anew.
  const work = useMemo(
    () =>
      new BranchWork(cwd, {
        sessionId,
        model: () => composer.model.fields.modelOverride,
        branch: () => stream.fields.branch,
        refreshBranch: () => stream.refreshBranch(cwd),
      }),
    [cwd, sessionId, composer, stream],
  );
  // Runs the cleanup on unmount or when the work is replaced, so that no timer writes into an
  // abandoned store.
  useEffect(() => work.start(), [work]);
  // Reads the forge again on the sender's own signal too, without waiting up to five seconds for
  // the poll.
  useEffect(() => sender.ownRow.subscribe(work.refresh), [sender, work]);
  // The key is null while the session isn't seen or has no folder.
  usePoll(isSeen && cwd ? cwd : null, work.refresh, FORGE_POLL_MS);

  const { facts, ...progress } = useStoreOf(work.store);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another pull request, or new commits, are the news.
  useEffect(
    () => void raisePageEvent('brelo-pull-request-changed', { cwd }),
    [facts.pr?.number, facts.pr?.headSha],
  );
  const branch = useLive(stream.store, fields => fields.branch);
  // Only a definite false makes the box an old one. While its capabilities are unknown, the view
  // isn't called outdated on this ground.
  const isOldBox = useStore(state => boxCapability('forge-pr-view-1', state) === false);
  const offerDismissed = useStore(state => state.forgeConnectOfferDismissed);
  const [connecting, setConnecting] = useState(false);
  // Keeps the dialog mounted after its first opening, so that it can close by its open state, and
  // leaves its code unloaded until then.
  const hasConnected = useEverOpened(connecting);
  const onConnected = async () => {
    // The facts are read before the focus moves, so the header has had its news by then.
    await work.refresh();
    // The offer goes, and with it the button that the dialog gives the focus back to.
    composer.focusInput();
  };

  return {
    header: {
      ...facts,
      ...progress,
      proposal: proposalFor({ ...progress, facts }, branch),
      viewOutdated: facts.viewMissing || isOldBox,
      offerDismissed,
      onEnsureShipPreview: work.prepare,
      onCreatePr: work.ship,
      onMerge: work.merge,
      // Reviewing takes place elsewhere on the page, which is reached by an event.
      onReviewChanges: () => raisePageEvent('brelo-open-review'),
      onOpenExternal: url => void boxApi().openExternal(url),
      onFillComposer: MAY.write[kind]
        ? text => {
            const { input } = composer.fields;
            // Text that the input already contains isn't added again, so a second click changes
            // nothing but the focus. What the user has written stays above the new text.
            if (!input.includes(text)) composer.setInput(appendBelow(input, text));
            composer.focusInput();
          }
        : undefined,
      onConnect: () => setConnecting(true),
      onDismissConnect() {
        // Dismissing removes the button that was just pressed, so the focus is given to the
        // composer.
        dismissConnectOffer();
        composer.focusInput();
      },
    },
    dialog: hasConnected && (
      <ConnectDialog open={connecting} onClose={() => setConnecting(false)} onConnected={onConnected} />
    ),
  };
}
