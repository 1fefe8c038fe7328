/** The keys of speaking. They are heard in the whole window, ahead of every element, but not in a dialog. */
import { isPopoverOpen } from '../../foundation/kit/popover.tsx';
import { IS_MAC } from '../../foundation/platform.ts';
import { isTaking, type Phase } from './recorder.ts';

/** A press of the shortcut or the button that lasts so long is push-to-talk; a shorter one leaves the take running. */
export const VOICE_TAP_HOLD_MS = 250;
export const VOICE_SHORTCUT_LABEL = IS_MAC ? '⇧⌘M' : 'Ctrl+Shift+M';

type Press = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey' | 'repeat'>;
type VoiceKeyAction = 'start' | 'stop' | 'send' | 'pause' | 'resume' | 'requestDiscard';

const isShortcut = ({ key, ctrlKey, metaKey, shiftKey, altKey }: Press) =>
  key?.toLowerCase() === 'm' && shiftKey && !altKey && metaKey === IS_MAC && ctrlKey !== IS_MAC;

/** Null leaves the key to the page. */
function voiceKeyAction(press: Press, phase: Phase): VoiceKeyAction | 'swallow' | null {
  const once = (action: VoiceKeyAction) => (press.repeat ? 'swallow' : action);
  if (isShortcut(press)) return once(isTaking(phase) ? 'stop' : 'start');
  if (!isTaking(phase)) return null;
  if (press.key === 'Escape') return once('requestDiscard');
  if (press.ctrlKey || press.metaKey || press.shiftKey || press.altKey) return null;
  if (press.key !== 'Enter' && press.key !== ' ') return null;
  if (phase === 'requesting') return 'swallow';
  if (press.key === 'Enter') return once('send');
  return once(phase === 'paused' ? 'resume' : 'pause');
}

const isInDialog = ({ target }: Event) =>
  target instanceof Element && !!target.closest('[aria-modal="true"]');

/** Returns a function that stops listening. `onDialog`: the user has gone into one while a take was running. */
export function watchVoiceKeys(
  phase: () => Phase,
  actions: Record<VoiceKeyAction, () => void>,
  onDialog?: () => void,
): () => void {
  let downAt: number | null = null;
  const onKeyDown = (event: KeyboardEvent) => {
    const action = voiceKeyAction(event, phase());
    if (!action || isInDialog(event) || (isPopoverOpen() && !isShortcut(event))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (action === 'swallow') return;
    downAt = action === 'start' ? event.timeStamp : null;
    actions[action]();
  };
  // The fingers leave the three keys in any order, and under Cmd macOS doesn't tell of the letter at all.
  const onKeyUp = ({ key, timeStamp }: KeyboardEvent) => {
    if (downAt === null || !/^(m|meta)$/i.test(key)) return;
    if (timeStamp - downAt >= VOICE_TAP_HOLD_MS) actions.stop();
    downAt = null;
  };
  const onFocusIn = (event: Event) => isInDialog(event) && phase() === 'recording' && onDialog?.();
  const ending = new AbortController();
  const options = { capture: true, signal: ending.signal };
  window.addEventListener('keydown', onKeyDown, options);
  window.addEventListener('keyup', onKeyUp, options);
  window.addEventListener('focusin', onFocusIn, options);
  return () => ending.abort();
}
