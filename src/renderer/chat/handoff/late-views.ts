/** Few chats show these, so their code comes late. */
import { late } from '../../foundation/late.tsx';

/**
 * Wrapped in a function, the import starts when a view is first asked for, not when this module
 * loads. Both cards share one module, so the second finds it loaded.
 */
const cards = () => import('./card.tsx');
const afterwards = () => import('./afterwards.tsx');

export const HandoffToolCard = late(() => cards().then(code => code.HandoffToolCard));
export const HandoffTailCards = late(() => cards().then(code => code.HandoffTailCards));
export const CarriedContextBlock = late(() => afterwards().then(code => code.CarriedContextBlock));
export const PreviousSessionBar = late(() => afterwards().then(code => code.PreviousSessionBar));
export const UnshownSession = late(() => afterwards().then(code => code.UnshownSession));
