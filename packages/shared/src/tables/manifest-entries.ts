/*
 * Declares for each synchronised table how it is merged, in which scope it is read and written,
 * where it stands in the order and which options apply to it. Small builders spread shared presets
 * first and the table's own options last, so an option overrides a preset. The table of entries is
 * built once, while the module loads, and published as SYNC_MANIFEST. A lookup by an arbitrary
 * name goes through isSyncManifestTable, which narrows the name, or through getSyncManifestEntry,
 * which throws for an unknown one.
 */
import {
  CUSTOMER_ASSET_LEDGER_SCHEMA_VERSION,
  PACK_UNIT_SCHEMA_VERSION,
  SETTLEMENT_ALLOCATIONS_SCHEMA_VERSION,
} from '../tenant/schema-versions.ts';
import { EXPENSE_REVERSE_PREFIX, PAYMENT_PREFIXES, RECEIPT_PREFIXES } from '../vocabulary/bill-prefixes.ts';
import { ORDER_STATUS, REFERENCE_TYPES } from '../vocabulary/codes.ts';

export type SyncStrategy = 'LWW' | 'APPEND_ONLY' | 'DOCUMENT_EVENT_SOURCED';
/**
 * Finer than the strategy: product tables share LWW with the plain ones but have a kind of their
 * own, so the strategy alone doesn't tell them apart.
 */
export type SyncExecutionKind = 'lww' | 'product_lww' | 'append_only' | 'document_event_sourced';
export type SyncScope = 'tenant' | 'shop';
export type SyncEntityType = 'product' | 'order';
export type SyncEntityKeyField = 'business_id' | 'bill_no';
export type SettlementDirection = 'receipt' | 'payment';
/**
 * The keys are the ledgers that receive rows, such as stock_movements, and not the document that
 * causes them.
 */
export type ReferenceTypesByTable = Readonly<Record<string, readonly string[]>>;

/** How a row stops counting: by its own state, or by a second row whose bill number is made from its own. */
export type DocumentVoidedRule =
  | { readonly kind: 'cancelledStatus' }
  | {
      readonly kind: 'reversedFlow';
      readonly reversePrefix: string;
      readonly sourcePrefixes: readonly string[];
    };

/** How one table is synchronised. An option that a table doesn't use is absent. */
export interface SyncManifestEntry {
  readonly strategy: SyncStrategy;
  readonly executionKind: SyncExecutionKind;
  readonly pullAdapterKey: string;
  readonly writePolicyKey: SyncExecutionKind;
  readonly conflictMode: 'standard' | 'product_identity' | 'append_only' | 'event_chain';
  /** Tables with a lower number come first. */
  readonly syncOrder: number;
  /** "shop": a written row must carry the shop for which it is written. */
  readonly pushGuardScope: SyncScope;
  /**
   * May differ from the push guard: warehouse_locations is queried by shop by default, while its
   * guard remains that of the tenant.
   */
  readonly defaultQueryScope: SyncScope;
  /**
   * Set by the builders for products and documents only. getEntityTypeForTable throws for tables
   * without it, such as receipts.
   */
  readonly entityType?: SyncEntityType;
  readonly entityKeyField?: SyncEntityKeyField;
  readonly documentRole?: 'header' | 'detail';
  /**
   * Present on details alone. This is the sole link between the two: the details of a header are
   * found by searching for entries that name it here.
   */
  readonly headerTable?: string;
  /** The column that links a line to its header. */
  readonly fkField?: string;
  readonly requiresSortOrder?: true;
  readonly documentVoidedRule?: DocumentVoidedRule;
  /**
   * Works together with terminalEventPermission: the permission is handed out only for an event
   * type in this list.
   */
  readonly terminalEventTypes?: readonly string[];
  readonly terminalEventPermission?: string | readonly string[];
  /** Two devices may cancel the same document: the second cancellation is no conflict. */
  readonly terminalCancelIdempotent?: boolean;
  /**
   * Its presence is what makes a document one that money can be allocated to; purchase_returns has
   * none and so is left out.
   */
  readonly linkedSettlementDirection?: SettlementDirection;
  readonly cancelSideEffectReferenceTypes?: ReferenceTypesByTable;
  /** Further documents that void this ledger's rows when they are cancelled. */
  readonly parentVoidedSources?: readonly { readonly table: string; readonly families: readonly string[] }[];
  /** Only the server writes the table. */
  readonly pushDenied?: boolean;
  readonly mobilePullFields?: readonly string[];
  /**
   * Absent counts as 0, so the table goes to clients of every schema version from 0 up.
   */
  readonly mobileMinSchemaVersion?: number;
  readonly canonicalNameMerge?: unknown;
}

