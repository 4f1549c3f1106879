/*
 * Creates customer statements and document tickets to share, each by one command whose answer is
 * returned as it came. Both methods take an optional signal and a key.
 */
import {
  defaultGenerateRequestId,
  type V2EndpointInput,
  type V2EndpointOutput,
} from '@marwinto/shared/server-api';
import type { V2Client } from '../command-client.ts';

/** Links that a customer opens without an account. */
export class AppShareApi {
  private readonly client: V2Client;

  constructor(client: V2Client) {
    this.client = client;
  }

  createCustomerStatement(
    body: V2EndpointInput<'share.createCustomerStatement'>,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<V2EndpointOutput<'share.createCustomerStatement'>> {
    // The default key differs on each call; to repeat the same attempt, pass the key of the first
    // one.
    return this.client.command('share.createCustomerStatement', body, { signal, idempotencyKey });
  }

  createDocumentTicket(
    body: V2EndpointInput<'share.createDocumentTicket'>,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<V2EndpointOutput<'share.createDocumentTicket'>> {
    return this.client.command('share.createDocumentTicket', body, { signal, idempotencyKey });
  }
}
