/** Keeps the CTO's place, and leads from there to sessions and to secrets. */
import { type ComponentProps, useCallback, useLayoutEffect, useRef } from 'react';
import { useEverOpened } from '../foundation/late.tsx';
import { raisePageEvent } from '../foundation/page-events.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { type Place, resolveSessionOwner } from '../rules/place.ts';
import { PanelShell } from './panel-shell.tsx';
import { CtoPanel } from './screens.tsx';
import { showInfo } from './sidebar/notices.ts';

interface CtoSlotProps extends Pick<ComponentProps<typeof CtoPanel>, 'state'> {
  open: boolean;
  /** Its panel may be made before anybody has opened it. */
  isDue: boolean;
  activeSessionId: string | null;
  setMode: (mode: SessionMode) => void;
  jumpToWindow: (place: Place) => void;
  onClose: () => void;
}

export function CtoSlot(props: CtoSlotProps) {
  const { state, open, isDue, activeSessionId, setMode, jumpToWindow, onClose } = props;
  const isWanted = useEverOpened(isDue || open);
  // Both ways stay the same, so that the panel isn't drawn for every session that comes to the front.
  const openSession = useCallback(
    (sessionId: string) => {
      const owner = resolveSessionOwner(useStore.getState().projects, sessionId);
      if (!owner) return showInfo('That conversation is no longer open.');
      jumpToWindow(owner);
      onClose();
    },
    [jumpToWindow, onClose],
  );
  const inFront = useRef({ activeSessionId, setMode });
  useLayoutEffect(() => {
    inFront.current = { activeSessionId, setMode };
  }, [activeSessionId, setMode]);
  const openSecrets = useCallback(
    (key?: string) => {
      const { activeSessionId: sessionId, setMode } = inFront.current;
      if (!sessionId) return false;
      // A terminal or a draft in front of the chat would be given the key.
      setMode('chat');
      useStore.getState().setActiveDraft(null);
      raisePageEvent('brelo-open-secrets', { sessionId, key });
      onClose();
      return true;
    },
    [onClose],
  );
  return (
    <PanelShell active={open}>
      {isWanted && (
        <CtoPanel state={state} inFront={open} onOpenSession={openSession} onOpenSecrets={openSecrets} />
      )}
    </PanelShell>
  );
}
