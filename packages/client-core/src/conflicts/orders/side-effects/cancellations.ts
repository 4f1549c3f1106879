import type { Database, Model } from '@marwinto/object-store';
import {
  getDocumentCancelSideEffectReferenceTypes,
  TERMINAL_CANCEL_IDEMPOTENT_HEADER_TABLES,
} from '@marwinto/shared/tables';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { type DbMutationPlan, mergeDbMutationPlans, planDestroyCreatedRows } from '../../../sync/index.ts';
import { fetchUnsyncedRecords, textOf } from './records.ts';

const CANCEL_SIDE_EFFECT_TABLES = ['stock_movements', 'partner_ar_flows', 'receipts', 'payments'] as const;

export interface CancelSideEffectTarget {
  readonly table: (typeof CANCEL_SIDE_EFFECT_TABLES)[number];
  /** The reference types of the rows that the cancellation of a document writes. */
  readonly referenceTypes: readonly string[];
  readonly strategy: 'destroy_created' | 'exchange_cancel_ar_special';
}

/** The beginning of the remark of a flow that takes another back. */
const EXCHANGE_CANCEL_AR_REMARK_PREFIX = '[作废红冲]';

const CANCEL_SIDE_EFFECT_CONFIG_BY_HEADER: ReadonlyMap<string, readonly CancelSideEffectTarget[]> = new Map(
  Array.from(TERMINAL_CANCEL_IDEMPOTENT_HEADER_TABLES, (headerTable) => [
    headerTable,
    buildSideEffectTargetsForHeader(headerTable),
  ]),
);

function buildSideEffectTargetsForHeader(headerTable: string): readonly CancelSideEffectTarget[] {
  const typesByTable = getDocumentCancelSideEffectReferenceTypes(headerTable);
  return CANCEL_SIDE_EFFECT_TABLES.flatMap((table) => {
    const referenceTypes = typesByTable[table] ?? [];
    if (referenceTypes.length === 0) return [];
    const isSpecial = headerTable === 'sales_exchanges' && table === 'partner_ar_flows';
    return { table, referenceTypes, strategy: isSpecial ? 'exchange_cancel_ar_special' : 'destroy_created' };
  });
}

/** Goes by the remark too, because older versions gave such a flow the type of the one that it takes back. */
function isSalesExchangeCancelArFlow({ raw }: Model): boolean {
  switch (raw.reference_type) {
    case REFERENCE_TYPES.SALES_EXCHANGE_IN_CANCEL:
    case REFERENCE_TYPES.SALES_EXCHANGE_OUT_CANCEL:
      return true;
    case REFERENCE_TYPES.SALES_EXCHANGE_IN:
    case REFERENCE_TYPES.SALES_EXCHANGE_OUT:
      return textOf(raw.remark).includes(EXCHANGE_CANCEL_AR_REMARK_PREFIX);
    default:
      return false;
  }
}

/** Takes back the rows that the cancellation of one document has written here, and that the server doesn't have. */
export function planDestroyCreatedCancelSideEffects(
  database: Database,
  document: {
    readonly orderTable: string;
    readonly tenantId: string;
    readonly billNo: string;
    readonly errorPrefix: string;
  },
): DbMutationPlan {
  const { orderTable, tenantId, billNo, errorPrefix } = document;
  const targets = CANCEL_SIDE_EFFECT_CONFIG_BY_HEADER.get(orderTable) ?? [];
  const plans = targets.map((target) => {
    const named = fetchUnsyncedRecords(database, target.table, 'reference_no', billNo, tenantId);
    const written = named.filter((row) => isWrittenByCancellation(row, target));
    return planDestroyCreatedRows(written, `${orderTable}:${target.table}`, errorPrefix);
  });
  return mergeDbMutationPlans(...plans);
}

function isWrittenByCancellation(row: Model, { strategy, referenceTypes }: CancelSideEffectTarget): boolean {
  if (strategy === 'exchange_cancel_ar_special') return isSalesExchangeCancelArFlow(row);
  return referenceTypes.includes(textOf(row.raw.reference_type));
}
