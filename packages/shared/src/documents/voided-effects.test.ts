/*
 * Checks which rows of ledgers, receipts and documents still count after cancellations and
 * reversals. Most cases go through one helper that puts the evidence into memory, projects the
 * rows and returns the positions of those that remain. A case can therefore place a voiding row
 * among the rows themselves or in the separate evidence. The last groups check the queries that
 * fetch this evidence, how they are loaded, and the way back from a reversal number to the
 * original ones.
 */
import { describe, expect, it, vi } from 'vitest';
import {
  type BusinessEffectRow,
  businessValidityEvidenceRequests,
  collectBusinessValidity,
  createInMemoryBusinessValidity,
  effectGroupKeyOf,
  filterEffectiveBusinessRows,
  isCancellationMarkerRow,
  mapEffectiveBusinessRows,
  projectDetailRowsByEffectiveHeaders,
  projectEffectiveRows,
  referenceFamilyOf,
  reverseFlowOriginalBillNoCandidates,
} from './voided-effects.ts';

/**
 * Rows by table name, in place of what a loader would fetch.
 */
type Evidence = Readonly<Record<string, readonly BusinessEffectRow[]>>;

/** The positions of the rows that count. */
function effectiveOnes(table: string, rows: readonly BusinessEffectRow[], evidence: Evidence = {}): number[] {
  const validity = createInMemoryBusinessValidity(new Map(Object.entries(evidence)));
  // The tenant comes before the spread, so that a row can name another one. The index comes after
  // it and tells apart rows that are otherwise equal.
  const indexed = rows.map((row, index) => ({ tenantId: 't', ...row, index }));
  return projectEffectiveRows({ table, rows: indexed, validity }).map(({ index }) => index);
}

// A cancellation type falls into the family of the type it cancels, which is what lets both rows
// share a group key. A missing type has the empty family.
it.each([
  [undefined, ''],
  ['sale', 'sales'],
  ['sales_cancellation', 'sales'],
  ['purchase_order', 'purchase'],
  ['auto_receipt_cancellation', 'manual_receipt'],
  ['sales_exchange_out_cancel', 'sales_exchange_out'],
  ['inventory_transfer_cancellation', 'inventory_transfer'],
])('counts the reference type %s to the family "%s"', (referenceType, family) => {
  expect(referenceFamilyOf(referenceType)).toBe(family);
});

describe('a receipt', () => {
  const receipt = { billNo: 'RCT-SO-1' };
  const reversal = { tenantId: 't', billNo: 'RCT-CAN-SO-1' };

  it('never counts as a reversal, nor once it is reversed', () => {
    // The reversal stands in the same list as its receipt. Position 0 drops because it is reversed
    // and position 2 because it is a reversal, which leaves 1.
    expect(effectiveOnes('receipts', [receipt, { billNo: 'RCT-SO-2' }, reversal])).toEqual([1]);
    // The same reversal now comes from the evidence, as when the list holds the receipt alone.
    expect(effectiveOnes('receipts', [receipt], { receipts: [reversal] })).toEqual([]);
  });

  it('is not reversed by a deleted reversal or one of another tenant', () => {
    // Both rows carry the right number and differ from a valid reversal in one field each.
    const receipts = [
      { ...reversal, isDeleted: true },
      { ...reversal, tenantId: 'other' },
    ];
    expect(effectiveOnes('receipts', [receipt], { receipts })).toEqual([0]);
  });
});

