import { useEffect, useState } from 'react';
import { onPageEvent } from '../foundation/page-events.ts';

/** How many API objects were installed since the shell came up. Subscriptions are made anew for each. */
export function useApiGeneration(): number {
  const [generation, setGeneration] = useState(0);
  useEffect(() => onPageEvent('brelo-api-installed', () => setGeneration(count => count + 1)), []);
  return generation;
}
