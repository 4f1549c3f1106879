import { MANAGER, StockRoom } from '@marwinto/client-core/inventory/testing';
import { ProductSearchService } from '@marwinto/client-core/search';
import type { CounterNews } from '@marwinto/shared/bridge';
import { expect, it, onTestFinished } from 'vitest';
import { createHandlers } from '../../../worker/handlers/index.ts';
import { connectPage } from '../../desktop.ts';
import { Store, setDefaultUnit } from '../../state/index.ts';
import { createFakeDesktop } from '../../testing/fake-desktop.ts';
import { TILL_STATE } from '../../testing/till.ts';
import { SalesDesk } from './desk.ts';
import { ownProductsOf } from './own-products.ts';

it('takes in the products that a sale has changed, and leaves all others as they are', async () => {
  const room = await StockRoom.open();
  const { database, runtime } = room;
  const sold = await room.catalogue.addProduct('B1');
  const other = await room.catalogue.addProduct('B2');
  await room.buy([{ productBusinessId: sold, quantity: 3, unitPrice: 10 }]);
  const archiveSearch = new ProductSearchService(database, MANAGER.tenantId);
  const { readCounter } = createHandlers({ database, runtime, archiveSearch } as never);
  let news: CounterNews | undefined;
  connectPage(
    createFakeDesktop(async (_, [knownMarks]) => {
      news = await readCounter(MANAGER, knownMarks as readonly string[]);
      return news;
    }),
  );
  const desk = new SalesDesk(new Store(TILL_STATE));
  const read = async () => {
    await desk.readCounter();
    return new Map(ownProductsOf(desk.counter.get()).map((product) => [product.businessId, product]));
  };

  const before = await read();
  await room.sell([{ productBusinessId: sold, quantity: 2, unitPrice: 20 }]);
  const after = await read();
  expect([before, after].map((products) => products.get(sold)?.totalStock)).toEqual([3, 1]);
  expect(after.get(other)).toBe(before.get(other));
  expect(news?.adminProducts?.flatMap(({ product }) => product?.businessId ?? [])).toEqual([sold]);

  onTestFinished(() => setDefaultUnit(undefined));
  setDefaultUnit('条');
  expect((await read()).get(other)).toMatchObject({ baseUnitName: '条' });
});
