/** A failure as the retry policy reads it: `permanent` ones are never tried again. */
type RetryError = Error & { permanent?: boolean; status?: number; code?: string };

export const sleep = (ms: number): Promise<void> => new Promise((done) => setTimeout(done, ms));

const retryableStatus = (status: number): boolean => status === 408 || status === 429 || status >= 500;

export function httpError(message: string, status: number): RetryError {
  return Object.assign(new Error(message), { status, permanent: !retryableStatus(status) });
}

export type RetryOptions = {
  tries?: number;
  wait?: (ms: number) => Promise<void>;
  /** The pause after try `n` failed, in milliseconds. */
  delay?: (n: number) => number;
  permanent?: (error: RetryError) => boolean;
  onRetry?: (error: RetryError, n: number) => void;
};

/** Runs `attempt` until it works, has failed `tries` times, or fails in a way that waiting can't mend. */
export async function retrying<T>(
  attempt: (n: number) => Promise<T>,
  options: RetryOptions = {},
): Promise<T> {
  const { tries = 3, wait = sleep, delay = (n) => n * 2000, permanent, onRetry } = options;
  for (let n = 1; ; n++) {
    try {
      return await attempt(n);
    } catch (thrown) {
      const error = thrown as RetryError;
      if (n >= tries || error.permanent || error.code === "ENOENT" || permanent?.(error)) throw error;
      onRetry?.(error, n);
      await wait(delay(n));
    }
  }
}
