/*
 * Runs the tenant's lists, customer tags, attributes, operation log, stock check and opening
 * balance against the test catalogue's database. The small helpers at the top send most list calls
 * through the admin functions with one scope that holds every right, and a test about missing
 * rights passes a reduced copy of it. Expected lists contain the seeded entries too, such as 均色
 * and 均码, so counts are one higher than what a test adds. Writes are awaited, while reads of lists
 * and logs answer at once.
 */
import type { CatalogScope, DictionaryType, PartnerOpeningBalance } from '@marwinto/shared/bridge';
import { beforeEach, describe, expect, it } from 'vitest';
import { Customer, CustomerTag, StockMovement } from '../database/index.ts';
import { storeRows } from '../database/schema/testing/memory-database.ts';
import { OTHER_SHOP, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { TestCatalogue } from '../products/testing/catalogue.ts';
import { AttributeService } from './attributes.ts';
import { parseCustomerTagNames, resolveMissingCustomerTagDefinitions } from './customer-tags.ts';
import {
  adjustPartnerOpeningBalanceAdmin,
  createMasterDataEntryAdmin,
  deleteMasterDataEntryAdmin,
  listMasterDataEntriesAdmin,
  updateMasterDataEntryAdmin,
} from './dictionaries.ts';
import { OperationLogService } from './operation-log.ts';
import { MasterDataService } from './service.ts';
import { checkInventoryBeforeDeactivate } from './stock-guard.ts';

/**
 * `'*'` passes every permission check made with this scope. Tests of refusals spread the scope and
 * replace only `permissions`, so that nothing else can cause the refusal.
 */
const scope: CatalogScope = {
  online: true,
  tenantId: TENANT,
  userId: SELLER,
  shopId: SHOP,
  permissions: ['*'],
};

let catalogue: TestCatalogue;
let masterData: MasterDataService;

// Tests count rows and use names such as 红 and M again, so they rely on a catalogue opened anew
// for each of them. The service must be built on that same catalogue, or it would write to another
// database than `list` reads.
beforeEach(async () => {
  catalogue = await TestCatalogue.open();
  masterData = new MasterDataService(catalogue.database, catalogue.offlineWrites);
});

const create = (type: DictionaryType, name: string, fields = {}) =>
  createMasterDataEntryAdmin(masterData, scope, { type, name, ...fields });
const update = (type: DictionaryType, id: string, name: string, fields = {}) =>
  updateMasterDataEntryAdmin(masterData, scope, { type, id, name, ...fields });
const remove = (type: DictionaryType, id: string) =>
  deleteMasterDataEntryAdmin(masterData, scope, { type, id });
/**
 * Takes the database rather than the service, because reading needs no offline permit and no
 * transaction.
 */
const list = (type: DictionaryType) => listMasterDataEntriesAdmin(catalogue.database, scope, type);

describe("the tenant's lists", () => {
  it('hold entries with the fields of their type, in order', async () => {
    // The blanks around 红 go before it is stored. A colour has no description, so that field is
    // dropped without an error.
    await create('color', ' 红 ', { sortOrder: 3, hexCode: '#ff0000', description: '不属于颜色' });
    const { id } = await create('color', '蓝__灰', { sortOrder: 3 });
    // No `sortOrder` is given here, so the entry keeps its 3 and still shares that place with 红 in
    // the list below.
    await update('color', id, '藏青', { hexCode: '#000080' });
    expect(list('color')).toEqual([
      {
        id: expect.any(String),
        type: 'color',
        name: '均色',
        sortOrder: 1,
        isSystemSeed: true,
        hexCode: null,
      },
      {
        id: expect.any(String),
        type: 'color',
        name: '红',
        sortOrder: 3,
        isSystemSeed: false,
        hexCode: '#ff0000',
      },
      { id, type: 'color', name: '藏青', sortOrder: 3, isSystemSeed: false, hexCode: '#000080' },
    ]);
    // The second removal finds the row already flagged as deleted and succeeds again, so a
    // repeated request does no harm.
    await remove('color', id);
    await remove('color', id);
    expect(list('color')).toHaveLength(2);
    // Only entries that aren't deleted block a name, so 藏青 is free again.
    await expect(create('color', '藏青')).resolves.toBeDefined();
  });

  it('hold sizes from the smallest on, in whatever order they were added', async () => {
    for (const name of ['XL', '2XL', 'S', '38', 'M']) await create('size', name);
    // Letter sizes come by size and not by alphabet, then the number, and the seeded 均码 last.
    expect(list('size').map(({ name }) => name)).toEqual(['S', 'M', 'XL', '2XL', '38', '均码']);
  });

  it.each<[DictionaryType, string, string]>([
    ['size', '均码', '「均码」是系统保留名称，不可添加'],
    ['category', '未分类 ', '「未分类」是系统保留名称，不可添加'],
    ['size', ' M', '「M」已存在，不可重复添加'],
    ['customer_tag', 'VIP ', '「VIP」已存在，不可重复添加'],
    ['customer_tag', ' ', '请填写标签名称'],
  ])('refuse a %s named "%s"', async (type, name, message) => {
    // Both names exist before each case, so ` M` and `VIP ` become duplicates once their blanks
    // are gone. The reserved names are refused before the stored rows are looked at.
    await create('size', 'M');
    await create('customer_tag', 'VIP');
    await expect(create(type, name)).rejects.toThrow(message);
  });

  it('keep what came with the system and what is in use', async () => {
    // Adding the product with 红/M also puts 红 into the colour list, with one SKU that refers to
    // it. The refusals for 红 below depend on this.
    const product = await catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M'] });
    const sku = catalogue.skus(product)['红/M'];
    const [seed] = list('category');
    await expect(update('category', seed?.id ?? '', '其他')).rejects.toThrow('系统预置数据不可修改');
    await expect(remove('category', seed?.id ?? '')).rejects.toThrow('系统预置数据不可删除');
    await expect(remove('color', sku?.color_id ?? '')).rejects.toThrow('该颜色被 1 个SKU使用中，无法删除');
    const { id } = await create('color', '蓝');
    // An update looks for other active entries of the new name, so 蓝 can't become a second 红.
    await expect(update('color', id, '红')).rejects.toThrow('「红」已存在，不可重复');
    await remove('color', id);
    // Unlike a repeated removal, a change to a deleted entry fails, because the user's input would
    // otherwise be lost without notice.
    await expect(update('color', id, '绿')).rejects.toThrow('刚在别处删除了');
  });

  it('need rights and a connection', async () => {
    // This right covers sizes but neither customer tags nor categories.
    const clerk = { ...scope, permissions: ['goods.spec_master.create'] };
    expect(listMasterDataEntriesAdmin(catalogue.database, clerk, 'size')).toHaveLength(1);
    // The list function throws directly instead of returning a rejected promise, so the call has
    // to be wrapped in a function.
    expect(() => listMasterDataEntriesAdmin(catalogue.database, clerk, 'customer_tag')).toThrow(
      '无权查看客户标签',
    );
    const category = { type: 'category', name: '上衣' } as const;
    await expect(createMasterDataEntryAdmin(masterData, clerk, category)).rejects.toThrow('新建分类「上衣」');
    // The scope still says `online: true`. It is the catalogue's own flag that turns the creation
    // down, although the user holds every right.
    catalogue.isOffline = true;
    await expect(create('size', 'M')).rejects.toThrow('离线');
  });
});

describe('a customer tag', () => {
  // Gives the stored text of the tags, unparsed, so that a test also notices a rewrite that leaves
  // the meaning as it was.
  const tagsOf = () =>
    catalogue.database
      .collection(Customer)
      .query()
      .rows()
      .map((customer) => customer.tags);

  it('is renamed with its customers, and stays while it has any', async () => {
    const { id } = await create('customer_tag', '老客');
    const customer = { tenant_id: TENANT, name: '张三' };
    // The first customer has both the old and the new name, the second a longer name that begins
    // with the old one, and the third a text that is no JSON.
    await storeRows(catalogue.database, Customer, [
      { ...customer, id: crypto.randomUUID(), phone: '13800000001', tags: '["老客","批发"]' },
      { ...customer, id: crypto.randomUUID(), phone: '13800000002', tags: '["老客户"]' },
      { ...customer, id: crypto.randomUUID(), phone: '13800000003', tags: 'oops' },
    ]);
    await update('customer_tag', id, '批发');
    // The first customer's two tags become one instead of 批发 twice. 老客户 stays because whole names
    // are compared, and the unreadable text is left as it is.
    expect(tagsOf()).toEqual(['["批发"]', '["老客户"]', 'oops']);
    // After the renaming one customer carries 批发, which is enough to keep the tag.
    await expect(remove('customer_tag', id)).rejects.toThrow('该标签被 1 个客户使用中，无法删除');
  });

  it('is missing when the tenant never had it', async () => {
    await storeRows(catalogue.database, CustomerTag, [{ tenant_id: TENANT, name: '旧', is_deleted: true }]);
    // Blanks are trimmed, and then the duplicate, the empty name and the number are dropped.
    expect(parseCustomerTagNames('[" A ","A","",3]')).toEqual(['A']);
    // A deleted definition still counts as known, so 旧 isn't reported. 新 with and without a blank
    // is one name.
    expect(resolveMissingCustomerTagDefinitions(catalogue.database, TENANT, ['旧', '新', '新 '])).toEqual([
      '新',
    ]);
  });
});

describe('colours and sizes', () => {
  it('are created once, at the end of their list', async () => {
    const attributes = new AttributeService(catalogue);
    const context = { ...scope, specAxisLabels: { color: '口味', size: '规格' } };
    const first = await attributes.createImmediately('color', '辣 ', context);
    // The seeded colour holds place 1, so the first new one gets 2.
    expect(first).toMatchObject({ name: '辣', sort_order: 2 });
    // Asking for a name that is there returns the existing entry, whereas `createMasterData`
    // refuses a duplicate.
    await expect(attributes.createImmediately('color', '辣', context)).resolves.toEqual(first);
    await expect(attributes.createImmediately('size', '均码', context)).rejects.toThrow(
      '不允许创建系统预留的「均码」',
    );
    await expect(attributes.createImmediately('size', ' ', context)).rejects.toThrow();

    // The SKU takes up the colour 辣 created above. The refusal then calls the colour 口味, as the
    // labels in `context` say.
    await catalogue.addProduct('A1', { specMode: 'multi', skus: ['辣/M'] });
    await expect(attributes.deleteById('color', first.id, context)).rejects.toThrow(
      '该口味被 1 个商品SKU使用中',
    );
    expect(attributes.ensureDefaultAttributes(TENANT)).toMatchObject({ defaultColor: { name: '均色' } });
    // A tenant without the seeded entries gets an error and no substitute.
    expect(() => attributes.ensureDefaultAttributes('other')).toThrow('默认属性尚未同步');
  });
});

describe('the operation log', () => {
  it('lists the newest entries first', async () => {
    const log = new OperationLogService(catalogue.database, catalogue.offlineWrites);
    const entry = { tenantId: TENANT, userId: SELLER, operationType: 'update', module: 'product' } as const;
    const product = { ...entry, action: 'update_product', resourceType: 'product' };
    await log.log({ ...product, resourceId: 'a' }, scope);
    // The log is sorted by time. Two entries of the same millisecond would have no certain order,
    // so the second one waits.
    await new Promise((resolve) => setTimeout(resolve, 2));
    await log.log({ ...product, resourceId: 'b', remark: '改价', changes: { price: 3 } }, scope);
    // An empty module and a limit of 0 mean no filter and no limit.
    const logs = log.getLogs({ tenantId: TENANT, module: '', limit: 0 });
    expect(logs.map(({ resource_id, changes }) => [resource_id, changes])).toEqual([
      ['b', '{"price":3,"_remark":"改价"}'],
      ['a', null],
    ]);
    expect(log.getLogs({ tenantId: TENANT, resourceId: 'a', limit: 1 })).toHaveLength(1);
    await expect(log.log({ ...product, resourceId: 'c' }, { permissions: [] })).rejects.toThrow(
      '记录操作日志',
    );
  });
});

// 布 has a negative stock, which still counts as stock. The 2 and -2 of A1 add up to 0, and the 4
// of B1 lie in another shop, so both are left out.
it('goods that are taken off sale are shown with what the shop has of them', async () => {
  const ids = [
    await catalogue.addProduct('布', { measureUnit: 'm' }),
    await catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M', '红/L'] }),
    await catalogue.addProduct('B1'),
  ];
  const stock = (index: number, spec: string, quantity: number, shop_id = SHOP) => ({
    tenant_id: TENANT,
    shop_id,
    sku_business_id: catalogue.skus(ids[index] ?? '')[spec]?.business_id,
    quantity,
  });
  await storeRows(catalogue.database, StockMovement, [
    stock(0, '均色/均码', -1.5),
    stock(1, '红/M', 2),
    stock(1, '红/L', -2),
    stock(2, '均色/均码', 4, OTHER_SHOP),
  ]);
  expect(checkInventoryBeforeDeactivate(catalogue.database, ids, TENANT, SHOP)).toEqual([
    { businessId: ids[0], inventory: -1.5, measureUnit: 'm', baseUnitName: undefined },
  ]);
});

it('an opening balance is answered as it stands after the adjustment', async () => {
  const partner = { partnerType: 'supplier', partnerId: 'partner' } as const;
  // Stands for the stored balance. `create` changes it and `read` returns it, so a read after the
  // adjustment differs from one before it.
  let openingBalance = 10;
  const balances = {
    read: async (of: Omit<PartnerOpeningBalance['snapshot'], 'openingBalance' | 'flowIds'>) => ({
      snapshot: { ...of, openingBalance, flowIds: [] },
      partnerName: '甲',
      hasUnsyncedSources: false,
    }),
    create: async (baseline: PartnerOpeningBalance, target: number) => {
      // Adding the baseline makes the result 5 + 10 = 15, which equals neither the target nor the
      // old balance. A wrong source for the answer would show.
      openingBalance = target + baseline.snapshot.openingBalance;
      return 'adjustment';
    },
  };
  const adjust = (permissions: readonly string[]) =>
    adjustPartnerOpeningBalanceAdmin(balances, { ...scope, permissions }, { ...partner, targetAmount: 5 });
  // The partner is a supplier, so the right to edit customers doesn't help.
  await expect(adjust(['customer.edit'])).rejects.toThrow('当前账号无权调整供应商期初余额');
  await expect(adjust(['goods.purchase.manage_supplier'])).resolves.toEqual({
    adjustmentId: 'adjustment',
    partnerName: '甲',
    openingBalance: 15,
  });
});
