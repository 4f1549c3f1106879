import type { DocumentPrefill, PrefillLine, PreorderProduct } from '@marwinto/shared/bridge';
import { findProduct } from '../../bills/testing/goods.ts';

/** A product with the quantities of its sizes, such as 藏青M 6. */
type Sold = readonly [productId: string, sizes: string, unitPrice?: number];

const SOLD: readonly Sold[] = [
  ['8826', '深蓝26 20 浅蓝27 15 黑色28 25'],
  ['K2419', '驼色S 6 燕麦M 4 黑色M 8'],
  [
    'M307',
    '藏青M 6 藏青L 12 藏青XL 10 米白M 4 米白L 8 米白XL 6 米白2XL 2 黑色M 6 黑色L 8 黑色XL 6 黑色2XL 4',
  ],
  ['T118', ' 60'],
  ['W66', ' 30'],
  ['D905', '米白M 8 焦糖L 12 墨绿M 8 黑色L 12'],
  ['Q210', '黑色S 14 咖色M 10'],
  ['B08', ' 18.5'],
  ['Y613', '雾蓝M 10 奶白L 12'],
];

function linesOf([productId, sizes, price]: Sold): readonly PrefillLine[] {
  const { skus, ...product } = findProduct(productId);
  const quantities = [...sizes.matchAll(/(\S*) (\d+(?:\.\d+)?)/g)];
  return quantities.flatMap(([, name, quantity]) => {
    const sku = skus.find(({ colorName, sizeName }) => colorName + sizeName === name);
    if (!sku) return [];
    return [
      {
        productBusinessId: productId,
        productCode: product.code,
        skuBusinessId: sku.businessId,
        colorName: sku.colorName,
        sizeName: sku.sizeName,
        quantity: Number(quantity),
        unitPrice: price ?? product.retailPrice ?? 0,
        isPackPrice: product.isPackPrice,
        packRatio: product.packRatio,
        packUnitName: product.packUnitName,
        ...(product.baseUnitName && { baseUnitName: product.baseUnitName }),
      },
    ];
  });
}

export const PREFILL: DocumentPrefill = {
  docKind: 'salesOrder',
  billNo: 'SO-20261222-154026-s9a',
  partnerId: 'chen',
  partnerName: '杭州丽人坊 陈秀兰',
  discountAmount: 200,
  pointsUsed: 0,
  amount: 31_746,
  paidAmount: 10_000,
  paymentMethod: 'wechat',
  paidLater: 0,
  businessDay: '2026-12-22',
  remark: '周五德邦到付',
  lines: SOLD.flatMap(linesOf),
  gone: [],
};

/** A product as the shop sells it today, for preorders and copies. */
export function preorderProductOf(id: string): PreorderProduct {
  const { skus, measureUnit, baseUnitName, ...product } = findProduct(id);
  return {
    ...product,
    ...(measureUnit && { measureUnit }),
    baseUnitName: baseUnitName ?? '',
    costPrice: null,
    skus: skus.map(({ businessId, colorName, sizeName, stock }) => ({
      skuBusinessId: businessId,
      colorName,
      sizeName,
      stock,
      defaultPrice: product.retailPrice,
    })),
  };
}
