import { late } from '../../foundation/late.tsx';

/** Most of the time it has nothing to show, so no composer waits for it. */
export const UsageDial = late(() => import('./usage-dial.tsx').then(code => code.UsageDial));
