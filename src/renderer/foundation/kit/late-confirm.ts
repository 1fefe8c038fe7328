import { late } from '../late.tsx';

/** For the views of the first frame: a dialog's animations would make the first script a quarter longer. */
export const ConfirmModal = late(() => import('./dialogs.tsx').then(code => code.ConfirmModal));
