/*
 * Pins down how stock of deleted products is zeroed, from the plan and the remark of the checks to
 * the rights needed and the rows let through for other shops. The plan, remark and permission
 * tests stand alone with small literal inputs. The tests of the bypass share one batch of evidence
 * and a helper that supplies valid defaults, so that each case changes only what it is about.
 * Expected messages are spelled out in full, so rewording one in the code breaks a test here.
 */
import { describe, expect, it } from 'vitest';
import {
  buildDeleteInducedInventoryCheckRemark,
  buildPermissionsByShopFromAuthShops,
  collectDeleteInducedBatchEvidence,
  evaluateDeleteInducedCrossShopBypass,
  evaluateDeleteInducedZeroingAuthz,
  isDeleteInducedInventoryCheckRemark,
  isDeleteInducedZeroingShape,
  mergeDeleteInducedSkuProductLinks,
  planDeleteInducedInventoryZeroing,
} from './delete-zeroing.ts';

it('plans one check for each shop that holds stock, the last figure of a SKU counting', () => {
  const balance = (shopId: string, skuBusinessId: string, quantity: number) => ({
    shopId,
    skuBusinessId,
    productBusinessId: 'p',
    quantity,
  });
  const planned = (skuBusinessId: string, bookQuantity: number) => ({
    skuBusinessId,
    productBusinessId: 'p',
    bookQuantity,
    actualQuantity: 0,
  });
  // For s2 the SKU x comes with 5 and later 4: the second replaces the first but keeps its place
  // ahead of y. A negative balance such as -1.5 is planned too. All rows of s3 drop out, being
  // zero, not a number or without a SKU, so that shop gets no check. The plans are sorted by shop,
  // which puts s1 first although it came last.
  expect(
    planDeleteInducedInventoryZeroing([
      balance('s2', 'x', 5),
      balance('s2', 'y', -1.5),
      balance('s2', 'x', 4),
      balance('s1', 'x', 1),
      balance('s3', 'x', 0),
      balance('s3', 'x', Number.NaN),
      balance('s3', '', 2),
      balance('', 'x', 2),
    ]),
  ).toEqual([
    { shopId: 's1', lines: [planned('x', 1)] },
    { shopId: 's2', lines: [planned('x', 4), planned('y', -1.5)] },
  ]);
});

describe('the remark of a zeroing check', () => {
  const codes = (count: number) => Array.from({ length: count }, (_, index) => `P${index + 1}`);

  // Codes are trimmed before duplicates go, so ' P1 ' and 'P1' become one. Eight codes are the
  // most that are named by default: with nine, the first eight appear and the ending counts 9 - 8
  // = 1 more. With no codes the remark is the bare prefix, without a trailing space.
  it.each([
    [[], '删除自动盘点:'],
    [[' P1 ', 'P1', '', 'P2'], '删除自动盘点: P1,P2'],
    [codes(8), '删除自动盘点: P1,P2,P3,P4,P5,P6,P7,P8'],
    [codes(9), '删除自动盘点: P1,P2,P3,P4,P5,P6,P7,P8 等1款'],
  ])('names %j', (productCodes, remark) => {
    expect(buildDeleteInducedInventoryCheckRemark({ productCodes })).toBe(remark);
    // Each remark that is built must also be recognised, which keeps the two functions agreed on
    // the prefix.
    expect(isDeleteInducedInventoryCheckRemark(remark)).toBe(true);
  });

  // The prefix has to stand at the very start, so one leading space is enough to fail. Values that
  // are not text are answered with false and do not throw.
  it.each([' 删除自动盘点: P1', '盘点', null, 1])('is not %j', (remark) => {
    expect(isDeleteInducedInventoryCheckRemark(remark)).toBe(false);
  });
});

