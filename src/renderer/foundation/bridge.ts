import type { BreloPreload } from '../../shared/bridge.ts';
import { isDemoMode } from './platform.ts';

/**
 * The host's bridge, or nothing when the page runs in an ordinary browser or as the demo. For what only this
 * machine can do, whatever API object is installed.
 */
export const getBreloPreload = (): Partial<BreloPreload> | undefined =>
  isDemoMode ? undefined : (globalThis as { __breloPreload?: Partial<BreloPreload> }).__breloPreload;