describe('a ledger row', () => {
  it('drops with the marker of its group only', () => {
    const marker = {
      tenantId: 't',
      shopId: 's1',
      skuBusinessId: 'k1',
      referenceType: 'sales_cancellation',
      referenceNo: 'SO-1',
    };
    const sold = { ...marker, referenceType: 'sale' };
    // Each row differs from the sold one in a single field of the group key, so each shows that
    // this field takes part in the key.
    const others = [
      { ...sold, tenantId: 'other' },
      { ...sold, shopId: 's2' },
      { ...sold, skuBusinessId: 'k2' },
      { ...sold, referenceNo: 'RCT-SO-1' },
      { ...sold, referenceType: 'purchase' },
    ];
    // Positions 0 and 1 are the sale and its marker; the five others stay. RCT-SO-1 stays too, as
    // stock movements compare the number as it is written.
    expect(effectiveOnes('stock_movements', [sold, marker, ...others])).toEqual([2, 3, 4, 5, 6]);
    expect([sold, marker].map((row) => isCancellationMarkerRow('stock_movements', row))).toEqual([
      false,
      true,
    ]);
    // Receipts are voided by reversal numbers and not by markers, so the reference type means
    // nothing there.
    expect(isCancellationMarkerRow('receipts', marker)).toBe(false);
    expect(
      effectiveOnes('stock_movements', [sold], { stock_movements: [{ ...marker, isDeleted: true }] }),
    ).toEqual([0]);
  });

  it('of a partner drops in every shop, however it names the document', () => {
    const partner = { partnerType: 'customer', partnerId: 'p' };
    const flow = { ...partner, shopId: 's1', referenceType: 'manual_receipt' };
    // Names another shop and the plain document number, while the flows name shop s1 and partly
    // the receipt. Neither difference may separate them for a partner.
    const marker = {
      ...partner,
      shopId: 's2',
      referenceType: 'auto_receipt_cancellation',
      referenceNo: 'SO-1',
    };
    const flows = ['SO-1', 'RCT-SO-1', 'RCT-CAN-SO-1', 'SO-2'].map((referenceNo) => ({
      ...flow,
      referenceNo,
    }));
    // The first three numbers all lead back to SO-1 and drop with the marker. SO-2 at position 3
    // remains.
    expect(effectiveOnes('partner_ar_flows', [...flows, marker])).toEqual([3]);
    expect(new Set(flows.slice(0, 3).map((row) => effectGroupKeyOf('partner_ar_flows', row))).size).toBe(1);
  });

  it('drops with its cancelled document', () => {
    // No marker is given here: the row drops because its sales order is cancelled. The adjustment
    // names the same order but belongs to a family that the order does not void.
    const flow = { referenceType: 'sales', referenceNo: 'SO-1' };
    const sales_orders = [{ tenantId: 't', billNo: 'SO-1', cancelledAt: new Date() }];
    expect(
      effectiveOnes('partner_ar_flows', [flow, { ...flow, referenceType: 'adjustment' }], { sales_orders }),
    ).toEqual([1]);
  });

  it('of a deposit drops with the receipt of a customer and the payment of a supplier', () => {
    // Two rows with the same number that differ in the partner type alone, customer at 0 and
    // supplier at 1.
    const deposits = (referenceNo: string) =>
      ['customer', 'supplier'].map((partnerType) => ({ partnerType, referenceType: 'deposit', referenceNo }));
    const receipts = [{ tenantId: 't', billNo: 'RCT-CAN-1' }];
    const payments = [{ tenantId: 't', billNo: 'PMT-CAN-1' }];
    // The reversal of receipt RCT-1 is RCT-CAN-1. It takes the customer's row away and leaves the
    // supplier's at 1; with the payment below it is the other way round.
    expect(effectiveOnes('partner_wallet_flows', deposits('RCT-1'), { receipts })).toEqual([1]);
    expect(effectiveOnes('partner_wallet_flows', deposits('PMT-1'), { payments })).toEqual([0]);
  });
});

it('drops cancelled headers, and lines without a header that counts', () => {
  // Empty evidence is enough here, since headers are judged by their own status, date and
  // deletion.
  const validity = createInMemoryBusinessValidity(new Map());
  // Either sign of a cancellation suffices: SO-2 has only the status and SO-3 only the date.
  const rows = [
    { billNo: 'SO-1', status: 'completed' },
    { billNo: 'SO-2', status: 'cancelled' },
    { billNo: 'SO-3', cancelledAt: 1 },
    { billNo: 'SO-4', isDeleted: true },
  ];
  const headers = projectEffectiveRows({ table: 'sales_orders', rows, validity });
  expect(headers).toEqual([rows[0]]);

  const details = [
    { billNo: 'SO-1' },
    { billNo: 'SO-1', isDeleted: true },
    { billNo: 'SO-2' },
    { billNo: null },
  ];
  expect(projectDetailRowsByEffectiveHeaders(details, headers)).toEqual([details[0]]);
  // Filtering keeps the mark of an effective list, so its result is still accepted as headers.
  // With no headers left, no line counts.
  expect(
    projectDetailRowsByEffectiveHeaders(
      details,
      filterEffectiveBusinessRows(headers, () => false),
    ),
  ).toEqual([]);
  expect(mapEffectiveBusinessRows(headers, ({ billNo }) => billNo)).toEqual(['SO-1']);
});

