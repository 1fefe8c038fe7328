/** A transcript's first fetch is bounded and gets a second try. */

/** A transcript opens with this many of its newest messages. */
export const TRANSCRIPT_TAIL_LIMIT = 100;

/** Rejects when the fetch hasn't settled in time. Its late answer is ignored. */
function withTranscriptFetchTimeout<T>(fetchOnce: () => Promise<T>, timeoutMs: number): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(
      () => reject(new Error(`transcript fetch timed out after ${timeoutMs}ms`)),
      timeoutMs,
    );
    fetchOnce()
      .then(resolve, reject)
      .finally(() => clearTimeout(timer));
  });
}

export async function fetchTranscriptWithRetry<T>(
  fetchOnce: () => Promise<T>,
  { timeoutMs, retryDelayMs }: { timeoutMs: number; retryDelayMs: number },
): Promise<T> {
  try {
    return await withTranscriptFetchTimeout(fetchOnce, timeoutMs);
  } catch {
    await new Promise(resolve => setTimeout(resolve, retryDelayMs));
    return withTranscriptFetchTimeout(fetchOnce, timeoutMs);
  }
}
