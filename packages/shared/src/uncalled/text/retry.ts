export interface RetryOptions {
  /** Attempts in all, the first one included. */
  readonly maxRetries?: number;
  /** Milliseconds before the second attempt; each later pause is twice as long. */
  readonly baseDelay?: number;
  readonly isRetryableError?: (failure: unknown) => boolean;
  readonly onRetry?: (attempt: number, failure: unknown) => void;
}

// The one timer of this package: every engine has it, but no type library here names it.
declare const setTimeout: (callback: () => void, milliseconds: number) => unknown;

const RETRYABLE_WORDS = [
  'unique constraint',
  'bill_no',
  'duplicate',
  'conflict',
  'network',
  'timeout',
  'deadlock',
];

export async function withRetry<Result>(
  operation: () => Promise<Result>,
  { maxRetries = 3, baseDelay = 100, isRetryableError = hasRetryableMessage, onRetry }: RetryOptions = {},
): Promise<Result> {
  for (let attempt = 1; attempt <= maxRetries; attempt++) {
    try {
      return await operation();
    } catch (failure) {
      if (attempt === maxRetries || !isRetryableError(failure)) throw failure;
      onRetry?.(attempt, failure);
      await pause(baseDelay * 2 ** (attempt - 1));
    }
  }
  throw new Error('Operation failed after retries');
}

function hasRetryableMessage(failure: unknown): boolean {
  if (typeof failure !== 'object' || failure === null || !('message' in failure)) return false;
  const message = String(failure.message).toLowerCase();
  return RETRYABLE_WORDS.some((word) => message.includes(word));
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => {
    setTimeout(resolve, milliseconds);
  });
}
