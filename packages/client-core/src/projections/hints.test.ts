/*
 * Checks how the receipts of successive writes become the hints of a tenant, and what is left of
 * these after a restart. Each receipt names the generation before it and the one it leads to, so a
 * list of them forms a chain, which may have gaps. The tests record such chains, ask for the hints
 * of one generation and compare the scopes. The storage is a map in memory, and it alone links one
 * simulated run to the next.
 */
import { generateId } from '@marwinto/object-store';
import { describe, expect, it, vi } from 'vitest';
import type { KeyValueStorage } from '../database/local-storage.ts';
import { PROJECTION_HINT_MAX_BYTES } from '../database/projection-protocol/changed-scopes.ts';
import {
  type ProjectionReceipt,
  type ProjectionScope,
  projectionScopeKey,
} from '../database/projection-protocol/index.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import {
  acknowledgeProjectionHints,
  bindProjectionHintStorage,
  PROJECTION_HINT_KEYS,
  readProjectionHints,
  recordProjectionHints,
} from './hints.ts';

const stockOf = (id: string): ProjectionScope => ({ type: 'movement', shopId: 's', id });

/** The step of a tenant's projection from one generation to the next. */
function step(from: string, to: string, change: Partial<ProjectionReceipt> = {}): ProjectionReceipt {
  // The scope is named after the generation that the step leads to, so an expected list shows
  // which steps went into it. As previousReady is false here, a step only extends hints that are
  // already there.
  return {
    kind: 'inventory',
    tenantId: 't',
    scopes: [stockOf(to)],
    previousMetaId: from,
    previousReady: false,
    projectionVersion: 5,
    metaId: to,
    fullRebuild: false,
    ...change,
  };
}

function memoryStorage(): KeyValueStorage {
  const texts = new Map<string, string>();
  return {
    // A missing key has to read as null, because the loader takes only that for an empty store and
    // would try to parse anything else.
    getItem: async (key) => texts.get(key) ?? null,
    setItem: async (key, value) => {
      texts.set(key, value);
    },
    removeItem: async (key) => {
      texts.delete(key);
    },
  };
}

const generation = (metaId: string, projectionVersion = 5) => ({
  kind: 'inventory' as const,
  tenantId: 't',
  metaId,
  projectionVersion,
});
/**
 * With previousReady set, the hints start here, from g0 to g1, whatever was known before.
 */
const begin = step('g0', 'g1', { previousReady: true });
/**
 * These are 2000 distinct ids of 100 characters, so the ids alone take 200,000 characters.
 */
const manyScopes = Array.from({ length: 2000 }, (_, index) => stockOf(`${index}`.padStart(100, '0')));

