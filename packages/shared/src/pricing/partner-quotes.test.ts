import { describe, expect, it } from 'vitest';
import {
  assertPartnerQuoteSourcesForRole,
  customerPartnerQuotePolicy,
  listPartnerQuoteSourcesForRole,
  type PartnerTradeFact,
  pickLatestPartnerQuotes,
  resolvePartnerQuoteForLine,
  SUPPLIER_PARTNER_QUOTE_POLICY,
} from './partner-quotes.ts';

function trade(
  skuBusinessId: string | null,
  piecePrice: number | null,
  fact: Partial<PartnerTradeFact> = {},
) {
  const line = { productBusinessId: 'P', createdAtMs: 1, sequence: 1, sortOrder: 1, cancelled: false };
  return {
    source: 'sales_order',
    partnerId: 'C',
    billDateMs: 1,
    ...line,
    skuBusinessId,
    piecePrice,
    ...fact,
  } as const;
}

function quotesOf(...facts: readonly PartnerTradeFact[]) {
  return pickLatestPartnerQuotes(facts, {
    partnerId: 'C',
    skuBusinessIds: ['A', 'B', '', 'A'],
    productBusinessIds: ['P'],
  });
}

describe('the last prices of a partner', () => {
  it('are those of each SKU, and of its product for the others', () => {
    const quotes = quotesOf(
      trade('A', 8),
      trade('B', 10, { billDateMs: 2 }),
      trade('C', 9, { partnerId: 'X' }),
    );
    expect(quotes).toEqual({
      bySku: new Map([
        ['A', 8],
        ['B', 10],
      ]),
      byProduct: new Map([['P', 10]]),
    });
    const lines = [{ skuBusinessId: 'A' }, { skuBusinessId: 'C' }, {}];
    expect(
      lines.map((line) => resolvePartnerQuoteForLine(quotes, { productBusinessId: 'P', ...line })),
    ).toEqual([8, 10, 10]);
  });

  it.each<[string, Partial<PartnerTradeFact>]>([
    ['a later bill', { billDateMs: 2, createdAtMs: 0 }],
    ['a line entered later', { createdAtMs: 2, sequence: 0 }],
    ['a higher version', { sequence: 2, sortOrder: null }],
    ['a line further down', { sortOrder: 2 }],
  ])('come from %s', (_, newer) => {
    expect(quotesOf(trade('A', 1), trade('A', 2, newer)).bySku.get('A')).toBe(2);
  });

  it('pass over what was cancelled or had no price, but not over a gift', () => {
    const newer = { billDateMs: 2 };
    const quotes = quotesOf(
      trade('A', 5, { ...newer, cancelled: true }),
      trade('A', 0),
      trade('B', null, newer),
    );
    expect(quotes.bySku).toEqual(
      new Map([
        ['A', 0],
        ['B', null],
      ]),
    );
    expect(resolvePartnerQuoteForLine(quotes, { skuBusinessId: 'A', productBusinessId: 'Q' })).toBe(0);
  });
});

it('keeps the sources of customers and suppliers apart', () => {
  expect(customerPartnerQuotePolicy({ showTradedBadge: true })).toEqual({
    partnerRole: 'customer',
    sources: ['sales_order', 'sales_exchange_out'],
    scope: 'shop',
    showTradedBadge: true,
  });
  expect(SUPPLIER_PARTNER_QUOTE_POLICY.sources).toEqual(['purchase_order']);
  expect(listPartnerQuoteSourcesForRole('staff')).toEqual([]);
  expect(() =>
    assertPartnerQuoteSourcesForRole('supplier', ['sales_order', 'purchase_order', 'gift']),
  ).toThrow('[partner-quote] sources sales_order, gift do not belong to role "supplier"');
});
