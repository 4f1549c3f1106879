import { generateId } from '@marwinto/object-store';
import { resolveBillDateAtSubmit } from '@marwinto/shared/calendar';
import { validateSalesExchangeSettlementPolicy } from '@marwinto/shared/checks';
import { DOCUMENT_PARTNER_LINKS } from '@marwinto/shared/documents';
import { getAllocatableSalesExchangeReturnCredit } from '@marwinto/shared/finance';
import { compileExchangeLedger, type LedgerDetailRow } from '@marwinto/shared/ledger';
import { safeAdd, safeSubtract, sumLineAmounts } from '@marwinto/shared/money';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import {
  authorizeRequiredUserSyncWrite,
  type DbTransaction,
  type OfflineWritePermit,
  type SalesExchange,
} from '../database/index.ts';
import { assertActivePartner } from '../documents/index.ts';
import { applyCompiledLedgerToWdb, readCustomerReturnCreditAllocations } from '../finance/index.ts';
import { requireLinkedSalesReturnSource } from '../return-sources/index.ts';
import type { LocalTradeDependencies } from '../sales/index.ts';
import type { MaterializedItem } from '../sku-materialisation/index.ts';
import type { SalesExchangeCreateParams } from './create-input.ts';
import {
  salesExchangeEvents,
  salesExchangeOutDetailEvents,
  salesExchangeReturnDetailEvents,
} from './event-fields.ts';
import { buildLocalExchangeOutLedgerItems, buildLocalExchangeReturnLedgerItems } from './ledger-items.ts';
import { validateLinkedOriginalExchangeReturn } from './linked-return.ts';

export interface LocalExchange {
  readonly params: SalesExchangeCreateParams;
  readonly permit: OfflineWritePermit;
  /** Throws when the number is taken. When absent, the number isn't checked. */
  readonly assertBillNoIsFree?: (() => void) | undefined;
}

/** Stores an exchange with its goods and its money in one write, and answers its header. */
export function executeLocalExchangeCreate(
  dependencies: LocalTradeDependencies,
  exchange: LocalExchange,
): Promise<SalesExchange> {
  const { database, write } = dependencies;
  const { params, permit } = exchange;
  const { tenantId, shopId, operatedBy: userId, permissions = [] } = params;
  return write(database, {
    authority: authorizeRequiredUserSyncWrite(permit, { tenantId, shopId, userId, permissions }),
    read: (transaction) => compileExchange(dependencies, exchange, transaction),
    writeSync: (compiled, transaction) => writeExchange(dependencies, params, compiled, transaction),
  });
}

interface CompiledExchange {
  readonly billDate: Date;
  /** The latest version of the sale that the goods come from. */
  readonly originalOrderId: string | undefined;
  readonly ledger: ReturnType<typeof compileExchangeLedger>;
}

async function compileExchange(
  { database, skuMaterializer, costPolicy }: LocalTradeDependencies,
  { params, assertBillNoIsFree }: LocalExchange,
  tx: DbTransaction,
): Promise<CompiledExchange> {
  assertBillNoIsFree?.();
  const { tenantId, shopId, billNo, customerId, customerName } = params;
  const { discountAmount = 0, paidAmount = 0 } = params;
  const customer = assertActivePartner({
    database,
    tenantId,
    link: DOCUMENT_PARTNER_LINKS.sales_exchanges,
    partnerId: customerId,
    partnerName: customerName,
  });
  const originalOrder = params.originalOrderId
    ? requireLinkedSalesReturnSource(database, tenantId, params.originalOrderId)
    : undefined;
  const context = { tenantId, shopId, tx };
  const { items: returnItems } = await skuMaterializer.ensureSkuEntities(params.returnItems, {
    ...context,
    scene: 'salesExchangeReturn',
  });
  const { items: outItems } = await skuMaterializer.ensureSkuEntities(params.exchangeItems ?? [], {
    ...context,
    scene: 'salesExchangeOut',
  });
  const findSoldLine = originalOrder
    ? validateLinkedOriginalExchangeReturn({ ...params, database, originalOrder, returnItems })
    : () => undefined;

  const netAmount = safeSubtract(
    sumLineAmounts(outItems),
    safeAdd(sumLineAmounts(returnItems), discountAmount),
  );
  const walkIn = isDefaultCustomerByRecord(customer);
  validateSalesExchangeSettlementPolicy({ netAmount, paidAmount, isWalkInRetail: walkIn });
  const returnCredit = readCustomerReturnCreditAllocations({
    database,
    tenantId,
    shopId,
    customerId,
    sourceBillNo: billNo,
    creditAmount: getAllocatableSalesExchangeReturnCredit({ netAmount, paidAmount, isCancelled: false }),
    preferredOrderBillNo: originalOrder?.bill_no,
    excludeBillNo: billNo,
  });

  const costs = costPolicy.getBatchPreciseCosts({
    tenantId,
    shopId,
    skuBusinessIds: skusOf([...returnItems, ...outItems]),
  });
  const billDate = resolveBillDateAtSubmit(params.billDate);
  const ledger = compileExchangeLedger({
    tenantId,
    shopId,
    operatedBy: params.operatedBy,
    billNo,
    billDate,
    customerId,
    customerName: customerName ?? customer.name,
    walkIn,
    paymentMethod: params.paymentMethod,
    paidAmount,
    discountAmount,
    remark: params.remark,
    returnItems: buildLocalExchangeReturnLedgerItems(returnItems, costs, findSoldLine),
    outItems: buildLocalExchangeOutLedgerItems(outItems, costs),
    hasOriginalOrder: originalOrder !== undefined,
    returnCreditAllocations: returnCredit.map(({ orderTable, orderBillNo, step }) => ({
      orderTable,
      orderBillNo,
      allocatedAmount: step.amount,
    })),
    // The server books all exchanges that move points or stored value, so none are booked here.
    retailEnabled: false,
    storedValueEverEnabled: false,
    storedValueBalance: 0,
    pointsRefunded: 0,
    pointsClawback: 0,
    pointsEarned: 0,
  });
  return { billDate, originalOrderId: originalOrder?.id, ledger };
}

