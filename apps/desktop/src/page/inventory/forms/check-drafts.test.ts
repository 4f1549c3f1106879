import { expect, it } from 'vitest';
import { COUNT } from '../testing/inventory.ts';
import {
  type DraftStorage,
  inventoryCheckDraftKey,
  loadInventoryCheckDraft,
  saveInventoryCheckDraft,
} from './check-drafts.ts';

const KEY = inventoryCheckDraftKey('tenant', 'shop');

function openStorage(texts: Record<string, string> = {}): DraftStorage & { readonly texts: typeof texts } {
  return {
    texts,
    getItem: (key) => texts[key] ?? null,
    setItem: (key, text) => {
      texts[key] = text;
    },
    removeItem: (key) => {
      delete texts[key];
    },
  };
}

it('keeps a count for everybody at this computer, until there is nothing of it', () => {
  const storage = openStorage();
  saveInventoryCheckDraft(KEY, { lines: COUNT, remark: ' 二楼 ' }, storage);
  expect(Object.keys(storage.texts)).toEqual(['marwinto.desktop.inventoryCheckDraft.v1:tenant:shop']);
  expect(loadInventoryCheckDraft(KEY, storage)).toEqual({
    lines: COUNT,
    remark: ' 二楼 ',
    updatedAt: expect.any(Number),
  });
  saveInventoryCheckDraft(KEY, { lines: [], remark: '  ' }, storage);
  expect(storage.texts).toEqual({});
});

it.each(['', '{', 'null', '5', '{"lines":{}}'])('reads nothing from %j', (text) => {
  expect(loadInventoryCheckDraft(KEY, openStorage({ [KEY]: text }))).toBeNull();
});

it('goes on without a storage that is full or broken', () => {
  const broken = () => {
    throw new Error('QuotaExceededError');
  };
  const storage = { getItem: broken, setItem: broken, removeItem: broken };
  saveInventoryCheckDraft(KEY, { lines: COUNT, remark: '' }, storage);
  saveInventoryCheckDraft(KEY, { lines: [], remark: '' }, storage);
  expect(loadInventoryCheckDraft(KEY, storage)).toBeNull();
});
