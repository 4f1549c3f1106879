import type { PurchaseOrderInput } from '@marwinto/shared/bridge';
import { expect, it } from 'vitest';
import { fromAdminProduct, type PartnerEntry, updateCartLineSkuQty } from '../bills/index.ts';
import { openPurchases, settled } from './testing/desk.ts';
import { GOODS } from './testing/purchases.ts';

const record = GOODS.find(({ businessId }) => businessId === 'M307') as (typeof GOODS)[0];
const hoodie = fromAdminProduct(record, 'cost');
const jinxiu: PartnerEntry = { id: 'jinxiu', name: '广州沙河锦绣制衣厂', isDefaultWalkIn: false };

const row = {
  place: 1,
  source: { label: 'M307', code: 'M307', productId: null, candidateIds: [], quantity: 22, price: 46 },
  sku: 'M307-藏青L',
  quantity: 22,
  price: 46,
  acknowledged: false,
  isChecked: true,
};
const review = { lines: [{ address: 'data:,' }, hoodie, row] };

it('the prices on the paper hold for every supplier; sizes that it lacks cost what he asks', async () => {
  const { order, photos, calls } = await openPurchases();
  const { form } = order;
  photos.resume(review);
  form.change({ remark: '第二批', discount: 5 });
  await photos.apply(null);
  form.changeSupplier(jinxiu);
  await settled();
  expect([calls('quote'), calls('quoteBatch'), form.store.get().remark, form.store.get().discount]).toEqual([
    [],
    [],
    '第二批',
    null,
  ]);

  form.bill.edit((lines) => updateCartLineSkuQty(lines, 'M307', 'M307-黑色M', 2));
  await settled();
  expect(calls('quote')).toEqual([['jinxiu', 'M307', 'supplier']]);
  form.changeSupplier({ ...jinxiu, id: 'zheng' });
  await settled();
  expect(calls('quoteBatch')).toEqual([['zheng', ['M307'], 'supplier']]);
  await form.submit();
  const [[input] = []] = calls('createPurchaseOrder') as readonly (readonly [PurchaseOrderInput])[];
  expect(input?.items[0]?.allocations).toMatchObject([
    { skuBusinessId: 'M307-藏青L', quantity: 22, unitPrice: 46 },
    { skuBusinessId: 'M307-黑色M', quantity: 2, unitPrice: 42.5 },
  ]);
});

it('a new product goes to the row that has missed it, unless that has other goods by then', async () => {
  const { photos } = await openPurchases();
  const missing = { ...row, sku: '', quantity: null };
  const hats = { ...missing, place: 2, source: { ...row.source, label: '帽子' } };
  photos.resume({ lines: [{ address: 'data:,' }, missing, hats] });
  photos.choose(2);
  const take = photos.forNewGoods();
  photos.choose(1);
  const readGoods = () => photos.store.get().rows.map(({ productId = '' }) => productId);
  expect(take(record)).toBe(true);
  await expect.poll(readGoods).toEqual(['', 'M307']);
  await photos.chooseSku(2, 'M307-藏青L');
  expect(take(record)).toBe(false);
});

it('goods that another till has changed while the rows waited are taken as they are now', async () => {
  let goods = [{ ...record, code: 'M307 短款卫衣' }];
  const { order, photos } = await openPurchases({ ocrProducts: async () => goods });
  photos.resume(review);
  expect(await photos.apply(null)).toBe(true);
  expect(order.form.bill.lines.map(({ productCode }) => productCode)).toEqual(['M307 短款卫衣']);

  goods = [];
  photos.resume(review);
  expect(await photos.apply(null)).toBe(false);
  expect(photos.store.get()).toMatchObject({ current: 1, error: '商品「M307」的规格已删除，请移除该商品。' });
});