function skusOf(items: readonly MaterializedItem[]): string[] {
  return items.map(({ skuBusinessId }) => skuBusinessId);
}

function writeExchange(
  { database, eventStore }: LocalTradeDependencies,
  params: SalesExchangeCreateParams,
  { billDate, originalOrderId, ledger }: CompiledExchange,
  transaction: DbTransaction,
): SalesExchange {
  const { totals } = ledger;
  const [exchange] = salesExchangeEvents.prepareEvent(eventStore, {
    tenantId: params.tenantId,
    shopId: params.shopId,
    billNo: params.billNo,
    sequence: 1,
    eventType: 'created',
    eventId: generateId(),
    billDate,
    status: 'confirmed',
    returnTotalAmount: totals.totalReturnAmount,
    outTotalAmount: totals.totalOutAmount,
    netAmount: totals.netAmount,
    discountAmount: totals.discountAmount,
    paidAmount: totals.paidAmount,
    totalQuantity: totals.totalQuantity,
    paymentMethod: ledger.paymentMethod,
    customerId: params.customerId,
    customerName: params.customerName,
    originalOrderId,
    remark: params.remark,
    operatedBy: params.operatedBy,
    createdBy: params.operatedBy,
  });
  transaction.add(
    exchange,
    salesExchangeReturnDetailEvents.prepareEvents(
      eventStore,
      buildSalesExchangeDetailEventsFromRows(ledger.returnDetails, exchange),
    ),
    salesExchangeOutDetailEvents.prepareEvents(
      eventStore,
      buildSalesExchangeDetailEventsFromRows(ledger.outDetails, exchange),
    ),
    applyCompiledLedgerToWdb(database, ledger, { operatedAt: new Date(), operationId: generateId() }),
  );
  return exchange;
}

/** The first versions of an exchange's lines. */
function buildSalesExchangeDetailEventsFromRows(
  rows: readonly LedgerDetailRow[],
  { id, tenantId, shopId, billNo }: SalesExchange,
) {
  return rows.map(
    (row) =>
      ({
        tenantId,
        shopId,
        billNo,
        exchangeId: id,
        lineBusinessId: generateId(),
        sequence: row.lineIndex,
        sortOrder: row.sortOrder,
        eventType: 'created',
        eventId: generateId(),
        skuBusinessId: row.skuBusinessId,
        productBusinessId: row.productBusinessId,
        productCode: row.productCode,
        sku: row.sku,
        colorName: row.colorName,
        sizeName: row.sizeName,
        quantity: row.quantity,
        unitPrice: row.unitPrice,
        amount: row.amount,
        unitCostSnapshot: row.unitCost,
        totalCost: row.totalCost,
        isPackPrice: row.isPackPrice,
        packRatio: row.packRatio ?? null,
        packUnitName: row.packUnitName ?? null,
        originalDetailId: row.originalDetailId ?? null,
      }) as const,
  );
}
