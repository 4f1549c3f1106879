import type { Database } from '@marwinto/object-store';
import type { SettlementOrderTable } from '@marwinto/shared/finance';
import { ValidationError } from '../../database/index.ts';
import {
  documentAmountOf,
  fetchLiveHeads,
  isCancelledRow,
  loadDocumentSettlementFactsBatch,
  SETTLED_DOCUMENTS,
} from '../../reads/index.ts';
import type { LinkedOrder } from '../flow-builders/index.ts';

/** A document that the user chose to settle. */
export interface ChosenDocument {
  readonly billNo: string;
  readonly orderTable?: string | undefined;
}

interface PartnerScope {
  readonly database: Database;
  readonly tenantId: string;
  readonly shopId: string;
  readonly partnerId: string;
}

const LABELS = {
  sales_orders: '关联销售单',
  sales_exchanges: '关联销售换货单',
  purchase_orders: '关联进货单',
} as const satisfies Record<SettlementOrderTable, string>;

/** The chosen documents in their order, each once. All of them must still be open. */
export function resolveChosenDocuments(
  scope: PartnerScope,
  tables: readonly [SettlementOrderTable, ...SettlementOrderTable[]],
  chosen: readonly ChosenDocument[],
): LinkedOrder[] {
  const billNos = chosen.map(({ billNo }) => billNo);
  const open = new Map(tables.map((table) => [table, readOpen(scope, table, billNos)]));
  const distinct = new Map(chosen.map((document) => [document.billNo, document]));
  return [...distinct.values()].map(({ billNo, orderTable }) => {
    const table =
      tables.find((each) => each === orderTable) ??
      tables.find((each) => open.get(each)?.has(billNo)) ??
      tables[0];
    const order = open.get(table)?.get(billNo);
    if (!order) throw new ValidationError(`${LABELS[table]} ${billNo} 状态已变更，请重新查询`);
    return order;
  });
}

function readOpen(
  { database, tenantId, shopId, partnerId }: PartnerScope,
  table: SettlementOrderTable,
  billNos: readonly string[],
): Map<string, LinkedOrder> {
  const { kind, partnerColumn } = SETTLED_DOCUMENTS[table];
  const headers = fetchLiveHeads(database, table, tenantId, billNos).filter(
    (head) =>
      head.shop_id === shopId &&
      Reflect.get(head, partnerColumn) === partnerId &&
      head._status === 'synced' &&
      !isCancelledRow(head) &&
      documentAmountOf(head) > 0,
  );
  const facts = loadDocumentSettlementFactsBatch({
    database,
    table,
    tenantId,
    headers,
    includeEmbeddedCash: false,
  });
  return new Map(
    headers.flatMap((head) => {
      const unpaidAmount = facts.get(head.bill_no)?.unpaid ?? 0;
      const documentType = kind === 'purchase_order' ? undefined : kind;
      return unpaidAmount > 0
        ? [[head.bill_no, { orderId: head.id, billNo: head.bill_no, unpaidAmount, documentType }] as const]
        : [];
    }),
  );
}
