import type { AdminProductRecord, ProductArchiveFilter } from '@marwinto/shared/bridge';
import { lookUpTag, PICTURES, PRODUCTS } from '../../bills/testing/goods.ts';
import type { Answers } from '../../testing/scene.ts';

const SUPPLIERS = ['石狮恒泰制衣', '常熟金百合服饰'].map((name) => ({
  ...({ id: name, partnerType: 'supplier', name, phone: null, address: null, remark: null } as const),
  balance: 0,
  isDefaultWalkIn: false,
}));
const CATEGORIES = ['未分类', '卫衣', '裤装', '大衣'].map((name, sortOrder) => ({
  ...({ id: name, type: 'category', name, sortOrder, isSystemSeed: sortOrder === 0 } as const),
}));
const COST_FACTOR = 0.6;

/** The goods of the counter as the archive knows them. */
export const ARCHIVE: readonly AdminProductRecord[] = PRODUCTS.map((product) => {
  const costPrice = Math.round((product.retailPrice ?? 0) * COST_FACTOR);
  return {
    ...product,
    costPrice,
    categoryId: '卫衣',
    skus: product.skus.map((sku) => ({ ...sku, retailPrice: product.retailPrice, costPrice })),
    suppliers: [
      { supplierId: '恒泰', supplierName: '石狮恒泰制衣', supplierPrice: costPrice, isDefault: true },
    ],
  };
});

export const findIn = (products: readonly AdminProductRecord[], id: string): AdminProductRecord | undefined =>
  products.find(({ businessId }) => businessId === id);

const archivePage = async ({ keyword, status }: ProductArchiveFilter) => ({
  items: ARCHIVE.filter((product) => product.status === status && product.code.includes(keyword)),
});

export const ANSWERS: Answers = {
  archiveProductPage: archivePage,
  batchProducts: async ({ ids: [first = '', ...others] }) => ({ processed: others, skipped: [first] }),
  readProduct: async (id) => findIn(ARCHIVE, id) ?? null,
  lookupBarcode: async (code) => lookUpTag(code),
  listMasterData: async () => ({ items: CATEGORIES }),
  searchPartners: async () => ({ partners: SUPPLIERS }),
  attributeSuggestions: async () => ({
    colors: ['黑色', '米白', '卡其', '藏青', '焦糖', '雾霾蓝'],
    sizes: ['S', 'M', 'L', 'XL', '2XL'],
  }),
  signImages: async (ids) => PICTURES.filter(({ id }) => ids.includes(id)),
  checkProductCodeConflict: async ({ code }) =>
    code === 'A1' ? { code, source: 'archive', suggestedCode: 'A1~A' } : null,
  checkProductBarcodeConflict: async () => [],
  suggestProductNames: async () => [],
  saveProduct: async ({ businessId = '新', code = '' }) => {
    const [first] = ARCHIVE;
    const product = findIn(ARCHIVE, businessId) ?? (first && { ...first, businessId, code });
    return { businessId, ...(product && { product }) };
  },
  deleteProduct: async () => undefined,
  deleteProductWithZeroing: async () => undefined,
};
