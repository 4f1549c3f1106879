import { type Database, eq } from '@marwinto/object-store';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { compileCancelExchangeLedger } from '@marwinto/shared/ledger';
import { buildPackDetailFieldsFromSnapshot } from '@marwinto/shared/pricing';
import { STORED_VALUE_METHOD } from '@marwinto/shared/retail';
import {
  authorizeCancelSyncWrite,
  type DbTransaction,
  type dbWriteTransaction,
  latestByTenant,
  type OfflineWritePermit,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  ValidationError,
} from '../database/index.ts';
import { type EventStore, prepareCancelledLines } from '../documents/index.ts';
import { applyCompiledLedgerToWdb } from '../finance/index.ts';
import { type LinkedCancelRollbackTarget, readLinkedCancelRollbackTargets } from '../reads/index.ts';
import type { TradeCancelParams } from '../sales/index.ts';
import { OnlineWriteRequiredError } from '../trading/index.ts';
import {
  salesExchangeEvents,
  salesExchangeOutDetailEvents,
  salesExchangeReturnDetailEvents,
} from './event-fields.ts';

interface Dependencies {
  readonly database: Database;
  readonly eventStore: EventStore;
}

interface StoredExchange {
  readonly head: SalesExchange;
  readonly returnLines: readonly SalesExchangeReturnDetail[];
  readonly outLines: readonly SalesExchangeOutDetail[];
  /** The amount that was paid with the exchange itself. Later receipts stay. */
  readonly paidAmount: number;
  /** The documents that the exchange's credit still settles. */
  readonly credited: readonly LinkedCancelRollbackTarget[];
}

/** Undoes all that an exchange has done to goods and money, in one write, and answers its cancelled version. */
export function executeLocalExchangeCancel(
  dependencies: Dependencies & { readonly write: typeof dbWriteTransaction },
  { params, permit }: { readonly params: TradeCancelParams; readonly permit: OfflineWritePermit },
): Promise<SalesExchange> {
  const { tenantId, cancelledBy, permissions = [] } = params;
  return dependencies.write(dependencies.database, {
    read: () => readExchange(dependencies, params),
    authority: ({ head }) =>
      authorizeCancelSyncWrite(permit, { tenantId, shopId: head.shopId, userId: cancelledBy, permissions }),
    writeSync: (stored, transaction) => writeCancellation(dependencies, params, stored, transaction),
  });
}

function readExchange(
  { database, eventStore }: Dependencies,
  { billNo, tenantId }: TradeCancelParams,
): StoredExchange {
  const head = eventStore.getLatestState(SalesExchange, billNo, tenantId);
  if (!head || isDocumentTerminalCancelled(head)) throw new ValidationError('换货单不可作废');
  if (head.paymentMethod === STORED_VALUE_METHOD) throw new OnlineWriteRequiredError('exchange.cancel');

  const ofExchange = [eq('bill_no', billNo), eq('shop_id', head.shopId)] as const;
  const returnLines = latestByTenant(database, SalesExchangeReturnDetail, tenantId, ...ofExchange).models();
  const outLines = latestByTenant(database, SalesExchangeOutDetail, tenantId, ...ofExchange).models();
  assertEventIds('return', returnLines);
  assertEventIds('out', outLines);
  const versions = eventStore.getEventHistory(SalesExchange, billNo, tenantId);
  const source = { database, tenantId, direction: 'receipt', sourceBillNo: billNo } as const;
  return {
    head,
    returnLines,
    outLines,
    paidAmount: versions.find((version) => version.event_type === 'created')?.paid_amount ?? 0,
    credited: head.netAmount < 0 ? readLinkedCancelRollbackTargets(source) : [],
  };
}

/** A version without its predecessor's event id would belong to no chain. */
function assertEventIds(side: 'return' | 'out', lines: readonly ExchangeLine[]): void {
  if (lines.every(({ eventId }) => eventId)) return;
  throw new Error(`[SalesExchangeService] ${side} detail cancel requires eventId`);
}

function writeCancellation(
  { database, eventStore }: Dependencies,
  { cancelledBy, reason = '' }: TradeCancelParams,
  stored: StoredExchange,
  transaction: DbTransaction,
): SalesExchange {
  const { head, returnLines, outLines } = stored;
  const cancelledAt = new Date();
  const ledger = compileCancellation(stored, { cancelledBy, cancelledAt });
  const headerOps = salesExchangeEvents.prepareCancel(eventStore, head, {
    operatedBy: cancelledBy,
    reason,
    cancelledAt,
  });
  const [cancelled] = headerOps;
  const parent = { exchangeId: cancelled.id };
  const returned = prepareCancelledLines(salesExchangeReturnDetailEvents, eventStore, returnLines, parent);
  const out = prepareCancelledLines(salesExchangeOutDetailEvents, eventStore, outLines, parent);
  transaction.add(
    headerOps,
    returned.cancelOps,
    returned.deactivateOps,
    out.cancelOps,
    out.deactivateOps,
    applyCompiledLedgerToWdb(database, ledger, { operatedAt: cancelledAt, occurredAt: cancelledAt }),
  );
  return cancelled;
}

type ExchangeLine = SalesExchangeReturnDetail | SalesExchangeOutDetail;

function compileCancellation(
  { head, returnLines, outLines, paidAmount, credited }: StoredExchange,
  cancellation: { readonly cancelledBy: string; readonly cancelledAt: Date },
) {
  const { billNo, customerId } = head;
  if (!customerId) throw new Error(`Sales exchange ${billNo} is missing customerId`);
  return compileCancelExchangeLedger({
    ...cancellation,
    tenantId: head.tenantId,
    shopId: head.shopId,
    billNo,
    customerId,
    customerName: head.customerName ?? '',
    netAmount: head.netAmount,
    paidAmount,
    paymentMethod: head.paymentMethod,
    storedValueBalance: 0,
    receiptRemark: `换货单作废红冲 (单号：${billNo})`,
    returnDetails: returnLines.map(toMovedLine),
    outDetails: outLines.map(toMovedLine),
    returnCreditDeallocations: credited.map(({ orderTable, orderBillNo, netAmount }) => ({
      orderTable,
      orderBillNo,
      allocatedAmount: netAmount,
    })),
  });
}

function toMovedLine(line: ExchangeLine) {
  return {
    skuBusinessId: line.skuBusinessId,
    sku: line.sku,
    quantity: line.quantity,
    totalCost: line.totalCost,
    ...buildPackDetailFieldsFromSnapshot(line),
  };
}
