import type { Model, ModelClass, RowOf } from '@marwinto/object-store';
import { beforeEach, describe, expect, it } from 'vitest';
import { CostFallbackService, MovingAverageCostService, StockWriteCostPolicyService } from '../cost/index.ts';
import { InventoryCheck, InventoryCheckDetail, StockMovement } from '../database/index.ts';
import { OTHER_SHOP, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { EventStore } from '../documents/index.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { OperationLogService } from '../master-data/index.ts';
import { queryMutationAuthoritativeSkuBalancesGroupedByShop } from '../reads/index.ts';
import { deleteProductsWithInventoryZeroing, type ZeroingDeleteParams } from './delete-with-zeroing.ts';
import { TestCatalogue } from './testing/catalogue.ts';

const HERE = ['goods.product.delete', 'goods.inventory_check.create'];

let catalogue: TestCatalogue;

beforeEach(async () => {
  catalogue = await TestCatalogue.open();
});

function remove(productBusinessIds: readonly string[], params: Partial<ZeroingDeleteParams> = {}) {
  const { database, offlineWrites } = catalogue;
  const services = {
    database,
    offlineWrites,
    events: new EventStore(database),
    log: new OperationLogService(database, offlineWrites),
    costs: new StockWriteCostPolicyService(
      database,
      new CostFallbackService(database, new MovingAverageCostService(database)),
    ),
  };
  return deleteProductsWithInventoryZeroing(services, {
    tenantId: TENANT,
    userId: SELLER,
    shopId: SHOP,
    permissions: HERE,
    permissionsByShop: {
      [SHOP]: HERE,
      [OTHER_SHOP]: ['goods.inventory_check.create'],
    },
    productBusinessIds,
    ...params,
  });
}

async function move(productId: string, spec: string, shop_id: string, quantity: number) {
  await storeCurrentRows(catalogue.database, StockMovement, {
    shop_id,
    sku_business_id: catalogue.skus(productId)[spec]?.business_id,
    type: quantity > 0 ? 'purchase' : 'sale',
    quantity,
    total_cost: quantity * 5,
    occurred_at: 1,
  });
}

const rowsOf = <M extends Model>(model: ModelClass<M>): RowOf<M>[] =>
  catalogue.database.collection(model).query().rows();

describe('deleting a product that is in stock', () => {
  it('counts it to zero in every shop', async () => {
    const coat = await catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M', '蓝/M'] });
    const other = await catalogue.addProduct('B1');
    await move(coat, '红/M', SHOP, 3);
    await move(coat, '蓝/M', SHOP, -2);
    await move(coat, '红/M', OTHER_SHOP, 1);
    await move(other, '均色/均码', SHOP, 7);
    const skuIds = Object.values(catalogue.skus(coat)).map((sku) => sku.business_id);

    const { deleted, checkBillNos } = await remove([coat, 'gone', coat]);
    expect(deleted).toEqual([coat]);
    await expect(remove([coat])).rejects.toMatchObject({ userMessage: '商品刚在别处删除了，请刷新商品列表' });
    expect(() => catalogue.product(coat)).toThrow();
    expect(catalogue.skus(coat)).toEqual({});
    const shops = queryMutationAuthoritativeSkuBalancesGroupedByShop(catalogue.database, TENANT, skuIds);
    expect([...shops.values()].flatMap((balances) => [...balances.values()])).toEqual([0, 0, 0]);

    const checks = rowsOf(InventoryCheck);
    expect(checks.map((check) => check.bill_no).toSorted()).toEqual([...checkBillNos].toSorted());
    expect(checks.map((check) => check.shop_id).toSorted()).toEqual([SHOP, OTHER_SHOP].toSorted());
    expect(checks[0]).toMatchObject({ status: 'confirmed', remark: '删除自动盘点: A1' });
    expect(rowsOf(InventoryCheckDetail)).toHaveLength(3);
    const movements = rowsOf(StockMovement).filter((row) => row.reference_type === 'inventory_check');
    expect(movements.map(({ type, quantity, total_cost }) => [type, quantity, total_cost])).toEqual(
      expect.arrayContaining([
        ['check_loss', -3, -15],
        ['check_gain', 2, expect.any(Number)],
        ['check_loss', -1, -5],
      ]),
    );
  });

  it('needs the right to count in each of these shops', async () => {
    const coat = await catalogue.addProduct('A1');
    await move(coat, '均色/均码', OTHER_SHOP, 1);
    const permissionsByShop = { [SHOP]: ['*'] };
    await expect(
      remove([coat], { permissionsByShop, shopNameById: { [OTHER_SHOP]: '二店' } }),
    ).rejects.toMatchObject({
      code: 'MISSING_SHOP_INVENTORY_CHECK_PERMISSION',
      message: '以下门店没有盘点权限，无法清零并删除：二店',
    });
    await expect(remove([coat], { permissionsByShop })).rejects.toThrow('清零并删除：其他门店');
    await expect(remove([coat], { permissionsByShop: {} })).rejects.toThrow('没有商品删除权限');
    expect(catalogue.product(coat).code).toBe('A1');
    expect(rowsOf(InventoryCheck)).toEqual([]);
  });
});

it('deletes a product that nobody has without a check, and never the one of the system', async () => {
  const coat = await catalogue.addProduct('A1');
  const system = await catalogue.addProduct('库存');
  await expect(remove([coat, system])).rejects.toMatchObject({ code: 'SYSTEM_SEED_PROTECTED' });
  await expect(remove([coat])).resolves.toEqual({ deleted: [coat], checkBillNos: [] });
  await expect(remove([coat])).rejects.toThrow(`商品不存在: ${coat}`);
  await expect(remove([''])).resolves.toEqual({ deleted: [], checkBillNos: [] });
});
