import {
  DOCUMENT_CANCEL_SIDE_EFFECT_REFERENCE_TYPES,
  getReversedFlowVoidedRule,
} from '../tables/manifest.ts';
import { getSyncManifestEntry, isSyncManifestTable } from '../tables/manifest-entries.ts';
import type { PartnerType } from '../vocabulary/codes.ts';
import type { ReverseFlowScheme } from './bill-number.ts';
import { CANCELLATION_REFERENCE_SOURCE_MAP } from './cancellation.ts';
import {
  FINANCIAL_REVERSE_HEADER_TABLES,
  FINANCIAL_REVERSE_SIDE_EFFECT_REFERENCE_TYPES_BY_TABLE,
} from './reverse-keys.ts';

/**
 * What makes a row stop counting, as tables. The projection of rows in memory and the condition in SQL both read
 * them, so that neither can know a rule that the other lacks.
 */

/** How a table's own rows void each other. */
export type VoidedEffectRule =
  | ({ readonly kind: 'reversedFlow' } & ReverseFlowScheme)
  | { readonly kind: 'effectPair'; readonly cancellationReferenceTypes: ReadonlySet<string> };

/** A document table whose voided rows void the ledger rows that refer to them with one of the families. */
export interface BusinessEffectSource {
  readonly table: string;
  readonly families: readonly string[];
}

/** A key field with its names in memory and in the database. */
export interface EffectKeyField {
  readonly field: 'shopId' | 'skuBusinessId' | 'customerId' | 'partnerType' | 'partnerId';
  readonly column: string;
}

const SHOP: EffectKeyField = { field: 'shopId', column: 'shop_id' };
const SKU: EffectKeyField = { field: 'skuBusinessId', column: 'sku_business_id' };
const CUSTOMER: EffectKeyField = { field: 'customerId', column: 'customer_id' };
const PARTNER_TYPE: EffectKeyField = { field: 'partnerType', column: 'partner_type' };
const PARTNER: EffectKeyField = { field: 'partnerId', column: 'partner_id' };

// A partner's accounts span the shops of a tenant, so a cancellation in one shop voids what another booked.
const PARTNER_KEY_FIELDS = [PARTNER_TYPE, PARTNER] as const;
const KEY_FIELDS_BY_TABLE: ReadonlyMap<string, readonly EffectKeyField[]> = new Map([
  ['stock_movements', [SHOP, SKU]],
  ['customer_asset_flows', [SHOP, CUSTOMER]],
]);

/** Rows of these tables name a document either by its own number or by that of its receipt or payment. */
const PARTNER_FLOW_TABLES: ReadonlySet<string> = new Set([
  'partner_ar_flows',
  'partner_wallet_flows',
  'customer_asset_flows',
]);

export const REFERENCE_FAMILY_ALIASES: ReadonlyMap<string, string> = new Map([
  ['sale', 'sales'],
  ['purchase_order', 'purchase'],
]);

/** The flows that a financial document writes beside itself and that its reversal voids. */
const FINANCIAL_SOURCES: ReadonlyMap<string, readonly BusinessEffectSource[]> = new Map([
  [
    'partner_ar_flows',
    [
      { table: 'receipts', families: ['manual_receipt'] },
      { table: 'payments', families: ['manual_payment'] },
    ],
  ],
  [
    'partner_wallet_flows',
    [
      { table: 'receipts', families: ['deposit'] },
      { table: 'payments', families: ['deposit'] },
    ],
  ],
]);

/** The reference types whose rows are cancellation markers, by ledger table. */
export const EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE: ReadonlyMap<
  string,
  ReadonlySet<string>
> = collectMarkerTypes();

function collectMarkerTypes(): ReadonlyMap<string, ReadonlySet<string>> {
  const markerTypes = new Map<string, Set<string>>();
  const add = (table: string, referenceTypes: Iterable<string>) => {
    // A receipt, payment or expense is undone by the number of its reversal, not by a reference type.
    if (FINANCIAL_REVERSE_HEADER_TABLES.has(table)) return;
    markerTypes.set(table, new Set([...(markerTypes.get(table) ?? []), ...referenceTypes]));
  };
  for (const typesByTable of Object.values(DOCUMENT_CANCEL_SIDE_EFFECT_REFERENCE_TYPES)) {
    for (const [table, referenceTypes] of Object.entries(typesByTable)) add(table, referenceTypes);
  }
  for (const [table, referenceTypes] of FINANCIAL_REVERSE_SIDE_EFFECT_REFERENCE_TYPES_BY_TABLE) {
    add(table, referenceTypes);
  }
  return markerTypes;
}

export function getVoidedEffectRule(table: string): VoidedEffectRule | undefined {
  const reversal = getReversedFlowVoidedRule(table);
  if (reversal) return { kind: 'reversedFlow', ...reversal };
  const cancellationReferenceTypes = EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE.get(table);
  return cancellationReferenceTypes?.size ? { kind: 'effectPair', cancellationReferenceTypes } : undefined;
}

/** The common name of a reference type, its cancellation and its older spellings. */
export function referenceFamilyOf(referenceType: string | null | undefined): string {
  if (!referenceType) return '';
  const base =
    CANCELLATION_REFERENCE_SOURCE_MAP.get(referenceType) ??
    referenceType.replace(/_(?:cancellation|cancel)$/, '');
  return REFERENCE_FAMILY_ALIASES.get(base) ?? base;
}

export function effectKeyFieldsOf(table: string): readonly EffectKeyField[] {
  return KEY_FIELDS_BY_TABLE.get(table) ?? PARTNER_KEY_FIELDS;
}

export function isPartnerFlowTable(table: string): boolean {
  return PARTNER_FLOW_TABLES.has(table);
}

/**
 * The partner type that a row must have for the source to void it. Customers' deposits come in as receipts and
 * suppliers' go out as payments, under the same reference type.
 */
export function partnerTypeVoidedBy(sourceTable: string, table: string): PartnerType | undefined {
  if (table !== 'partner_wallet_flows' || !getReversedFlowVoidedRule(sourceTable)) return undefined;
  return sourceTable === 'receipts' ? 'customer' : 'supplier';
}

export function businessEffectSources(table: string): readonly BusinessEffectSource[] {
  return [
    ...cancelledDocumentSources(table),
    ...parentSources(table),
    ...(FINANCIAL_SOURCES.get(table) ?? []),
  ];
}

function cancelledDocumentSources(table: string): BusinessEffectSource[] {
  return Object.entries(DOCUMENT_CANCEL_SIDE_EFFECT_REFERENCE_TYPES).flatMap(
    ([headerTable, typesByTable]) => {
      const families = new Set((typesByTable[table] ?? []).map(referenceFamilyOf));
      return families.size > 0 ? [{ table: headerTable, families: [...families] }] : [];
    },
  );
}

function parentSources(table: string): readonly BusinessEffectSource[] {
  if (!isSyncManifestTable(table)) return [];
  const { executionKind, parentVoidedSources } = getSyncManifestEntry(table);
  return executionKind === 'append_only' ? (parentVoidedSources ?? []) : [];
}
