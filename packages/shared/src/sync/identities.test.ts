/*
 * Pins the exact texts that the digest, id, key, cursor and alias builders give for literal
 * inputs. The builders are called directly and the tests change no shared state, so their order
 * doesn't matter. The inputs cover blanks, letter case, Chinese and emoji, missing fields and a
 * separator inside a value. A builder that trims, orders or joins differently fails here even if
 * its results are still unique.
 */
import { describe, expect, it } from 'vitest';
import { buildFinancialReverseSideEffectReplayKey } from '../documents/reverse-keys.ts';
import { buildSettlementAllocationKey } from '../finance/allocation-keys.ts';
import { sha256Hex } from '../text/digest.ts';
import { encodeJpushUserAlias } from './hints.ts';
import { buildSyncPullPlanKey, decodeSyncPullCursor, encodeSyncPullCursor } from './pull-cursor.ts';
import { deriveRetailOperationId } from './retail-operations.ts';

/**
 * Other devices and the server compute these texts too, so they can never change. The values were worked out apart from
 * this code.
 */

it.each([
  ['', 'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855'],
  ['中文😀', 'e973a1c1b41c5c9f4fbac31fcc311536dfffd003bfb914580455170a599953fa'],
])('the digest of "%s"', (text, digest) => {
  expect(sha256Hex(text)).toBe(digest);
});

// Blanks around an identity are dropped first, so 'abc' and ' abc\n' share one id. Text that is
// then a plain UUID is kept in lower case; one in braces gets a derived id, with 5 as its version
// digit.
it.each([
  ['abc', 'cb26766d-a2d4-59ee-b2e0-2405a0de73c4'],
  [' abc\n', 'cb26766d-a2d4-59ee-b2e0-2405a0de73c4'],
  ['req-1735660800000-k3j9x0qa', 'a731d602-30e0-5fff-834b-a03a7ea5d1c9'],
  ['销售单-王五-😀', '97123b4a-308b-5989-b474-0632a4968737'],
  ['{5F0C1F6E-8F5D-4A86-9F0A-000000000001}', '020e1cd6-dac9-57f3-8daf-ae6ec16bd025'],
  [' 5F0C1F6E-8F5D-4A86-9F0A-000000000001 ', '5f0c1f6e-8f5d-4a86-9f0a-000000000001'],
])('the operation id of "%s"', (identity, id) => {
  expect(deriveRetailOperationId(identity)).toBe(id);
});

it('no operation id without an identity', () => {
  // A lone blank counts as missing: an id derived from it would be shared by unrelated operations.
  for (const identity of [undefined, '', ' ']) {
    expect(() => deriveRetailOperationId(identity)).toThrow(
      'deriveRetailOperationId requires a non-empty identity',
    );
  }
});

// An operationId leads to the 'v3h:' form. Without one, the receipt's key stays readable and loses
// 'RCT-CAN-', which leaves RC-20250102-100000-abc. The payment's number contains a colon, the
// separator of the readable form, and its key is a digest.
it.each([
  [
    {
      sourceType: 'sales_exchange_return',
      sourceBillNo: 'EX-20250102-100000-abc',
      orderTable: 'sales_orders',
      orderBillNo: 'SO-20250101-093000-7kq',
      action: 'allocate',
      operationId: '0b8f5f0e-6c1d-4d0a-9a53-3f1f6f2f7a10',
    },
    'v3h:9fa5e05abb4c3cbabf28f775a33918a6b9852002c630b3e4bb1c794fc0acdf0d',
  ],
  [
    {
      sourceType: 'payment',
      sourceBillNo: 'PMT-供应商:1',
      orderTable: 'purchase_orders',
      orderBillNo: 'PO-20250101-093000-7kq',
      action: 'cancel',
    },
    'v2h:d74ac298771bc6a26d93188526c7f6d84474ce54d4d124b1ac3c48482ea2b21d',
  ],
  [
    {
      sourceType: 'receipt',
      sourceBillNo: 'RCT-CAN-RC-20250102-100000-abc',
      orderTable: 'sales_orders',
      orderBillNo: 'SO-20250101-093000-7kq',
      action: 'cancel',
    },
    'v2:receipt:RC-20250102-100000-abc:sales_orders:SO-20250101-093000-7kq:cancel',
  ],
])('the key of the allocation %j', (allocation, key) => {
  expect(buildSettlementAllocationKey(allocation)).toBe(key);
});

