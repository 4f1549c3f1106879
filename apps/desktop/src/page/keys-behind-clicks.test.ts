import { describe, expect, it } from 'vitest';
import { findLostKeys } from './testing/keys-behind-clicks.ts';
import { openScenes } from './testing/open-scenes.ts';

const FIGURE = '7';
const LETTER = 'w';
const BOTH = FIGURE + LETTER;

/** The keys that each scene has a field for, whatever was clicked. */
const SCENES = {
  'sales/counter': { 一单商品: BOTH, 退换货: BOTH, 原单售后: BOTH },
  'purchases/purchases': { 一单进货: BOTH, 采购退货: BOTH },
  'inventory/inventory': { 库存: BOTH, 盘点中: BOTH, 调拨中: BOTH, 记录: BOTH },
  'documents/documents': { 一天的单据: BOTH },
  // Nobody searches for an old expense while he is at the next one.
  'finance/finance': { 收款: BOTH, 付款: BOTH, 费用: FIGURE },
  'partners/partners': { 客户: BOTH, 供应商: BOTH },
  'products/products': { 商品管理: BOTH },
};

describe.each(Object.entries(SCENES))('%s', (file, scenes) => {
  const screens = openScenes(import.meta.dirname, `${file}.scenes.tsx`);

  it.each(Object.entries(scenes))('%s takes what is typed behind a click', async (scene, keys) => {
    expect(await findLostKeys(() => screens.show(scene), keys)).toEqual([]);
  });
});
