import { MotionConfig } from 'motion/react';
import { useEffect, useState } from 'react';
import { resolveTransportMode } from '../../shared/transport.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { ErrorBoundary } from '../foundation/kit/error-boundary.tsx';
import { useStore } from '../foundation/store/store.ts';
import { Onboarding } from './screens.tsx';
import styles from './shell.module.css';
import { Shell } from './shell.tsx';

export const App = () => (
  <ErrorBoundary
    fallback={(error, reset) => (
      <div className={styles.fullWindow}>
        <p className={styles.failure}>
          Something went wrong
          {error.message && ` — ${error.message}`}
        </p>
        <Button
          tone="default"
          onClick={() => {
            // What was saved for the next start may be the very thing that can't be drawn.
            useStore.getState().forgetSync();
            reset();
          }}
        >
          Reload
        </Button>
      </div>
    )}
  >
    <MotionConfig reducedMotion="user">
      <AppInner />
    </MotionConfig>
  </ErrorBoundary>
);

/** Onboarding once begun stays through its last step, though pairing succeeds in the middle of it. */
function AppInner() {
  const needed = useStore(
    state => state.loaded && (state.onboardingForced || resolveTransportMode(state) === 'onboarding'),
  );
  const [begun, setBegun] = useState(false);

  useEffect(() => {
    if (needed) setBegun(true);
  }, [needed]);

  if (!needed && !begun) return <Shell />;
  return (
    <Onboarding
      onDone={() => {
        setBegun(false);
        void useStore
          .getState()
          .finishOnboarding()
          .catch(() => {});
      }}
    />
  );
}