/**
 * Narrows each builder to the options that suit its kind of table, so that giving a headerTable to
 * tenantLww, for example, fails to compile.
 */
type Options<Name extends keyof SyncManifestEntry> = Partial<Pick<SyncManifestEntry, Name>>;

/**
 * "as const" keeps the literal types; widened to string, the values would no longer fit the unions
 * of SyncManifestEntry.
 */
const TENANT_SCOPE = {
  pullAdapterKey: 'tenant',
  pushGuardScope: 'tenant',
  defaultQueryScope: 'tenant',
} as const;
/**
 * The pull adapter is the tenant's here as well; only the push guard and the default query scope
 * change.
 */
const SHOP_SCOPE = { pullAdapterKey: 'tenant', pushGuardScope: 'shop', defaultQueryScope: 'shop' } as const;

const APPEND_ONLY = {
  strategy: 'APPEND_ONLY',
  executionKind: 'append_only',
  writePolicyKey: 'append_only',
  conflictMode: 'append_only',
} as const;

const EVENT_SOURCED = {
  strategy: 'DOCUMENT_EVENT_SOURCED',
  executionKind: 'document_event_sourced',
  writePolicyKey: 'document_event_sourced',
  conflictMode: 'event_chain',
} as const;

/**
 * The options come last in the spread. With SERVER_ONLY_OF_SHOP the result has defaultQueryScope
 * "shop" and pushDenied true, while pushGuardScope is still "tenant" from TENANT_SCOPE.
 */
function tenantLww(
  syncOrder: number,
  options: Options<
    | 'pullAdapterKey'
    | 'pushGuardScope'
    | 'defaultQueryScope'
    | 'pushDenied'
    | 'mobilePullFields'
    | 'mobileMinSchemaVersion'
    | 'canonicalNameMerge'
  > = {},
): SyncManifestEntry {
  return {
    strategy: 'LWW',
    executionKind: 'lww',
    writePolicyKey: 'lww',
    conflictMode: 'standard',
    syncOrder,
    ...TENANT_SCOPE,
    ...options,
  };
}

/**
 * SKUs and supplier links get the entity type and key field of the product too, so all rows of a
 * product are addressed as one entity.
 */
function productLww(syncOrder: number, options: Options<'mobileMinSchemaVersion'> = {}): SyncManifestEntry {
  return {
    strategy: 'LWW',
    executionKind: 'product_lww',
    writePolicyKey: 'product_lww',
    conflictMode: 'product_identity',
    syncOrder,
    ...TENANT_SCOPE,
    entityType: 'product',
    entityKeyField: 'business_id',
    ...options,
  };
}

/**
 * Sets no entity type, key field or document role, so the lookups by those find nothing for a
 * ledger.
 */
function shopAppendOnly(
  syncOrder: number,
  options: Options<
    'documentVoidedRule' | 'mobileMinSchemaVersion' | 'pushDenied' | 'parentVoidedSources'
  > = {},
): SyncManifestEntry {
  return { ...APPEND_ONLY, syncOrder, ...SHOP_SCOPE, ...options };
}

function tenantAppendOnly(syncOrder: number, options: Options<'defaultQueryScope'> = {}): SyncManifestEntry {
  return { ...APPEND_ONLY, syncOrder, ...TENANT_SCOPE, ...options };
}

/**
 * Every header is voided by its own cancelled status. The accepted options don't include
 * documentVoidedRule, so a caller can't replace that by a typed option.
 */
function documentHeader(
  syncOrder: number,
  entityType: SyncEntityType,
  entityKeyField: SyncEntityKeyField,
  options: Options<
    | 'terminalEventTypes'
    | 'terminalEventPermission'
    | 'terminalCancelIdempotent'
    | 'linkedSettlementDirection'
    | 'cancelSideEffectReferenceTypes'
  > = {},
): SyncManifestEntry {
  return {
    ...EVENT_SOURCED,
    syncOrder,
    ...SHOP_SCOPE,
    entityType,
    entityKeyField,
    documentRole: 'header',
    documentVoidedRule: { kind: 'cancelledStatus' },
    ...options,
  };
}

/**
 * A detail carries no terminal events, permission or voided rule of its own. Code that needs them
 * must first go to the header, which normalizeDocumentHeaderTable gives.
 */
function documentDetail(syncOrder: number, headerTable: string, fkField: string): SyncManifestEntry {
  return {
    ...EVENT_SOURCED,
    syncOrder,
    ...SHOP_SCOPE,
    entityType: 'order',
    entityKeyField: 'bill_no',
    documentRole: 'detail',
    headerTable,
    fkField,
    requiresSortOrder: true,
  };
}

