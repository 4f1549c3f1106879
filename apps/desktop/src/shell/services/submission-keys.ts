import { randomUUID } from 'node:crypto';
import { canonicalJsonStringify, V2_ERROR_CODES } from '@marwinto/shared/server-api';
import { isServerUnreachable } from '../http/index.ts';

interface OpenSubmission {
  readonly content: string;
  readonly key: string;
}

/**
 * The keys of commands that nobody answered. The server may have carried such a command out, so the same content
 * goes out under the same key; otherwise the second try would open a second shop.
 */
export class SubmissionKeys {
  private readonly open = new Map<string, OpenSubmission>();

  async submit<Result>(
    command: string,
    body: unknown,
    send: (idempotencyKey: string) => Promise<Result>,
  ): Promise<Result> {
    const content = canonicalJsonStringify(body);
    const unanswered = this.open.get(command);
    const key = unanswered?.content === content ? unanswered.key : randomUUID();
    this.open.set(command, { content, key });
    try {
      const result = await send(key);
      this.open.delete(command);
      return result;
    } catch (error) {
      if (!isUnanswered(error)) this.open.delete(command);
      throw error;
    }
  }

  clear(): void {
    this.open.clear();
  }
}

/** Whether the outcome is unknown. That includes a server that is still at work on the try before. */
function isUnanswered(error: unknown): boolean {
  return isServerUnreachable(error) || Object(error).code === V2_ERROR_CODES.IDEMPOTENCY_IN_PROGRESS;
}