describe('the key of a reversal', () => {
  const flow = {
    tenant_id: 't1',
    partner_id: 'p1',
    partner_type: 'customer',
    flow_type: 'receipt',
    reference_no: 'RC-1',
    reference_type: 'auto_receipt_cancellation',
  };

  // Automatic and manual receipt cancellations share one key. A blank reference_no is kept and an
  // empty one gives no key, even with referenceNo at hand, whereas an empty partner_id gives way
  // to customerId, which also turns the type from supplier to customer.
  it.each([
    [{}, 't1|p1|customer|receipt|RC-1|manual_receipt_cancellation'],
    [
      { reference_type: 'manual_receipt_cancellation' },
      't1|p1|customer|receipt|RC-1|manual_receipt_cancellation',
    ],
    [{ reference_no: ' ', referenceNo: 'RC-2' }, 't1|p1|customer|receipt| |manual_receipt_cancellation'],
    [
      { partner_id: '', partner_type: 'supplier', customerId: 'c1' },
      't1|c1|customer|receipt|RC-1|manual_receipt_cancellation',
    ],
    [
      { reference_type: undefined, referenceType: 'deposit_cancellation' },
      't1|p1|customer|receipt|RC-1|deposit_cancellation',
    ],
    [{ partner_type: undefined }, undefined],
    [{ reference_no: '', referenceNo: 'RC-2' }, undefined],
    [{ tenant_id: 5 }, undefined],
  ])('with %j', (change, value) => {
    // The change is spread last, so an explicit undefined in it erases the flow's own value.
    const key = buildFinancialReverseSideEffectReplayKey({ ...flow, ...change });
    expect(key).toEqual(value === undefined ? null : { field: 'financial_reverse_key', value });
  });
});

// Order counts, and so do the borders between names: ['a', 'b'] and ['ab'] have different keys.
it.each([
  [[], '811c9dc5'],
  [['a'], 'e40c292c'],
  [['a', 'b'], '10f3abd2'],
  [['b', 'a'], '8aa75c3a'],
  [['ab'], '4d2505ca'],
])('the key of the pull plan %j', (tables, key) => {
  expect(buildSyncPullPlanKey(tables)).toBe(key);
});

it('the text of a cursor', () => {
  const cursor = {
    v: 3,
    tenantId: '店?>~ÿ😀',
    until: 1_735_660_800_000,
    schemaVersion: 27,
    planKey: '811c9dc5',
    table: 'sales_orders',
    afterLastModifiedMs: 1_735_660_799_999,
  } as const;
  // The tenant's unusual characters bring '-' and '_' into the text, where standard base64 has '+'
  // and '/'. There is no '=' padding at the end.
  const text =
    'eyJ2IjozLCJ0ZW5hbnRJZCI6IuW6lz8-fsO_8J-YgCIsInVudGlsIjoxNzM1NjYwODAwMDAwLCJzY2hlbWFWZXJzaW9uIjoyNywicGxhbktleSI6IjgxMWM5ZGM1IiwidGFibGUiOiJzYWxlc19vcmRlcnMiLCJhZnRlckxhc3RNb2RpZmllZE1zIjoxNzM1NjYwNzk5OTk5fQ';
  expect(encodeSyncPullCursor(cursor)).toBe(text);
  expect(decodeSyncPullCursor(text)).toEqual(cursor);
});

it('the alias of a user', () => {
  // Trimmed, lower-cased and stripped of its dashes, the UUID follows a 'u'. A name such as
  // 'admin' has no alias.
  expect(encodeJpushUserAlias(' 5F0C1F6E-8F5D-4A86-9F0A-000000000001 ')).toBe(
    'u5f0c1f6e8f5d4a869f0a000000000001',
  );
  expect(encodeJpushUserAlias('admin')).toBeNull();
});