/**
 * Spread into every document header below. Without the event types a header's
 * terminalEventPermission would never be returned, since getTerminalEventPermission looks for the
 * event in this list first.
 */
const CANCELLATION = {
  terminalEventTypes: [ORDER_STATUS.CANCELLED],
  terminalCancelIdempotent: true,
} as const;

const SERVER_ONLY = { pushDenied: true } as const;
/**
 * Changes the default for queries only; the push guard stays at the tenant's scope, which matters
 * little while pushes are denied altogether.
 */
const SERVER_ONLY_OF_SHOP = { ...SERVER_ONLY, defaultQueryScope: 'shop' } as const;

const {
  SALES_CANCELLATION,
  SALES_EXCHANGE_IN,
  SALES_EXCHANGE_IN_CANCEL,
  SALES_EXCHANGE_OUT,
  SALES_EXCHANGE_OUT_CANCEL,
  PURCHASE_CANCELLATION,
  PURCHASE_RETURN_CANCELLATION,
} = REFERENCE_TYPES;
/**
 * An exchange has an incoming and an outgoing side, each with its own cancellation type, so its
 * three ledgers all list both.
 */
const EXCHANGE_CANCELLATIONS = [SALES_EXCHANGE_IN_CANCEL, SALES_EXCHANGE_OUT_CANCEL];

/**
 * Left without a type annotation so that its keys stay literal and SyncTable can be derived from
 * them. The first number of each call is the syncOrder: a header needs a lower one than its
 * details (sales_orders 200, sales_order_details 210), and product tables precede the documents
 * and ledgers. Gaps leave room for insertions, as with user_shops at 45 between 40 and 50. The
 * position in the text has no effect on the order, because manifest.ts sorts by the number.
 */