describe('the evidence', () => {
  it('is asked for by every number that may name a document, each once', () => {
    const flow = { referenceType: 'manual_receipt', referenceNo: 'RCT-SO-1' };
    // The flow is given twice to show that values do not repeat, and the row without a number adds
    // none.
    const requests = businessValidityEvidenceRequests('partner_ar_flows', [
      flow,
      flow,
      { referenceType: 'sales' },
    ]);
    // SO-1 is the document behind RCT-SO-1. The others are the names that a receipt or payment of
    // it, or the reversal of one, would have.
    const all = ['RCT-SO-1', 'SO-1', 'RCT-CAN-SO-1', 'PMT-SO-1', 'PMT-CAN-SO-1'];
    expect(requests[0]).toMatchObject({
      table: 'partner_ar_flows',
      field: 'reference_no',
      latestOnly: false,
    });
    // Both sides are sorted because the order of the values is no part of the promise.
    expect(requests[0]?.values.toSorted()).toEqual(all.toSorted());
    // The receipt itself is not asked for, but the number that its reversal would carry.
    expect(requests).toContainEqual({
      table: 'receipts',
      field: 'bill_no',
      latestOnly: false,
      values: ['RCT-CAN-SO-1'],
    });
    expect(requests.every(({ values }) => values.length > 0)).toBe(true);
  });

  // A document is cancelled by a further version, so older versions would say nothing about it.
  // Reversals are rows of their own and are asked for without this limit.
  it('of a document is that of its latest version', () => {
    const requests = businessValidityEvidenceRequests('partner_ar_flows', [
      { referenceType: 'sales', referenceNo: 'SO-1' },
    ]);
    expect(requests).toContainEqual({
      table: 'sales_orders',
      field: 'bill_no',
      latestOnly: true,
      values: ['SO-1'],
    });
  });

  const flows = [{ tenantId: 't', referenceType: 'manual_receipt', referenceNo: 'RCT-1' }];

  it.each([
    [false, 1],
    [true, 2],
  ])('is loaded with parallel %s by up to %d calls at once', async (parallel, expected) => {
    let running = 0;
    let atOnce = 0;
    // Counts the calls under way. The await in the middle lets other calls start before this one
    // ends; without it even parallel calls would never overlap.
    const load = async ({ table }: { readonly table: string }) => {
      atOnce = Math.max(atOnce, ++running);
      await Promise.resolve();
      running--;
      return [{ billNo: table }];
    };
    // These flows lead to two requests, one for their own table and one for receipts, hence at
    // most 2 at once.
    const { rowsByTable } = await collectBusinessValidity('partner_ar_flows', flows, load, { parallel });
    expect(rowsByTable.get('receipts')).toEqual([{ billNo: 'receipts' }]);
    expect(atOnce).toBe(expected);
  });

  it('is not loaded for no rows, and its failure is passed on', async () => {
    const load = vi.fn(() => Promise.reject(new Error('closed')));
    // No rows give no requests, so the loader that would fail is not called at all.
    expect(await collectBusinessValidity('partner_ar_flows', [], load)).toEqual({ rowsByTable: new Map() });
    expect(load).not.toHaveBeenCalled();
    await expect(collectBusinessValidity('partner_ar_flows', flows, load)).rejects.toThrow('closed');
  });
});

it('finds the numbers that a reversal may stand for', () => {
  const scheme = { reversePrefix: 'RCT-CAN-', sourcePrefixes: ['RCT-CAN-', 'RCT-'] };
  // Cutting RCT-CAN- leaves SO-1. Both SO-1 and RCT-SO-1 have RCT-CAN-SO-1 as their reversal, so
  // the number alone cannot decide between them.
  expect(reverseFlowOriginalBillNoCandidates(scheme, 'RCT-CAN-SO-1')).toEqual(['SO-1', 'RCT-SO-1']);
  expect(reverseFlowOriginalBillNoCandidates(scheme, 'RCT-SO-1')).toEqual([]);
});
