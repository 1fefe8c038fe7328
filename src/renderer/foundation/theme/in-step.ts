/**
 * What never ends, a pulse or a loader, moves in 15 or 30 steps a second, since each step is a frame that the machine
 * must draw. Begun whenever they please, a few of them would fill all frames between them.
 */

const BEAT_MS = 1000 / 15;

/** From now on, each such animation begins on a common beat. */
export function keepAnimationsInStep(): void {
  document.addEventListener('animationstart', ({ target }) => {
    const beat = Math.floor(performance.now() / BEAT_MS) * BEAT_MS;
    for (const animation of (target as Element).getAnimations()) {
      const isEndless = animation.effect?.getTiming().iterations === Number.POSITIVE_INFINITY;
      // A time to start at would also end a pause.
      if (isEndless && animation.playState === 'running') animation.startTime = beat;
    }
  });
}
