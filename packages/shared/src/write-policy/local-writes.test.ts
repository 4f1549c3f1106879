/*
 * Checks which rows a local write accepts and with which message it refuses the others. refusalOf
 * turns a thrown error into its text, so a case expects either undefined or a message. The refusal
 * cases mostly take a valid stock movement and spoil one field or one part of the context, so the
 * message shows which check fired. Separate tests cover replaced versions and the two ways in
 * which a row of another shop can pass.
 */
import { describe, expect, it } from 'vitest';
import type { SyncRecord } from '../sync/payload.ts';
import {
  collectDeleteInducedBatchEvidenceFromLocalBatch,
  isKnownLocalSyncTable,
  type LocalSyncWriteMode,
  type LocalSyncWriteOptions,
  validateLocalSyncWriteRecord,
} from './local-writes.ts';
import {
  CUSTOMER,
  movementOf,
  newId,
  OTHER_SHOP,
  rowOf,
  SHOP,
  saleRows,
  TENANT,
  USER,
  versionOf,
} from './testing/rows.ts';

const context = { tenantId: TENANT, shopId: SHOP, userId: USER, permissions: ['sales.create'] };
/**
 * The wildcard gets a row past the permission check, so a refusal of the admin must come from
 * another rule.
 */
const admin = { ...context, permissions: ['*'] };

