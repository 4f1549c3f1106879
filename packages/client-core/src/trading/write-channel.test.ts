import { describe, expect, it } from 'vitest';
import { dbWriteTransaction } from '../database/index.ts';
import {
  type DomainWriteSpec,
  OnlineWriteRequiredError,
  resolveDomainTransactionWriter,
  resolveDomainWriteChannel,
} from './write-channel.ts';

const scope = { tenantId: 'tenant', shopId: 'shop', operatedBy: 'seller' };

describe('the write channel', () => {
  it.each<[DomainWriteSpec, 'local' | 'online']>([
    [{ kind: 'sale', paymentMethod: 'cash' }, 'local'],
    [{ kind: 'sale', paymentMethod: 'balance' }, 'online'],
    [{ kind: 'sale', paymentMethod: 'balance', captureForRemoteCommit: true }, 'local'],
    [{ kind: 'sale.cancel', hasPointsActivity: true }, 'online'],
    [{ kind: 'exchange', paymentMethod: 'cash' }, 'local'],
    [{ kind: 'exchange', paymentMethod: 'cash', retail: true }, 'online'],
    [{ kind: 'exchange', historicalRefund: true }, 'online'],
    [{ kind: 'exchange.cancel', paymentMethod: 'cash' }, 'local'],
    [{ kind: 'top-up', retail: true }, 'online'],
    [{ kind: 'linked-receipt', retail: false }, 'local'],
    [{ kind: 'top-up.cancel', receiptKind: 'stored_value_top_up' }, 'online'],
    [{ kind: 'top-up.cancel' }, 'local'],
    [{ kind: 'points.adjust' }, 'online'],
    [{ kind: 'local-only' }, 'local'],
  ])('of %o is %s', (spec, channel) => {
    expect(resolveDomainWriteChannel(spec).channel).toBe(channel);
  });

  it('gives no local writer for what the server does, or may still do', async () => {
    const onlineTrade = {
      assertBillNotPending: async (_: unknown, billNo: string) => {
        if (billNo === 'SO-1') throw new Error('pending');
      },
      assertRequestNotPending: async () => undefined,
    };
    const writerFor = (spec: DomainWriteSpec, billNo?: string) =>
      resolveDomainTransactionWriter({ spec, scope, input: { billNo }, onlineTrade });
    const refused = writerFor({ kind: 'points.adjust' });
    await expect(refused).rejects.toThrow(new OnlineWriteRequiredError('points.adjust'));
    await expect(refused).rejects.toMatchObject({ userMessage: '这笔业务须由服务器记账，请联网后重试' });
    await expect(writerFor({ kind: 'sale.cancel' }, 'SO-1')).rejects.toThrow('pending');
    await expect(writerFor({ kind: 'sale.cancel' }, 'SO-2')).resolves.toBe(dbWriteTransaction);
  });
});
