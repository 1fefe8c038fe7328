/** The way from anywhere to the budget's card in the settings. */
import { LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { raisePageEvent } from '../../foundation/page-events.ts';

export const BACKGROUND_WORK_ANCHOR_ID = 'background-work';

/** The card is usually not drawn yet when it is asked for. */
let pendingFocus = false;

export function openBackgroundWorkSettings(): void {
  pendingFocus = true;
  raisePageEvent('brelo-open-settings', { section: 'background', backgroundWork: true });
}

export function consumeBackgroundWorkFocus(): boolean {
  const asked = pendingFocus;
  pendingFocus = false;
  return asked;
}

export const ChangeBudgetLink = () => (
  <button type="button" className={LINK_BTN} onClick={openBackgroundWorkSettings}>
    Background work settings
  </button>
);
