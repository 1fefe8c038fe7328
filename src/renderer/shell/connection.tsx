import type { ConnectionState } from '../foundation/store/state.ts';

export const ReconnectingBanner = (_props: { state: ConnectionState; onRetryNow: () => void }) => null;

/** The connection's state in one line. */
export const describe = (state: ConnectionState): string => state.state;