describe('evaluateDeleteInducedZeroingAuthz', () => {
  // Neither shop has the right to count by name: 'acting' can only delete, while 'all' holds the
  // wildcard.
  const mayDelete = { acting: ['goods.product.delete'], all: ['*'] };

  it('asks for the right to delete in the acting shop first', () => {
    // Plain objects inherit a member called 'constructor', so this id shows that a lookup takes
    // only a record's own entries for permissions. The target s1 lacks its right as well, yet only
    // the acting shop is reported.
    const request = { actingShopId: 'constructor', targetShopIds: ['s1'], permissionsByShop: mayDelete };
    expect(evaluateDeleteInducedZeroingAuthz(request)).toEqual({
      ok: false,
      code: 'MISSING_PRODUCT_DELETE_PERMISSION',
      missingShopIds: ['constructor'],
      missingPermission: 'goods.product.delete',
    });
  });

  it('asks for the right to count in every shop concerned', () => {
    // The blank id is dropped, the repeated s2 is named once and the result is sorted. 'all' is
    // not missing, because the wildcard covers the right to count.
    const targetShopIds = ['s2', '', 's1', 's2', 'all'];
    const request = { actingShopId: 'acting', targetShopIds, permissionsByShop: mayDelete };
    expect(evaluateDeleteInducedZeroingAuthz(request)).toEqual({
      ok: false,
      code: 'MISSING_SHOP_INVENTORY_CHECK_PERMISSION',
      missingShopIds: ['s1', 's2'],
      missingPermission: 'goods.inventory_check.create',
    });
    // The acting shop itself cannot count, which does not matter as long as it is not among the
    // targets.
    expect(evaluateDeleteInducedZeroingAuthz({ ...request, targetShopIds: ['all'] })).toEqual({ ok: true });
    // Without targets the right to delete is enough.
    expect(evaluateDeleteInducedZeroingAuthz({ ...request, targetShopIds: [] })).toEqual({ ok: true });
  });
});

it("takes the permissions from the login's shops", () => {
  const shops = [
    { id: 's1', role: { permissions: ['goods.product.delete'] } },
    { id: 's2', role: null },
    { id: '' },
  ];
  const request = { shops, ensureShopIds: ['s3', 's1'] };
  // Without the super admin flag, s3 stays out, since ensureShopIds alone grants nothing. A shop
  // without a role keeps an entry with no permissions, and the shop with a blank id gets none.
  expect(buildPermissionsByShopFromAuthShops({ ...request, isSuperAdmin: false })).toEqual(
    new Map([
      ['s1', ['goods.product.delete']],
      ['s2', []],
    ]),
  );
  // A super admin gets the wildcard in the listed shops and the ensured ones alike, with s1
  // appearing once although both name it.
  expect(buildPermissionsByShopFromAuthShops({ ...request, isSuperAdmin: true })).toEqual(
    new Map(['s1', 's2', 's3'].map((id) => [id, ['*']])),
  );
});

// Text that converts to 0 counts as zero, even a blank, while null and a missing field do not. For
// movements the reference type decides: a check_loss that refers to a sale is no part of a check.
it.each([
  ['inventory_checks', {}, true],
  ['inventory_check_details', { actualQuantity: 0 }, true],
  ['inventory_check_details', { actual_quantity: '0.0000' }, true],
  ['inventory_check_details', { actualQuantity: ' ' }, true],
  ['inventory_check_details', { actualQuantity: 0.5 }, false],
  ['inventory_check_details', { actualQuantity: null }, false],
  ['inventory_check_details', {}, false],
  ['stock_movements', { reference_type: 'inventory_check' }, true],
  ['stock_movements', { referenceType: 'sale', type: 'check_loss' }, false],
  ['sales_orders', { actualQuantity: 0 }, false],
])('sees the shape of a zeroing check in a row of %s with %j: %s', (table, record, expected) => {
  expect(isDeleteInducedZeroingShape(table, record)).toBe(expected);
});

