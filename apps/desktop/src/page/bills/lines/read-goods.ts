import type { AdminProductRecord, PackFields } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';

/** What may have changed of goods since they were put on a bill. */
export interface GoodsNow extends Omit<PackFields, 'isPackPrice'> {
  readonly businessId: string;
  readonly status: string;
  readonly skus: readonly Pick<AdminProductRecord['skus'][number], 'businessId' | 'stock'>[];
}

/** A sale waits for no more than one answer. */
const BATCH = 100;

/** The goods as they are now. Those that nobody answers for are left out. */
export function readGoods(productIds: readonly string[]): Promise<readonly AdminProductRecord[]> {
  return readBatches(productIds, (ids) => account.ocrProducts(ids, true));
}

/** The same for goods on a bill: whoever may not see the archive may still sell them. */
export async function readGoodsNow(productIds: readonly string[]): Promise<readonly GoodsNow[]> {
  const products = await readGoods(productIds);
  return products.length > 0 ? products : await readBatches(productIds, readGoodsOfSeller);
}

async function readGoodsOfSeller(productIds: readonly string[]): Promise<readonly GoodsNow[]> {
  const products = await account.preorderCatalog(productIds);
  return products.map((product) => ({
    ...product,
    skus: product.skus.map(({ skuBusinessId, stock }) => ({ businessId: skuBusinessId, stock })),
  }));
}

async function readBatches<Goods>(
  productIds: readonly string[],
  read: (ids: readonly string[]) => Promise<readonly Goods[]>,
): Promise<readonly Goods[]> {
  const goods: Goods[] = [];
  try {
    for (let from = 0; from < productIds.length; from += BATCH) {
      goods.push(...(await read(productIds.slice(from, from + BATCH))));
    }
  } catch {
    // The bill goes on with what it knows.
  }
  return goods;
}
