/*
 * Runs the linked-return check against one completed sale and compares the refusal message, or
 * undefined when the exchange is accepted. Each row of the table is spread over the shared base
 * facts, so it names just what differs from them. The reason, code and field of a verdict are not
 * compared.
 */
import { expect, it } from 'vitest';
import {
  type ActiveReturnLine,
  evaluateLinkedSalesReturnInvariant,
  type LinkedSalesReturnFacts,
} from './linked-return.ts';

const sale = { id: 'h1', billNo: 'SO-1', shopId: 's1', customerId: 'c1', status: 'completed' };
/**
 * Without changes the line belongs to EX-2, the exchange being judged, and names no sold line, so
 * it is matched by its SKU.
 */
const returned = (quantity: number, changes: Partial<ActiveReturnLine> = {}): ActiveReturnLine => ({
  exchangeBillNo: 'EX-2',
  skuBusinessId: 'red',
  quantity,
  ...changes,
});
const facts: LinkedSalesReturnFacts = {
  exchange: { billNo: 'EX-2', shopId: 's1', customerId: 'c1', originalOrderId: 'h1' },
  originalOrder: sale,
  originalDetails: [
    { id: 'd1', skuBusinessId: 'red', quantity: 3 },
    { id: 'd2', skuBusinessId: 'blue', quantity: 0.3 },
  ],
  allActiveReturnDetails: [],
};
/**
 * Spread into a line, this moves it to another exchange: it then counts towards the total of d1
 * without making d1 a line that EX-2 returns.
 */
const earlier = { exchangeBillNo: 'EX-1', originalDetailId: 'd1' };

// Sold are 3 red, so 2 + 1 just fits and 2 + 1.5 = 3.5 does not. The tenths would fail with a
// plain sum of floats, because 0.1 + 0.2 comes out slightly above 0.3.
it.each<[string, Partial<LinkedSalesReturnFacts>, string | undefined]>([
  ['what is left', { allActiveReturnDetails: [returned(2, earlier), returned(1)] }, undefined],
  [
    'more than is left',
    { allActiveReturnDetails: [returned(2, earlier), returned(1.5)] },
    '退货数量超过原销售单可退数量（原售 3，累计退货 3.5）',
  ],
  [
    'tenths that add up',
    { allActiveReturnDetails: [0.1, 0.2].map((quantity) => returned(quantity, { skuBusinessId: 'blue' })) },
    undefined,
  ],
  [
    'another line than an earlier exchange took too much of',
    { allActiveReturnDetails: [returned(9, earlier), returned(0.1, { skuBusinessId: 'blue' })] },
    undefined,
  ],
  [
    'goods that the sale did not sell',
    { allActiveReturnDetails: [returned(9, { skuBusinessId: 'green' })] },
    undefined,
  ],
  [
    'a line that sold something else',
    { allActiveReturnDetails: [returned(1, { originalDetailId: 'd2' })] },
    '退货明细关联的原销售明细无效或商品不匹配',
  ],
  [
    'a line of another sale',
    { allActiveReturnDetails: [returned(1, { originalDetailId: 'd1', originalDetailBillNo: 'SO-9' })] },
    '退货明细关联的原销售明细不属于该原销售单',
  ],
  [
    'a voided sale, also of another shop',
    { originalOrder: { ...sale, shopId: 's2', cancelledAt: 1 } },
    '原销售单 SO-1 已作废，不能办理关联退换货',
  ],
  [
    'a sale of another shop',
    { originalOrder: { ...sale, shopId: 's2' } },
    '原销售单 SO-1 门店与当前退换货单不一致',
  ],
  ['no sale', { originalOrder: undefined }, '原销售单不可用，不能办理关联退换货'],
  [
    'a sale of another customer',
    { originalOrder: { ...sale, customerId: null } },
    '该退换货单关联原销售单，客户必须与原单一致',
  ],
])('an exchange takes back %s', (_, changes, message) => {
  // The spread is shallow: a row that sets originalOrder replaces the whole sale, which is why
  // such rows spread the sale themselves.
  const verdict = evaluateLinkedSalesReturnInvariant({ ...facts, ...changes });
  expect(verdict.ok ? undefined : verdict.message).toBe(message);
});
