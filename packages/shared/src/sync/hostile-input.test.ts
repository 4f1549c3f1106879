/*
 * Feeds odd and generated values to the sync schemas and to the functions that read rows,
 * notifications and cursors. One part breaks single fields of good sample records and expects the
 * refusal to name just those places; the rest expects no exception besides the validation error,
 * no changed prototype on a converted row and no slow reading of huge texts. The samples in
 * records are the base for most of it, and BREAKERS says which values spoil which field.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import type { z } from 'zod';
import { buildFinancialReverseSideEffectReplayKey } from '../documents/reverse-keys.ts';
import { isSettlementAllocationReplayEquivalent } from '../finance/allocation-keys.ts';
import {
  anythingNamed,
  expectHarmlessParsing,
  expectRefusal,
  PROTOTYPE_NAMES,
  prototypeMember,
  wrongValue,
} from '../server-api/testing/hostile-input.ts';
import { getOrderedSyncManifestTables } from '../tables/manifest.ts';
import { syncConflictArchiveRequestSchema } from './conflict-archive.ts';
import { conflictSchema, detectUniqueConstraintConflict } from './conflicts.ts';
import { parseJpushSyncHintPayload, syncHintWsServerMessageSchema } from './hints.ts';
import {
  detectProductSkuIdentityPullConflict,
  ensureIncomingProductAggregateIndexes,
} from './identity-conflicts.ts';
import { syncPullResponseSchema, syncPushRequestSchema, syncPushResponseSchema } from './messages.ts';
import { convertPayloadToSyncChanges, keysToCamelPlain } from './payload.ts';
import { decodeSyncPullCursor } from './pull-cursor.ts';
import { getSyncRecordSchema } from './record-schemas.ts';
import { documentServerHeadSchema, documentSnapshotSchema } from './snapshots.ts';
import { records, type SampleTable } from './testing/records.ts';

/**
 * Starts at 501, one above the widest text limit of 500; the character counts as one UTF-16 unit.
 */
const hugeText = fc.integer({ min: 501, max: 200_000 }).map((length) => '张'.repeat(length));
const notUuid = fc.oneof(
  wrongValue,
  hugeText,
  fc.constantFrom('', ' ', "' OR 1=1 --", '5f0c1f6e8f5d4a869f0a000000000001', '__proto__'),
);
/**
 * Number turns '1e999' into Infinity and '-∞' into NaN, so neither is finite.
 */
const notNumber = fc.oneof(prototypeMember, fc.constantFrom('abc', '1e999', Number.NaN, '-∞'));

const BASE = { id: notUuid, tenantId: notUuid, isDeleted: wrongValue, lastModified: wrongValue };
/**
 * The text '1' has to fail as a sequence and the number 1 as isLatest: neither field may convert
 * what it gets.
 */
const VERSION = {
  ...BASE,
  billNo: fc.oneof(wrongValue, hugeText, fc.constantFrom('', ' \t')),
  sequence: fc.oneof(wrongValue, fc.constantFrom(0, -1, 1.5, '1', null)),
  eventType: fc.oneof(wrongValue, hugeText, fc.constant('')),
  isLatest: fc.oneof(wrongValue, fc.constantFrom(1, 'true', null)),
  eventId: notUuid,
  prevEventId: notUuid,
};

/** For each field, values that make only this field of a good record invalid. */
const BREAKERS: Readonly<Partial<Record<SampleTable, Readonly<Record<string, fc.Arbitrary<unknown>>>>>> = {
  customers: { ...BASE, name: hugeText, creditLimit: notNumber },
  products: {
    ...BASE,
    businessId: notUuid,
    specMode: fc.oneof(
      wrongValue,
      hugeText.map(() => 'Multi'),
    ),
    images: fc.oneof(prototypeMember, fc.constantFrom('[', '{}', '[{"assetId":1}]', 7)),
    costPrice: notNumber,
  },
  sales_orders: { ...VERSION, customerName: hugeText, finalAmount: notNumber },
  sales_order_details: { ...VERSION, lineBusinessId: notUuid, skuBusinessId: notUuid, unitPrice: notNumber },
  receipts: { ...BASE, referenceNo: hugeText, amount: notNumber },
  customer_asset_flows: { ...BASE, shopId: notUuid, customerId: notUuid },
  settlement_allocations: {
    ...BASE,
    shopId: notUuid,
    orderTable: fc.constantFrom(...PROTOTYPE_NAMES, null, 1),
  },
};

/**
 * Picks the table first and the field second, so a table with few breakers comes up as often as
 * one with many.
 */
const brokenRecord = fc
  .constantFrom(...Object.entries(BREAKERS))
  .chain(([table, breakers]) =>
    fc
      .constantFrom(...Object.entries(breakers))
      .chain(([field, wrong]) => wrong.map((value) => ({ table: table as SampleTable, field, value }))),
  );
/**
 * An undefined field marks a record that is pushed unchanged.
 */
const goodRecord = fc
  .constantFrom(...Object.keys(records))
  .map((table) => ({ table: table as SampleTable, field: undefined, value: undefined }));