function refusalOf(
  table: string,
  record: SyncRecord,
  options: LocalSyncWriteOptions = { context },
): string | undefined {
  // Undefined stands for an accepted row, so the caller can compare acceptance and refusal in the
  // same way.
  try {
    validateLocalSyncWriteRecord(table, record, options);
    return undefined;
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}

it('a seller may store every row of a sale', () => {
  // Comparing whole lists instead of a count makes a failure show the message and the position of
  // the refused row.
  const refused = saleRows('SO-1', 2).map(({ table, record }) => refusalOf(table, record));
  expect(refused).toEqual(refused.map(() => undefined));
});

it('only user writes are judged', () => {
  // An unknown table with an empty record could not pass as a user write, so acceptance shows that
  // these two modes return before the checks.
  expect(refusalOf('nowhere', {}, { mode: 'localOnly' })).toBeUndefined();
  expect(refusalOf('nowhere', {}, { mode: 'systemReconcile' })).toBeUndefined();
  // The cast lets a value through that the type forbids. An unknown mode has to throw, not fall
  // back to one of the known ones.
  expect(refusalOf('nowhere', {}, { mode: 'other' as LocalSyncWriteMode })).toBe(
    'Unsupported local sync write mode: other',
  );
  // Known does not mean writable: shops is known here, yet the first refusal below denies writing
  // to it.
  expect([isKnownLocalSyncTable('shops'), isKnownLocalSyncTable('drafts')]).toEqual([true, false]);
});

describe('a row is refused', () => {
  const movement = movementOf('SO-1');
  // Several rows also pin the order of the checks. The row of another tenant comes with no
  // permissions and still reports the tenant. The row without a shop has an empty context, so a
  // shopId is required even when there is none to compare with. The row without any rights has no
  // context at all and gets as far as the permission check. The unknown reference type is refused
  // even for the wildcard, because no rule matches it.
  it.each<[string, string, SyncRecord, LocalSyncWriteOptions, string | undefined]>([
    ['of a server table', 'shops', {}, { context: admin }, 'Local sync write denied for shops: push_denied'],
    [
      'with a bad id',
      'stock_movements',
      { ...movement, referenceId: 7 },
      { context },
      'Invalid UUID in referenceId: 7',
    ],
    ['but not for a blank id', 'stock_movements', { ...movement, referenceId: ' ' }, { context }, undefined],
    [
      'with a blank date',
      'stock_movements',
      { ...movement, operatedAt: '' },
      { context },
      'Invalid date in operatedAt: ',
    ],
    ['but not for an old date', 'stock_movements', { ...movement, operatedAt: -5 }, { context }, undefined],
    [
      'of another tenant, whatever the rights',
      'stock_movements',
      { ...movement, tenantId: SHOP },
      { context: { ...context, permissions: [] } },
      'Tenant mismatch in stock_movements',
    ],
    [
      'without a shop',
      'stock_movements',
      { ...movement, shopId: '' },
      { context: {} },
      'Missing shopId in stock_movements',
    ],
    [
      'of another shop',
      'stock_movements',
      { ...movement, shopId: OTHER_SHOP },
      { context },
      'Shop mismatch in stock_movements',
    ],
    [
      'in the name of another',
      'stock_movements',
      { ...movement, operatedBy: CUSTOMER },
      { context },
      'Permission denied for stock_movements: operatedBy must match authenticated user',
    ],
    [
      'without the right',
      'stock_movements',
      movement,
      { context: { ...context, permissions: ['sales.return'] } },
      'Permission denied for stock_movements: requires ["sales.create"]',
    ],
    [
      'without any rights',
      'stock_movements',
      movement,
      {},
      'Permission denied for stock_movements: permissions are required for user writes',
    ],
    [
      'for which there is no rule',
      'stock_movements',
      { ...movement, referenceType: 'gift' },
      { context: admin },
      'Local sync write denied for stock_movements: no_policy',
    ],
  ])('%s', (_, table, record, options, message) => {
    expect(refusalOf(table, record, options)).toBe(message);
  });

  it('that breaks the record schema', () => {
    // The text comes from the record schema, so the test looks for the part that matters and not
    // for the whole message.
    expect(refusalOf('stock_movements', movementOf('SO-1', { quantity: 2 }))).toContain('must be negative');
  });
});

it('the version that a newer one replaces keeps its author', () => {
  // The author is not the user of the context and the user has no permissions, so this row passes
  // only if both checks are skipped for a demoted version.
  const demoted = versionOf('SO-1', { isLatest: false, operatedBy: CUSTOMER });
  const options = { operation: 'update', context: { ...context, permissions: [] } } as const;
  expect(refusalOf('sales_orders', demoted, options)).toBeUndefined();
  // Deleting the old version ends the exemption, and the author is compared again.
  expect(refusalOf('sales_orders', { ...demoted, isDeleted: true }, options)).toContain(
    'must match authenticated user',
  );
  // The exemption covers author and permission only; the tenant must still match.
  expect(refusalOf('sales_orders', { ...demoted, tenantId: SHOP }, options)).toBe(
    'Tenant mismatch in sales_orders',
  );
});

it("a row without versions is nobody else's to change, whatever it says of its version", () => {
  // The flag alone must not exempt a row: colors is not a table with document versions, so
  // isLatest says nothing there and the permission is still required.
  const colour = rowOf({ name: '红色', isLatest: false });
  const options = { operation: 'update', context: { ...context, permissions: [] } } as const;
  expect(refusalOf('colors', colour, options)).toContain('Permission denied for colors');
});

describe('rows of other shops', () => {
  it('pass as the other half of a transfer', () => {
    const arrival = {
      type: 'transfer_in',
      quantity: 2,
      referenceType: 'inventory_transfer',
      shopId: OTHER_SHOP,
    };
    expect(refusalOf('stock_movements', movementOf('TR-1', arrival), { context: admin })).toBeUndefined();
  });

  it('pass when they zero the stock of a product that the same batch deletes', () => {
    // The check lies in the other shop but names the user as its operator, so the author
    // comparison cannot be what refuses it.
    const check = versionOf('CHK-1', { shopId: OTHER_SHOP, operatedBy: USER });
    const product = rowOf({ businessId: newId(), eventType: 'deleted', isDeleted: true });
    // The evidence is taken from the whole batch, because the deleted product and the check that
    // zeroes its stock are separate rows.
    const evidenceOf = (record: SyncRecord) =>
      collectDeleteInducedBatchEvidenceFromLocalBatch([
        { table: 'products', operation: 'update', record },
        { table: 'inventory_checks', operation: 'create', record: check },
      ]);
    // In the other shop the user holds just the one permission that the zeroing needs, not the
    // wildcard.
    const permissionsByShop = { [SHOP]: ['*'], [OTHER_SHOP]: ['goods.inventory_check.create'] };
    const withShops = { ...admin, permissionsByShop };
    const judge = (options: LocalSyncWriteOptions) => refusalOf('inventory_checks', check, options);

    expect(judge({ context: withShops, deleteInducedBatchEvidence: evidenceOf(product) })).toBeUndefined();

    const noDeletion =
      'Shop mismatch in inventory_checks: delete-induced zeroing requires soft-deleted products in the same push batch';
    // No evidence and, below, evidence of a product that was merely updated give the same message,
    // though the first is raised before the evidence is evaluated and the second by its verdict.
    expect(judge({ context: withShops })).toBe(noDeletion);
    expect(
      judge({
        context: withShops,
        deleteInducedBatchEvidence: evidenceOf({ ...product, eventType: 'updated', isDeleted: false }),
      }),
    ).toBe(noDeletion);
    // The wildcard in permissions counts for the current shop only and does not replace the map by
    // shop.
    expect(judge({ context: admin, deleteInducedBatchEvidence: evidenceOf(product) })).toBe(
      'Shop mismatch in inventory_checks: delete-induced cross-shop zeroing requires permissionsByShop',
    );
    // Here the map exists but lacks the other shop, which counts as having no rights there.
    expect(
      judge({
        context: { ...admin, permissionsByShop: { [SHOP]: ['*'] } },
        deleteInducedBatchEvidence: evidenceOf(product),
      }),
    ).toContain(`requires goods.inventory_check.create on shop ${OTHER_SHOP}`);
  });
});
