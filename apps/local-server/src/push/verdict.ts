import { normalizeEffectReferenceNo, parseCommaSeparatedBillNos } from '@marwinto/shared/documents';
import type { SyncErrorCode } from '@marwinto/shared/errors';
import {
  buildRejectedMutationConflict,
  type IdempotentReplay,
  readProductAggregateBusinessId,
  type SyncConflict,
  type SyncRecord,
} from '@marwinto/shared/sync';
import {
  getEntityKeyFieldForTable,
  isDocumentEventSourcedHeaderTable,
  isProductAggregateTable,
} from '@marwinto/shared/tables';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { type PushContext, type PushedRow, textField } from './batch.ts';
import { readProductWithHeads } from './product-heads.ts';

export interface RuleRefusal {
  readonly code: SyncErrorCode;
  /** The sentence for the user. */
  readonly message: string;
  readonly field?: string | undefined;
  readonly context?: SyncRecord | undefined;
}

interface RefusedRow {
  readonly row: PushedRow;
  /** Called when the push is undone, so that the conflict tells what is really stored. */
  readonly describe: () => SyncConflict;
}

/** Collects which rows of a push are refused or skipped. */
export class Verdict {
  readonly replays: IdempotentReplay[] = [];
  private readonly context: PushContext;
  private readonly refused = new Map<PushedRow, RefusedRow>();
  private readonly settled = new Set<PushedRow>();
  /** The bills and products whose head is refused. Their other rows are not reported. */
  private readonly refusedHeads = new Set<string>();
  private readonly productsBySku: ReadonlyMap<string, string>;

  constructor(context: PushContext, batch: readonly PushedRow[]) {
    this.context = context;
    const skus = batch.filter(({ table }) => table === 'product_skus');
    this.productsBySku = new Map(
      skus.map((sku) => [textField(sku, 'businessId'), textField(sku, 'productBusinessId')]),
    );
  }

  get isAccepted(): boolean {
    return this.refused.size === 0;
  }

  /** Whether there is still something to judge or to store about the row. */
  isOpen(row: PushedRow): boolean {
    return !this.settled.has(row) && !this.refused.has(row) && !this.belongsToRefusedHead(row);
  }

  /** Passes over a row that repeats a stored one. */
  skip(row: PushedRow, replay?: IdempotentReplay): void {
    this.settled.add(row);
    if (replay) this.replays.push(replay);
  }

  isSkipped(row: PushedRow): boolean {
    return this.settled.has(row);
  }

  /** Refuses a row. Only its first refusal counts. */
  refuse(row: PushedRow, describe: () => SyncConflict): void {
    if (!this.isOpen(row)) return;
    this.refused.set(row, { row, describe });
    const head = headKeyOf(row);
    if (head) this.refusedHeads.add(head);
  }

  reject(row: PushedRow, refusal: RuleRefusal): void {
    this.refuse(row, () => this.describeRejection(row, refusal));
  }

  conflicts(): SyncConflict[] {
    return [...this.refused.values()]
      .filter(({ row }) => !this.belongsToRefusedHead(row, headKeyOf(row)))
      .map(({ describe }) => describe());
  }

  private describeRejection(row: PushedRow, refusal: RuleRefusal): SyncConflict {
    const { table, id, operation, record, sent } = row;
    const serverRecord = operation === 'create' ? undefined : this.serverRecordOf(row);
    return buildRejectedMutationConflict({
      table,
      recordId: id,
      operation,
      ...refusal,
      entityKeyValue: entityKeyValueOf(table, record),
      localRecord: sent,
      ...(serverRecord && { serverRecord }),
    });
  }

  /** The row as it stands here, which the client needs to take its change back. */
  private serverRecordOf({ table, id }: PushedRow): SyncRecord | undefined {
    const { backend, tenantId } = this.context;
    const record = backend.rows.get(table, tenantId, id);
    return record && table === 'products' ? readProductWithHeads(backend.rows, tenantId, record) : record;
  }

  private belongsToRefusedHead(row: PushedRow, ownKey?: string): boolean {
    const isOfOther = (key: string) => key !== ownKey && this.refusedHeads.has(key);
    return this.refusedHeads.size > 0 && this.headKeysOf(row).some(isOfOther);
  }

  private headKeysOf(row: PushedRow): string[] {
    const { table, record } = row;
    const sku = table === 'product_skus' ? '' : textField(row, 'skuBusinessId');
    const products = [
      readProductAggregateBusinessId(table, record),
      this.productsBySku.get(sku) ?? '',
      textField(row, 'referenceNo'),
    ];
    // A sold line belongs to its bill, and not to the product.
    const ofProducts = isProductAggregateTable(table) || isOpeningStock(row) ? products : [];
    return [...billNosOf(row).map(billKey), ...ofProducts.filter(Boolean).map(productKey)];
  }
}

const billKey = (billNo: string) => `bill ${billNo}`;
const productKey = (businessId: string) => `product ${businessId}`;

function headKeyOf(row: PushedRow): string | undefined {
  if (isDocumentEventSourcedHeaderTable(row.table) || isStandaloneMoney(row)) {
    return billNosOf(row).map(billKey)[0];
  }
  // The refusal of a change to a known product says nothing about its other rows.
  const isNewProduct = row.table === 'products' && row.operation === 'create';
  return isNewProduct ? productKey(textField(row, 'businessId')) : undefined;
}

/** Whether money was entered by itself, and not with a document. */
export function isStandaloneMoney({ table, record }: Pick<PushedRow, 'table' | 'record'>): boolean {
  const { MANUAL_RECEIPT, MANUAL_PAYMENT } = REFERENCE_TYPES;
  if (table === 'expenses') return Number(record.amount) > 0;
  return (
    (table === 'receipts' && record.referenceType === MANUAL_RECEIPT) ||
    (table === 'payments' && record.referenceType === MANUAL_PAYMENT)
  );
}

function isOpeningStock(row: PushedRow): boolean {
  return row.table === 'stock_movements' && textField(row, 'referenceType') === 'product_init';
}

/** The documents that a row is part of or belongs to, by their own numbers. */
function billNosOf(row: PushedRow): string[] {
  const references = parseCommaSeparatedBillNos(textField(row, 'referenceNo'));
  const named = ['billNo', 'orderBillNo', 'sourceBillNo'].map((field) => textField(row, field));
  return [...named, ...references]
    .filter(Boolean)
    .map((billNo) => normalizeEffectReferenceNo('partner_ar_flows', billNo));
}

export function entityKeyValueOf(table: string, record: SyncRecord): string | undefined {
  const field = getEntityKeyFieldForTable(table);
  if (!field) return undefined;
  return field === 'bill_no' ? String(record.billNo ?? '') : readProductAggregateBusinessId(table, record);
}
