/*
 * Looks up, revokes and reopens the binding of one customer, named by id. All four methods answer
 * with the same view type, so a caller can show the result of a change without a second read.
 */
import { defaultGenerateRequestId, type WechatMpBindView } from '@marwinto/shared/server-api';
import type { V2Client } from '../command-client.ts';

/** A customer's binding to the tenant's WeChat official account. */
export class AppWeChatMpCustomerApi {
  private readonly client: V2Client;

  constructor(client: V2Client) {
    this.client = client;
  }

  getBinding(customerId: string): Promise<WechatMpBindView> {
    return this.client.query('wechatMp.getCustomerBinding', { customerId });
  }

  getBindQr(customerId: string): Promise<WechatMpBindView> {
    // Sent as a query and thus without a key, whereas the two changes below are commands and carry
    // one.
    return this.client.query('wechatMp.getCustomerBindQr', { customerId });
  }

  revokeBinding(customerId: string, idempotencyKey = defaultGenerateRequestId()): Promise<WechatMpBindView> {
    return this.client.command('wechatMp.revokeCustomerBinding', { customerId }, { idempotencyKey });
  }

  reopenBinding(customerId: string, idempotencyKey = defaultGenerateRequestId()): Promise<WechatMpBindView> {
    return this.client.command('wechatMp.reopenCustomerBinding', { customerId }, { idempotencyKey });
  }
}
