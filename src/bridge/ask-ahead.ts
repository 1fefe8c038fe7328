import type { BridgeWire } from './bridge.ts';

/**
 * Asks now what the page will ask first, so that the answer travels while its script is read. Any other
 * first question might change the answer, which is then dropped.
 */
export function askAhead(wire: BridgeWire, channel: string): BridgeWire {
  let ahead: Promise<unknown> | undefined = wire.invoke(channel);
  // Whoever takes the answer gets the failure. Here it only mustn't count as unhandled.
  ahead.catch(() => {});
  return {
    ...wire,
    invoke(asked, ...args) {
      const answer = asked === channel ? ahead : undefined;
      ahead = undefined;
      return answer ?? wire.invoke(asked, ...args);
    },
  };
}
