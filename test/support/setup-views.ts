import { cleanup, configure } from '@testing-library/react';
import { MotionGlobalConfig } from 'motion/react';
import { afterEach } from 'vitest';

// The tests' DOM doesn't animate: what enters is there at once, what leaves is gone.
MotionGlobalConfig.skipAnimations = true;

configure({ asyncUtilTimeout: 15_000 });

afterEach(cleanup);
