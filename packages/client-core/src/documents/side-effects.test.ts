import { DOCUMENT_PARTNER_LINKS } from '@marwinto/shared/documents';
import { describe, expect, it } from 'vitest';
import { Customer } from '../database/index.ts';
import { CUSTOMER, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { assertActivePartner, requireActivePartner } from './partner-liveness.ts';
import { prepareStockMovementOp, type StockMovementParams } from './stock-side-effect.ts';
import { storeCurrentRows } from './testing/rows.ts';

describe('a stock movement', () => {
  const sale: StockMovementParams = {
    tenantId: TENANT,
    shopId: SHOP,
    skuBusinessId: 'sku',
    sku: 'A1',
    type: 'sale',
    quantity: 3,
    totalCost: 30,
    referenceType: 'sale',
    referenceNo: 'SO-1',
    operatedBy: SELLER,
  };

  it.each<[Partial<StockMovementParams>, number, number | null]>([
    [{}, -3, -30],
    [{ type: 'sale_return', quantity: -3 }, 3, 30],
    [{ totalCost: undefined }, -3, null],
    [{ totalCost: 0 }, -3, 0],
  ])('%o has the sign of its type', (change, quantity, total_cost) => {
    const { raw } = prepareStockMovementOp(openTestDatabase(), { ...sale, ...change });
    expect(raw).toMatchObject({ quantity, total_cost });
    expect(raw.operated_at).toBe(raw.occurred_at);
  });

  it('needs goods that move', () => {
    expect(() => prepareStockMovementOp(openTestDatabase(), { ...sale, quantity: 0 })).toThrow(
      '[SideEffects] 无效的库存变动数据: 库存变动数量不能为 0',
    );
  });
});

it('a document is written only for a partner who is there', async () => {
  const database = openTestDatabase();
  const [customer] = await storeCurrentRows(
    database,
    Customer,
    { id: CUSTOMER, name: '张三' },
    { id: 'deleted', name: '李四', is_deleted: true },
  );
  const find = (partnerId: string, partnerName?: string, link = DOCUMENT_PARTNER_LINKS.sales_orders) =>
    assertActivePartner({ database, tenantId: TENANT, link, partnerId, partnerName });
  expect(find(` ${CUSTOMER} `)).toEqual(customer?.raw);
  expect(() => find('deleted', ' 李四 ')).toThrow('客户「李四」已删除，请重新选择客户。');
  expect(() => find('')).toThrow('客户已删除，请重新选择客户。');

  const require = (partnerId: string) =>
    requireActivePartner(database, TENANT, DOCUMENT_PARTNER_LINKS.sales_orders, partnerId);
  expect(() => require('deleted')).toThrow('客户「李四」已删除，请重新选择客户。');
  expect(() => require('')).toThrow('请选择有效客户');
});