describe('evaluateDeleteInducedCrossShopBypass', () => {
  // The rows mix wire and column names on purpose. The SKU is linked to 'kept' by its own row and
  // to 'gone' by the detail, and IC-2 appears only on a detail, so that the order of reading and
  // the second source of bill numbers both show.
  const batchEvidence = collectDeleteInducedBatchEvidence({
    products: {
      created: [{ businessId: 'flagged', isDeleted: true }],
      updated: [
        { business_id: 'gone', event_type: 'deleted' },
        { business_id: 'kept', is_deleted: 1 },
      ],
    },
    product_skus: { updated: [{ businessId: 'sku', productBusinessId: 'kept' }] },
    inventory_checks: { created: [{ billNo: 'IC-1' }] },
    inventory_check_details: {
      created: [{ bill_no: 'IC-2', sku_business_id: 'sku', product_business_id: 'gone' }],
    },
  });
  // By default the row is of shop 'other', and each shop has just the one right its part requires.
  // The record is spread after shopId and rest after everything else, so a case can override
  // either.
  const judge = (table: string, record: Readonly<Record<string, unknown>>, rest = {}) =>
    evaluateDeleteInducedCrossShopBypass({
      table,
      record: { shopId: 'other', ...record },
      requestShopId: 'own',
      batchEvidence,
      permissionsByShop: new Map([
        ['own', ['goods.product.delete']],
        ['other', ['goods.inventory_check.create']],
      ]),
      ...rest,
    });
  const refusal = (table: string, detail: string) => ({
    ok: false,
    code: 'SHOP_MISMATCH',
    field: 'shopId',
    message: `Shop mismatch in ${table}: ${detail}`,
  });
  const movement = { referenceType: 'inventory_check', skuBusinessId: 'sku' };

  it('reads the evidence of a batch in either naming', () => {
    // 'kept' is missing from the deleted products because its flag is 1 and not true.
    expect(batchEvidence).toEqual({
      softDeletedProductBusinessIds: new Set(['flagged', 'gone']),
      skuToProductBusinessId: new Map([['sku', 'gone']]),
      inventoryCheckBillNos: new Set(['IC-1', 'IC-2']),
    });
  });

  // An explicit undefined overrides the helper's default shop, which makes the second case a row
  // without a shop.
  it.each([
    ['inventory_checks', { shopId: 'own' }],
    ['inventory_checks', { shopId: undefined }],
    ['inventory_check_details', { actualQuantity: 3 }],
    ['sales_orders', {}],
  ])('leaves a row of %s with %j to the rules of the shop', (table, record) => {
    expect(judge(table, record)).toEqual({ ok: true, bypass: false });
  });

  // The check passes though it names no product. The other rows name only a SKU, so they depend on
  // its link to 'gone', and the last one is matched by billNo for want of a referenceNo.
  it.each([
    ['inventory_checks', {}],
    ['inventory_check_details', { actualQuantity: 0, skuBusinessId: 'sku' }],
    ['stock_movements', { ...movement, referenceNo: 'IC-1' }],
    ['stock_movements', { ...movement, billNo: 'IC-2' }],
  ])('lets a zeroing row of %s through', (table, record) => {
    expect(judge(table, record)).toEqual({ ok: true, bypass: true });
  });

  // The first row names 'kept' itself, which beats the link of its SKU to 'gone'. The second has a
  // covered SKU but an unknown bill, and the third a known bill but an unknown SKU, so each
  // condition fails alone.
  it.each([
    [
      'inventory_check_details',
      { actualQuantity: 0, skuBusinessId: 'sku', productBusinessId: 'kept' },
      'detail SKU is not covered by soft-deleted products in this batch',
    ],
    [
      'stock_movements',
      { ...movement, referenceNo: 'IC-9' },
      'movement must reference an inventory_check billNo in the same push batch',
    ],
    [
      'stock_movements',
      { ...movement, skuBusinessId: 'unknown', referenceNo: 'IC-1' },
      'movement SKU is not covered by soft-deleted products in this batch',
    ],
  ])('refuses a row of %s with %j', (table, record, detail) => {
    expect(judge(table, record)).toEqual(refusal(table, detail));
  });

  it('refuses for want of a right before it looks at the batch', () => {
    const nothingDeleted = { batchEvidence: collectDeleteInducedBatchEvidence(undefined) };
    // With both rights in place the empty evidence is what refuses the row. The same evidence is
    // used below, where the code changes to PERMISSION_DENIED because the rights are tested
    // earlier.
    expect(judge('inventory_checks', {}, nothingDeleted)).toEqual(
      refusal(
        'inventory_checks',
        'delete-induced zeroing requires soft-deleted products in the same push batch',
      ),
    );
    // Permissions are passed here as a plain record, where the helper's default is a Map: both
    // forms are accepted.
    const denied = (permissionsByShop: Readonly<Record<string, readonly string[]>>) =>
      judge('inventory_checks', {}, { ...nothingDeleted, permissionsByShop });
    const message = 'Permission denied for delete-induced zeroing: requires';
    expect(denied({})).toMatchObject({
      code: 'PERMISSION_DENIED',
      message: `${message} goods.product.delete on acting shop`,
    });
    expect(denied({ own: ['goods.product.delete'] })).toMatchObject({
      code: 'PERMISSION_DENIED',
      message: `${message} goods.inventory_check.create on shop other`,
    });
  });

  it('takes links from outside the batch, which win over its own', () => {
    // The link with an empty product is expected to vanish in the merge.
    const links = new Map([
      ['sku', 'kept'],
      ['unknown', 'gone'],
      ['nameless', ''],
    ]);
    const merged = mergeDeleteInducedSkuProductLinks(batchEvidence, links);
    expect(merged.skuToProductBusinessId).toEqual(
      new Map([
        ['sku', 'kept'],
        ['unknown', 'gone'],
      ]),
    );
    // The merge must not write into the evidence it was given, which the other tests share.
    expect(batchEvidence.skuToProductBusinessId.get('sku')).toBe('gone');
  });
});
