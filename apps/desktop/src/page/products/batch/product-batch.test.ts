/*
 * Tests ticking and batch actions on a product archive without drawing anything. Each test opens
 * an archive in batch mode with its own answers laid over the usual ones, acts through the list
 * and the batch, and reads the selected codes or the stores. The cases turn on timing: scans that
 * overlap, products that change between two refreshes, and an action that is still running when
 * the list is switched.
 */
import type { ProductBatchResult } from '@marwinto/shared/bridge';
import { expect, it } from 'vitest';
import type { Answers } from '../../testing/scene.ts';
import { connectScene } from '../../testing/show-scene.tsx';
import { ANSWERS, ARCHIVE, findIn } from '../testing/products.ts';
import { ProductArchive } from '../workspace/product-archive.ts';

async function openBatch(answers: Answers = {}): Promise<ProductArchive> {
  // The scene is connected before the archive exists, because refresh already needs its answers.
  // Answers of the test replace the usual ones of the same name.
  connectScene({ render: () => null, answers: { ...ANSWERS, ...answers } });
  const archive = new ProductArchive();
  await archive.refresh();
  await archive.toggleBatch(null);
  return archive;
}

const ticked = ({ batch }: ProductArchive) => [...batch.store.get().selection.values()];

it('ticks each tag of a row, though the next one is scanned before it is found', async () => {
  const archive = await openBatch();
  const codes = ['M307', 'W66', 'T118'].map((id) => findIn(ARCHIVE, id)?.barcode ?? '');
  await Promise.all(
    codes.map((keyword) => {
      // The map runs through without waiting, so the keyword is overwritten while earlier searches
      // are still open. Three ticks come out only if each search keeps the keyword it began with.
      archive.list.type({ keyword });
      return archive.find({ isScan: true }, null);
    }),
  );
  expect(ticked(archive)).toHaveLength(3);
});

it('leaves nothing ticked that a colleague has taken out of the list, and names the others as they are called now', async () => {
  // The answers read this variable when they are called, so assigning it later changes what the
  // next refresh gets.
  let products = ARCHIVE;
  const archive = await openBatch({
    archiveProductPage: async () => ({ items: products.slice(0, 1) }),
    readProduct: async (id) => findIn(products, id) ?? null,
  });
  // The page has just the first product, so the other three ticked ones must be read singly: one
  // has a new code, one is inactive and one is gone. The first two stay ticked.
  const [listed, renamed, offSale, deleted, ...others] = ARCHIVE;
  for (const product of ARCHIVE.slice(0, 4)) archive.batch.tick(product, true);
  if (listed && renamed && offSale)
    products = [listed, { ...renamed, code: '新款号' }, { ...offSale, status: 'inactive' }, ...others];
  expect(ticked(archive)).toContain(deleted?.code);
  await archive.refresh();
  expect(ticked(archive)).toEqual([listed?.code, '新款号']);
});

it('lets the user look at the other list before it has ended, and says there what it did', async () => {
  // The answer is held back until the list has been switched, so the action is surely still open
  // at that moment.
  const done = Promise.withResolvers<ProductBatchResult>();
  const archive = await openBatch({ batchProducts: () => done.promise });
  const [product] = ARCHIVE;
  if (product) archive.batch.tick(product, true);
  const applied = archive.batch.apply('inactive', null);
  archive.show('inactive');
  done.resolve({ processed: [product?.businessId ?? ''], skipped: [] });
  await applied;
  expect(archive.list.store.get().query.status).toBe('inactive');
  expect(archive.batch.desk.store.get().status).toBe(`已处理：${product?.code}。未处理：无`);
});