const ENTRIES = {
  tenants: tenantLww(10, SERVER_ONLY),
  shops: tenantLww(20, SERVER_ONLY),
  users: tenantLww(30, SERVER_ONLY),
  roles: tenantLww(40, SERVER_ONLY),
  user_shops: tenantLww(45, SERVER_ONLY),
  warehouse_locations: tenantLww(50, SERVER_ONLY_OF_SHOP),
  brands: tenantLww(60),
  product_categories: tenantLww(70),
  colors: tenantLww(80),
  sizes: tenantLww(90),
  product_unit_conversions: tenantLww(100, { mobileMinSchemaVersion: PACK_UNIT_SCHEMA_VERSION }),
  member_levels: tenantLww(110, SERVER_ONLY),
  suppliers: tenantLww(120),
  customers: tenantLww(130),
  products: productLww(140),
  product_skus: productLww(150),
  product_suppliers: productLww(160),
  product_sku_suppliers: productLww(170),
  purchase_orders: documentHeader(180, 'order', 'bill_no', {
    ...CANCELLATION,
    terminalEventPermission: 'goods.purchase.void',
    linkedSettlementDirection: 'payment',
    cancelSideEffectReferenceTypes: {
      stock_movements: [PURCHASE_CANCELLATION],
      partner_ar_flows: [PURCHASE_CANCELLATION],
      payments: [PURCHASE_CANCELLATION],
    },
  }),
  purchase_order_details: documentDetail(190, 'purchase_orders', 'order_id'),
  sales_orders: documentHeader(200, 'order', 'bill_no', {
    ...CANCELLATION,
    terminalEventPermission: 'sales.create',
    linkedSettlementDirection: 'receipt',
    cancelSideEffectReferenceTypes: {
      stock_movements: [SALES_CANCELLATION],
      partner_ar_flows: [SALES_CANCELLATION],
      receipts: [SALES_CANCELLATION],
    },
  }),
  sales_order_details: documentDetail(210, 'sales_orders', 'order_id'),
  purchase_returns: documentHeader(220, 'order', 'bill_no', {
    ...CANCELLATION,
    terminalEventPermission: 'goods.purchase.void',
    cancelSideEffectReferenceTypes: {
      stock_movements: [PURCHASE_RETURN_CANCELLATION],
      partner_ar_flows: [PURCHASE_RETURN_CANCELLATION],
    },
  }),
  purchase_return_details: documentDetail(230, 'purchase_returns', 'return_id'),
  sales_exchanges: documentHeader(240, 'order', 'bill_no', {
    ...CANCELLATION,
    terminalEventPermission: 'sales.return',
    linkedSettlementDirection: 'receipt',
    cancelSideEffectReferenceTypes: {
      stock_movements: EXCHANGE_CANCELLATIONS,
      partner_ar_flows: EXCHANGE_CANCELLATIONS,
      receipts: EXCHANGE_CANCELLATIONS,
    },
  }),
  sales_exchange_return_details: documentDetail(250, 'sales_exchanges', 'exchange_id'),
  sales_exchange_out_details: documentDetail(260, 'sales_exchanges', 'exchange_id'),
  inventory_checks: documentHeader(270, 'order', 'bill_no', {
    ...CANCELLATION,
    terminalEventPermission: 'goods.inventory_check.void',
    cancelSideEffectReferenceTypes: { stock_movements: [REFERENCE_TYPES.CHECK_CANCELLATION] },
  }),
  inventory_check_details: documentDetail(280, 'inventory_checks', 'check_id'),
  inventory_transfers: documentHeader(290, 'order', 'bill_no', {
    ...CANCELLATION,
    terminalEventPermission: 'goods.inventory_transfer.void',
    cancelSideEffectReferenceTypes: {
      stock_movements: ['inventory_transfer_cancellation', REFERENCE_TYPES.TRANSFER_CANCELLATION],
    },
  }),
  inventory_transfer_details: documentDetail(300, 'inventory_transfers', 'transfer_id'),
  stock_movements: shopAppendOnly(310),
  payments: shopAppendOnly(320, {
    documentVoidedRule: reversedFlow(PAYMENT_PREFIXES.cancel, PAYMENT_PREFIXES.create),
  }),
  receipts: shopAppendOnly(330, {
    documentVoidedRule: reversedFlow(RECEIPT_PREFIXES.cancel, RECEIPT_PREFIXES.create),
  }),
  expenses: shopAppendOnly(340, { documentVoidedRule: reversedFlow(EXPENSE_REVERSE_PREFIX) }),
  partner_ar_flows: shopAppendOnly(350),
  customer_asset_flows: shopAppendOnly(360, {
    mobileMinSchemaVersion: CUSTOMER_ASSET_LEDGER_SCHEMA_VERSION,
    // No cancellation writes flows of this ledger: those of the document stop counting with it.
    parentVoidedSources: [
      { table: 'sales_orders', families: [REFERENCE_TYPES.SALES] },
      { table: 'sales_exchanges', families: [SALES_EXCHANGE_IN, SALES_EXCHANGE_OUT] },
      { table: 'receipts', families: [REFERENCE_TYPES.MANUAL_RECEIPT] },
    ],
  }),
  settlement_allocations: shopAppendOnly(370, {
    mobileMinSchemaVersion: SETTLEMENT_ALLOCATIONS_SCHEMA_VERSION,
  }),
  partner_wallet_flows: shopAppendOnly(380),
  stock_alerts: tenantLww(390, SERVER_ONLY_OF_SHOP),
  operation_logs: tenantAppendOnly(400),
  customer_tags: tenantLww(410),
  print_templates: tenantLww(420, SERVER_ONLY),
  sales_drafts: tenantLww(430, SERVER_ONLY_OF_SHOP),
};

/** A reversal's own number leads back to itself, so `reversePrefix` is one of the prefixes taken off. */
function reversedFlow(reversePrefix: string, ...sourcePrefixes: readonly string[]): DocumentVoidedRule {
  // ENTRIES calls this while the module loads, before execution gets here; that works because
  // function declarations are hoisted, and a const arrow function would throw. Expenses pass no
  // source prefix, so their list holds the reversal prefix alone.
  return { kind: 'reversedFlow', reversePrefix, sourcePrefixes: [reversePrefix, ...sourcePrefixes] };
}

/**
 * Adding a table to ENTRIES extends this union, and SYNC_MANIFEST then accepts the new name
 * without further changes.
 */
export type SyncTable = keyof typeof ENTRIES;

/** Every table that client and server synchronise. */
export const SYNC_MANIFEST: Readonly<Record<SyncTable, SyncManifestEntry>> = ENTRIES;

export function isSyncManifestTable(table: string): table is SyncTable {
  // Looks at own keys only. With "in" or a plain index, names such as "constructor" or "toString"
  // would be found on the prototype and taken for tables.
  return Object.hasOwn(SYNC_MANIFEST, table);
}

export function getSyncManifestEntry(table: string): SyncManifestEntry {
  // For callers that can't go on without an entry. Where a local table may be asked for, the
  // functions of manifest.ts return undefined or a neutral answer instead.
  if (!isSyncManifestTable(table)) throw new Error(`Table "${table}" is not in the sync manifest`);
  return SYNC_MANIFEST[table];
}