describe('hints', () => {
  // The last entry of a case is what a reader finds, and undefined means that the changes are not
  // known. When one was missed, the hints end at g1 but the next receipt starts at g2, so they are
  // dropped. The receipt of the other tenant leaves those of t at g1, and asking for g2 finds
  // nothing.
  it.each<[string, readonly ProjectionReceipt[], readonly ProjectionScope[] | undefined]>([
    ['the first change of complete sums', [begin], [stockOf('g1')]],
    [
      'changes pile up, each once',
      [begin, step('g1', 'g2'), step('g2', 'g3', { scopes: [stockOf('g1')] })],
      [stockOf('g1'), stockOf('g2')],
    ],
    ['complete sums begin anew', [begin, step('g1', 'g2', { previousReady: true })], [stockOf('g2')]],
    ['one change was missed', [begin, step('g2', 'g3')], undefined],
    ['it began before anything was known', [step('g0', 'g1'), step('g1', 'g2')], undefined],
    ['everything has to be rebuilt', [begin, step('g1', 'g2', { fullRebuild: true, scopes: [] })], undefined],
    ['the list has grown too long', [begin, step('g1', 'g2', { scopes: manyScopes })], undefined],
    ['another tenant', [begin, step('g1', 'g2', { tenantId: 'other' })], undefined],
  ])('%s', async (_, receipts, expected) => {
    const database = openTestDatabase();
    bindProjectionHintStorage(database, memoryStorage());
    // Nothing waits for these calls. They all wait for the same load of the document and go on in
    // the order in which they were made, so the read below comes after every receipt.
    for (const receipt of receipts) void recordProjectionHints([receipt], database);
    const last = generation(receipts.at(-1)?.metaId ?? '');
    expect(await readProjectionHints(last, database)).toEqual(expected);
  });

  /** The program as it starts with what an earlier run has stored. */
  const start = (storage: KeyValueStorage) => {
    // Hints in memory belong to one database object, so with a new one only the storage can supply
    // them.
    const database = openTestDatabase();
    return { database, stop: bindProjectionHintStorage(database, storage) };
  };

  it('hints outlive the program until their generation is complete', async () => {
    const storage = memoryStorage();
    const first = start(storage);
    await recordProjectionHints([begin], first.database);
    first.stop();
    // Stopping saves without the usual delay but returns no promise, so the storage is polled
    // until the text is there.
    await vi.waitFor(async () =>
      expect(await storage.getItem(PROJECTION_HINT_KEYS.inventory)).toContain('g1'),
    );

    const second = start(storage);
    // Another projection version finds nothing, yet the hints stay for the version they were
    // recorded with.
    expect(await readProjectionHints(generation('g1', 6), second.database)).toBeUndefined();
    expect(await readProjectionHints(generation('g1'), second.database)).toEqual(begin.scopes);
    // Completing g0 says nothing about the changes that lead on to g1, so this must not remove
    // them.
    await acknowledgeProjectionHints(generation('g0'), second.database);
    expect(await readProjectionHints(generation('g1'), second.database)).toEqual(begin.scopes);
    await acknowledgeProjectionHints(generation('g1'), second.database);
    expect(await readProjectionHints(generation('g1'), second.database)).toBeUndefined();
  });

  it('all goods of a large document fit, in whatever form they were stored', async () => {
    const storage = memoryStorage();
    const ids = Array.from({ length: 5000 }, () => generateId());
    // Every id occurs as a movement and as a SKU, which makes 10,000 scopes, and the product adds
    // an id of another form.
    const scopes: ProjectionScope[] = [
      ...ids.map(stockOf),
      ...ids.map((id): ProjectionScope => ({ type: 'sku', id })),
      { type: 'product', id: 'no UUID' },
    ];
    const first = start(storage);
    await recordProjectionHints([begin, step('g1', 'g2', { scopes })], first.database);
    first.stop();
    await vi.waitFor(async () =>
      expect(await storage.getItem(PROJECTION_HINT_KEYS.inventory)).toContain('g2'),
    );
    const written = (await storage.getItem(PROJECTION_HINT_KEYS.inventory)) ?? '';
    expect(written.length).toBeLessThan(PROJECTION_HINT_MAX_BYTES);

    const hints = { from: 'g0', to: 'g2', projectionVersion: 5, scopes: [stockOf('g1'), ...scopes] };
    // Here each scope is stored singly with its own id, a form that the loader has to accept
    // beside the bundled one.
    const oneByOne = JSON.stringify({ version: 2, tenants: { t: hints } });
    // Sorted keys are compared, so the order in which the scopes come back doesn't matter.
    const keysOf = (list: readonly ProjectionScope[] = []) => list.map(projectionScopeKey).sort();
    for (const text of [written, oneByOne]) {
      await storage.setItem(PROJECTION_HINT_KEYS.inventory, text);
      // A document is loaded once, when the storage is bound, so each text needs a new start.
      const found = await readProjectionHints(generation('g2'), start(storage).database);
      expect(keysOf(found)).toEqual(keysOf(hints.scopes));
    }
  });

  it('an unreadable document is as good as none', async () => {
    const storage = memoryStorage();
    // Inventory hints have no scope of type shop, and this one entry makes the whole document
    // invalid.
    const hints = { from: 'g0', to: 'g1', projectionVersion: 5, scopes: [{ type: 'shop', id: 's' }] };
    await storage.setItem(
      PROJECTION_HINT_KEYS.inventory,
      JSON.stringify({ version: 2, tenants: { t: hints } }),
    );
    const database = openTestDatabase();
    bindProjectionHintStorage(database, storage);
    expect(await readProjectionHints(generation('g1'), database)).toBeUndefined();
    // The receipt starts from complete sums, so it needs nothing from the discarded document.
    await recordProjectionHints([begin], database);
    expect(await readProjectionHints(generation('g1'), database)).toEqual(begin.scopes);
  });
});
