import { describe, expect, it } from 'vitest';
import {
  allocatePaymentToOrders,
  assertEligibleForLinkedSettlementAllocation,
  assertLinkedSettlementAllocationTargetFound,
  buildFinanceLinkedReceiptDisplayRemark,
  buildVoidReopenOrderRemark,
  calculateTotalUnpaid,
  clampAllocationAmount,
  formatBoundedLinkedReferenceNo,
  joinFittingLinkedBillNos,
  normalizeDistinctLinkedBillNos,
  resolveEffectiveDocumentStatus,
  stripLinkedSettlementProtocolRemark,
} from './payment-allocation.ts';

it('serves orders in their order and skips those that owe nothing', () => {
  const orders = [100, 0, -20, 80].map((unpaidAmount, index) => ({
    id: `${index}`,
    billNo: `B${index}`,
    unpaidAmount,
  }));
  const amounts = (payment: number) =>
    allocatePaymentToOrders(orders, payment).map((line) => line.allocatedAmount);
  expect(amounts(150)).toEqual([100, 0, 0, 50]);
  expect(amounts(-5)).toEqual([0, 0, 0, 0]);
  expect(calculateTotalUnpaid(orders)).toBe(160);
});

it.each([
  [
    80,
    50,
    { clampedAmount: 50, newPaidAmount: 100, newStatus: 'completed', wasClamped: true, shouldSkip: false },
  ],
  [
    30,
    50,
    { clampedAmount: 30, newPaidAmount: 80, newStatus: 'partial', wasClamped: false, shouldSkip: false },
  ],
  [
    10,
    100,
    { clampedAmount: 0, newPaidAmount: 100, newStatus: 'completed', wasClamped: true, shouldSkip: true },
  ],
  [
    -10,
    0,
    { clampedAmount: 0, newPaidAmount: 0, newStatus: 'confirmed', wasClamped: false, shouldSkip: true },
  ],
])('%d asked of a document of 100 with %d paid', (request, paid, result) => {
  expect(clampAllocationAmount(request, paid, 100)).toEqual(result);
});

it.each([
  [{ documentType: 'sales_exchanges', totalAmount: -30, settledAmount: -30 }, 'confirmed'],
  [{ documentType: 'salesReturn', totalAmount: 0, settledAmount: 0 }, 'confirmed'],
  [{ documentType: 'salesReturn', totalAmount: 40, settledAmount: 10 }, 'partial'],
  [{ documentType: 'sales_orders', totalAmount: 0, settledAmount: 0 }, 'completed'],
  [{ status: 'draft', cancelledAt: '2026-01-01' }, 'cancelled'],
  [{ status: 'draft' }, 'draft'],
])('a list shows %o as %s', (document, status) => {
  const whole = { status: 'confirmed', cancelledAt: null, totalAmount: 100, settledAmount: 0, ...document };
  expect(resolveEffectiveDocumentStatus(whole)).toBe(status);
});

it('stops a settlement that points at a cancelled or missing document', () => {
  const cancelled = { status: 'cancelled', cancelledAt: null };
  expect(() => assertEligibleForLinkedSettlementAllocation(cancelled, 'B1')).toThrow(
    expect.objectContaining({
      reason: 'cancelled',
      message: '关联单据 B1 已作废，请返回重新选择单据后再提交。',
    }),
  );
  expect(() => assertLinkedSettlementAllocationTargetFound(undefined, 'B1')).toThrow(
    expect.objectContaining({
      reason: 'missing',
      billNo: 'B1',
      name: 'LinkedSettlementAllocationRejectedError',
    }),
  );
});

describe('the texts that link a receipt to its documents', () => {
  const billNos = Array.from({ length: 22 }, (_, index) => `SO${index}`.padStart(22, '0'));

  it('hold each bill number once', () => {
    expect(normalizeDistinctLinkedBillNos(' B2 ,, B1,B2')).toEqual(['B2', 'B1']);
    expect(normalizeDistinctLinkedBillNos([' B2 ', '', 'b2', 'B2'])).toEqual(['B2', 'b2']);
  });

  it('stay within their stored length and say how many there are', () => {
    expect(buildFinanceLinkedReceiptDisplayRemark(billNos.slice(0, 21))).toHaveLength(488);
    const remark = buildFinanceLinkedReceiptDisplayRemark(billNos);
    expect(remark).toHaveLength(493);
    expect(remark).toBe(`关联收款: ${billNos.slice(0, 21).join(',')} 等22单`);
    expect(buildFinanceLinkedReceiptDisplayRemark(['x'.repeat(600)])).toBe('关联收款: 等1单');
  });

  it('fall back to the own bill number', () => {
    expect(formatBoundedLinkedReferenceNo(billNos, 'OWN')).toHaveLength(482);
    expect(formatBoundedLinkedReferenceNo([], ' OWN ')).toBe('OWN');
    expect(formatBoundedLinkedReferenceNo('too long', 'OWN', 2)).toBe('OW');
    const joined = [5, 7].map((limit) => joinFittingLinkedBillNos(['AA', 'BBBB', 'C'], limit));
    expect(joined).toEqual(['AA', 'AA,BBBB']);
  });
});

describe('the remark of a reopened document', () => {
  it.each([
    ['重开单据（原单：A） - 加急', '加急'],
    ['重开单据（原单：A）', undefined],
    [' 加急 ', '加急'],
    ['关联收款: B1 加急', undefined],
    ['作废关联付款: B1', undefined],
    ['重开单据（原单：）', '重开单据（原单：）'],
    ['', undefined],
  ])('keeps of "%s" the user\'s own part', (remark, own) => {
    expect(stripLinkedSettlementProtocolRemark(remark)).toBe(own);
  });

  it('names only the last document', () => {
    expect(buildVoidReopenOrderRemark('B', '重开单据（原单：A） - 加急')).toBe('重开单据（原单：B） - 加急');
    expect(buildVoidReopenOrderRemark('B', null)).toBe('重开单据（原单：B）');
  });
});