it('names each broken record of a push by its table, its place and its field, and no other', async () => {
  await fc.assert(
    fc.property(fc.array(fc.oneof(brokenRecord, goodRecord), { minLength: 1, maxLength: 20 }), (pushed) => {
      const changes: Record<string, { created: object[]; updated: object[]; deleted: string[] }> = {};
      const broken = new Set<string>();
      pushed.forEach(({ table, field, value }, index) => {
        // The deleted id 'x' is no uuid, yet it must raise no issue, as broken never lists it.
        changes[table] ??= { created: [], updated: [], deleted: ['x'] };
        // Alternates by the position in the whole push, so the records of one table may land in
        // both lists.
        const bucket = index % 2 === 0 ? 'created' : 'updated';
        const list = changes[table][bucket];
        // Has to be read before the record is added, while the length is still the index it will
        // get: a customer with a bad name at the head of the push gives
        // 'changes.customers.created.0.name'.
        if (field) broken.add(`changes.${table}.${bucket}.${list.length}.${field}`);
        list.push(field ? { ...records[table], [field]: value } : records[table]);
      });
      const push = { changes, schemaVersion: 27 };
      if (broken.size === 0) {
        expect(syncPushRequestSchema.parse(push)).toEqual(push);
        return;
      }

      const issues = expectRefusal(syncPushRequestSchema, push);
      // An issue inside a field, such as in an entry of images, has a longer path; five parts cut
      // it back to the field. The Set then merges several issues of one field.
      const places = issues.map(({ path }) => path.slice(0, 5).join('.'));
      expect(new Set(places)).toEqual(broken);
    }),
    { numRuns: 500 },
  );
});

describe('a push', () => {
  const push = { changes: { customers: { created: [records.customers], updated: [] } }, schemaVersion: 27 };
  const text = JSON.stringify(push);

  it('is refused while it is still text', () => {
    expectRefusal(syncPushRequestSchema, text);
  });

  it('is what the last of two equal keys says', () => {
    // JSON.parse keeps the last of two equal keys, so the customer ends up with the id 'x'.
    const twice = text.replace('"name":', '"id":"x","name":');
    expect(expectRefusal(syncPushRequestSchema, JSON.parse(twice))[0]?.path.at(-1)).toBe('id');
  });

  it('is refused for each table that nobody synchronises, without a look at its records', () => {
    const unknown = ['drafts', 'constructor', 'toString', 'sales_orders; DROP TABLE shops'];
    const changes = {
      ...push.changes,
      ...Object.fromEntries(unknown.map((table) => [table, { created: [{}] }])),
    };
    // Exactly one message is expected for each name, in the order of the tables, so the empty
    // record in each must add no issue of its own.
    expect(expectRefusal(syncPushRequestSchema, { ...push, changes }).map(({ message }) => message)).toEqual(
      unknown.map((table) => `Unknown sync table: ${table}`),
    );
  });
});

const KEYS = ['id', 'type', 'changes', 'created', 'table', 'operation', 'entityKey', 'images', 'business_id'];
const anything = anythingNamed([...KEYS, ...Object.keys(records)]);

it('lets nothing but the validation error out, and changes nothing', async () => {
  const schemas: z.ZodType[] = [
    ...getOrderedSyncManifestTables().map(getSyncRecordSchema),
    syncPullResponseSchema,
    syncPushResponseSchema,
    conflictSchema,
    documentSnapshotSchema,
    documentServerHeadSchema,
    syncConflictArchiveRequestSchema,
    syncHintWsServerMessageSchema,
  ];
  // null passes the typeof test too and spreads to nothing, which leaves the good record as it is;
  // arrays and plain values replace the whole record.
  const changedRecord = fc
    .tuple(fc.constantFrom(...Object.values(records), {}), anything)
    .map(([good, any]) => (typeof any === 'object' && !Array.isArray(any) ? { ...good, ...any } : any));
  await expectHarmlessParsing(schemas, changedRecord);
});

it('reads rows and texts of any kind', async () => {
  const anyRow = fc.dictionary(
    fc.constantFrom(...KEYS, ...PROTOTYPE_NAMES, 'direction', 'amount', '_status'),
    anything,
  );
  await fc.assert(
    fc.property(anyRow, anyRow, fc.string(), (row, other, text) => {
      // The calls without an expectation count as well: the property fails as soon as one of them
      // throws.
      isSettlementAllocationReplayEquivalent(row, other);
      buildFinancialReverseSideEffectReplayKey(row);
      detectProductSkuIdentityPullConflict({ incomingRecord: row, localSkus: [other] });
      detectUniqueConstraintConflict({
        table: 'suppliers',
        localRecords: [row],
        incomingRecord: other,
        uniqueFields: KEYS,
      });
      ensureIncomingProductAggregateIndexes({ product_skus: { created: [row, other] } });
      const { products } = convertPayloadToSyncChanges({ products: { created: [row] } });
      // Assigning a key '__proto__' on a plain object can swap its prototype instead of adding a
      // field, which this check and the next would show.
      expect(Object.getPrototypeOf(products?.created[0])).toBe(Object.prototype);
      expect(Object.getPrototypeOf(keysToCamelPlain(row))).toBe(Object.prototype);
      expect(decodeSyncPullCursor(text)).toBeNull();
      expect(parseJpushSyncHintPayload(text)).toBeNull();
    }),
  );
});

/** At this length one pass takes milliseconds, but a new pass from each character takes most of a minute. */
const HUGE = 300_000;

// The limit of 10 seconds at the end is what catches slow reading: a reader that starts afresh at
// each character would exceed it.
it('refuses huge texts without a second look', () => {
  for (const unit of ['5f0c1f6e-', ' ', '[', '{"a":']) {
    // repeat cuts the count to a whole number: the 9 characters of '5f0c1f6e-' come 33,333 times,
    // while '{"a":' opens 60,000 nested objects.
    const text = unit.repeat(HUGE / unit.length);
    const record = {
      ...records.products,
      id: text,
      businessId: text,
      specMode: text,
      images: text,
      billNo: text,
    };
    expect(getSyncRecordSchema('products').safeParse(record).success).toBe(false);
    expect(decodeSyncPullCursor(text)).toBeNull();
  }
}, 10_000);
