/*
 * Checks which permissions a command needs and how a refusal reads, using the shared write rules
 * and no database.
 */
import { describe, expect, it } from 'vitest';
import {
  assertCanWriteSyncTable,
  canCreatePayment,
  canPreviewReceiptSettlement,
  RECEIPT_CREATE_PERMISSIONS,
  STORED_VALUE_TOP_UP_PERMISSIONS,
  SyncWritePermissionError,
} from './write-permissions.ts';

describe('the rights of a command', () => {
  it('a write is refused in the words of its command', () => {
    // The label is left out here, so the second refusal below falls back to the table's name.
    const write = { table: 'sales_orders', operation: 'create', record: { eventType: 'created' } } as const;
    assertCanWriteSyncTable(['sales.create'], write);
    assertCanWriteSyncTable(['*'], write);
    expect(() => assertCanWriteSyncTable(['sales.view'], { ...write, label: '创建销售单' })).toThrow(
      '无权限操作：创建销售单需要 sales.create 权限',
    );
    expect(() => assertCanWriteSyncTable([], write)).toThrow(
      '无权限操作：sales_orders需要 sales.create 权限',
    );
    expect(() => assertCanWriteSyncTable([], write)).toThrow(SyncWritePermissionError);
  });

  it('the rights to create documents are those of their rows', () => {
    // The order counts too, since `toEqual` compares arrays by position: the set behind this list
    // keeps the first occurrence of each code.
    expect(RECEIPT_CREATE_PERMISSIONS).toEqual(['sales.create', 'sales.return', 'sales.final_payment']);
    expect(STORED_VALUE_TOP_UP_PERMISSIONS).toEqual(['customer.recharge']);
    expect(canCreatePayment((code) => code === 'goods.purchase.create')).toBe(true);
    expect(canCreatePayment((code) => code === 'sales.create')).toBe(false);
    // Retail mode alone makes the difference here, as the permission is the same in both calls.
    expect(canPreviewReceiptSettlement(['customer.recharge'], true)).toBe(true);
    expect(canPreviewReceiptSettlement(['customer.recharge'], false)).toBe(false);
  });
});
