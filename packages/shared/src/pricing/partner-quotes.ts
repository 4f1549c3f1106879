import type { PartnerType } from '../vocabulary/codes.ts';
import { isExplicitFiniteUnitPrice } from './unit-price.ts';

/** The document lines that set the price at which a partner last traded. Returns set none. */
export const PARTNER_QUOTE_SOURCE_REGISTRY = {
  sales_order: {
    role: 'customer',
    headerTable: 'sales_orders',
    detailTable: 'sales_order_details',
    partnerColumn: 'customer_id',
  },
  sales_exchange_out: {
    role: 'customer',
    headerTable: 'sales_exchanges',
    detailTable: 'sales_exchange_out_details',
    partnerColumn: 'customer_id',
  },
  purchase_order: {
    role: 'supplier',
    headerTable: 'purchase_orders',
    detailTable: 'purchase_order_details',
    partnerColumn: 'supplier_id',
  },
} as const satisfies Readonly<
  Record<
    string,
    {
      readonly role: PartnerType;
      readonly headerTable: string;
      readonly detailTable: string;
      readonly partnerColumn: string;
    }
  >
>;

export type PartnerQuoteSource = keyof typeof PARTNER_QUOTE_SOURCE_REGISTRY;

export const PARTNER_QUOTE_SOURCES = Object.keys(
  PARTNER_QUOTE_SOURCE_REGISTRY,
) as readonly PartnerQuoteSource[];

/** One line of a partner's earlier documents. */
export interface PartnerTradeFact {
  readonly source: PartnerQuoteSource;
  readonly partnerId: string;
  readonly productBusinessId: string;
  readonly skuBusinessId: string | null;
  /** Per base unit. */
  readonly piecePrice: number | null;
  readonly billDateMs: number;
  /** When the line was created. */
  readonly createdAtMs: number;
  /** The sequence of the document version that the line belongs to. */
  readonly sequence: number;
  readonly sortOrder: number | null;
  readonly cancelled: boolean;
}

export interface PartnerQuoteKeys {
  readonly partnerId: string;
  readonly skuBusinessIds?: readonly string[] | undefined;
  readonly productBusinessIds?: readonly string[] | undefined;
}

type Quotes = ReadonlyMap<string, number | null>;

/** Piece prices. Everything that was asked for has an entry; null: never traded. */
export interface PartnerQuoteLookup {
  readonly bySku: Quotes;
  readonly byProduct: Quotes;
}

export interface PartnerQuotePolicy {
  readonly partnerRole: PartnerType;
  readonly sources: readonly PartnerQuoteSource[];
  /** Whether trades in other shops count. */
  readonly scope: 'shop' | 'tenant';
  readonly showTradedBadge: boolean;
}

export function customerPartnerQuotePolicy({
  showTradedBadge,
}: Pick<PartnerQuotePolicy, 'showTradedBadge'>): PartnerQuotePolicy {
  const sources = listPartnerQuoteSourcesForRole('customer');
  return { partnerRole: 'customer', sources, scope: 'shop', showTradedBadge };
}

export const SUPPLIER_PARTNER_QUOTE_POLICY: PartnerQuotePolicy = {
  partnerRole: 'supplier',
  sources: listPartnerQuoteSourcesForRole('supplier'),
  scope: 'tenant',
  showTradedBadge: false,
};

export function listPartnerQuoteSourcesForRole(role: string): PartnerQuoteSource[] {
  return PARTNER_QUOTE_SOURCES.filter((source) => PARTNER_QUOTE_SOURCE_REGISTRY[source].role === role);
}

export function assertPartnerQuoteSourcesForRole(role: string, sources: readonly string[]): void {
  const allowed: readonly string[] = listPartnerQuoteSourcesForRole(role);
  const foreign = sources.filter((source) => !allowed.includes(source));
  if (foreign.length === 0) return;
  throw new Error(`[partner-quote] sources ${foreign.join(', ')} do not belong to role "${role}"`);
}

/** The newest first. */
export function comparePartnerTradeFactRecency(left: PartnerTradeFact, right: PartnerTradeFact): number {
  return (
    newerFirst(left.billDateMs, right.billDateMs) ||
    newerFirst(left.createdAtMs, right.createdAtMs) ||
    newerFirst(left.sequence, right.sequence) ||
    newerFirst(left.sortOrder, right.sortOrder)
  );
}

function newerFirst(left: number | null | undefined, right: number | null | undefined): number {
  return (right ?? 0) - (left ?? 0);
}

/** Whether the line can set a quote. Goods that were given away do. */
export function isEffectivePartnerTradeFact({ cancelled, piecePrice }: PartnerTradeFact): boolean {
  return !cancelled && isExplicitFiniteUnitPrice(piecePrice);
}

/** The last price of each SKU, and of each product whatever the SKU. */
export function pickLatestPartnerQuotes(
  facts: readonly PartnerTradeFact[],
  { partnerId, skuBusinessIds = [], productBusinessIds = [] }: PartnerQuoteKeys,
): PartnerQuoteLookup {
  const bySku = emptyQuotes(skuBusinessIds);
  const byProduct = emptyQuotes(productBusinessIds);
  const newestFirst = facts
    .filter((fact) => fact.partnerId === partnerId && isEffectivePartnerTradeFact(fact))
    .sort(comparePartnerTradeFactRecency);
  for (const { skuBusinessId, productBusinessId, piecePrice } of newestFirst) {
    if (skuBusinessId && bySku.get(skuBusinessId) === null) bySku.set(skuBusinessId, piecePrice);
    if (byProduct.get(productBusinessId) === null) byProduct.set(productBusinessId, piecePrice);
  }
  return { bySku, byProduct };
}

function emptyQuotes(ids: readonly string[]): Map<string, number | null> {
  return new Map(ids.filter((id) => id !== '').map((id) => [id, null]));
}

/** A SKU that was never traded takes the price of its product. */
export function resolvePartnerQuoteForLine(
  { bySku, byProduct }: PartnerQuoteLookup,
  line: { readonly skuBusinessId?: string | null | undefined; readonly productBusinessId: string },
): number | null {
  const ofSku = line.skuBusinessId ? bySku.get(line.skuBusinessId) : null;
  return ofSku ?? byProduct.get(line.productBusinessId) ?? null;
}
