/** Runs in every frame, out of its content's reach. A frame gets no bridge: it only loses the browser's keys and menu. */
import { guardInput } from './guard-input.ts';

// Before the content hears of them, since it may do with an event whatever it likes.
if (window !== window.top) guardInput((type, act) => window.addEventListener(type, act, true), false);
