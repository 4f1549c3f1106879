import { setImmediate } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, it } from 'vitest';
import { HeldModels } from './held-models.ts';
import type { Model } from './index.ts';
import { openLibrary } from './testing/library.ts';

setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

it('forgets models that nobody holds, and only those', async () => {
  const { database, storage } = openLibrary();
  const books = database.collections.get('books');
  const models = new HeldModels<Model>();
  const addSome = (round: number) => {
    for (let index = 0; index < 1000; index++) {
      const book = books?.modelOf(books.rowFrom({ id: `${round}/${index}` }));
      if (book) models.add(book);
    }
  };
  addSome(0);
  const held = models.get('0/7');
  for (let round = 1; round < 10; round++) {
    addSome(round);
    await setImmediate();
    collectGarbage();
  }
  expect(models.size).toBeLessThan(5000);
  expect(models.get('0/500')).toBeUndefined();
  expect(models.get('0/7')).toBe(held);
  expect(held?.id).toBe('0/7');
  storage.close();
});
