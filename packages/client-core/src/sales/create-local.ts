import { type Database, generateId } from '@marwinto/object-store';
import { resolveBillDateAtSubmit } from '@marwinto/shared/calendar';
import { DOCUMENT_PARTNER_LINKS } from '@marwinto/shared/documents';
import type { CustomerAssetType } from '@marwinto/shared/finance';
import { compileSaleLedger, type LedgerDetailRow } from '@marwinto/shared/ledger';
import { STORED_VALUE_METHOD } from '@marwinto/shared/retail';
import type { RetailPointsSettings } from '@marwinto/shared/server-api';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import type { StockWriteCostPolicyService } from '../cost/index.ts';
import {
  authorizeRequiredUserSyncWrite,
  type DbTransaction,
  type DbWriteSpec,
  type dbWriteTransaction,
  type OfflineWritePermit,
  type SalesOrder,
  ValidationError,
} from '../database/index.ts';
import { assertActivePartner, type EventStore } from '../documents/index.ts';
import { applyCompiledLedgerToWdb } from '../finance/index.ts';
import { queryCustomerAssetBalance } from '../reads/index.ts';
import type { SkuMaterializer } from '../sku-materialisation/index.ts';
import type { SalesOrderCreateInput } from './create-input.ts';
import { salesOrderDetailEvents, salesOrderEvents } from './event-fields.ts';
import { buildLedgerLineItem } from './ledger-line.ts';
import { executeSalesDraftCatalogOps, type SalesDraftCatalogPlan } from './new-product-drafts/index.ts';

/** How the tenant settles and what points are worth, as confirmed by the server. */
export interface SaleTerms {
  readonly retail: boolean;
  readonly pointsSettings: RetailPointsSettings;
  /** Points count only while retail settlement is on. */
  readonly effectivePointsEnabled: boolean;
}

/** Gets the prepared rows of a sale that the server is to store, in place of the database. */
export type SaleCapture = NonNullable<DbWriteSpec<SalesOrder>['captureForRemoteCommit']>;

/** The services that storing a sale or an exchange on this device uses. */
export interface LocalTradeDependencies {
  readonly database: Database;
  readonly eventStore: EventStore;
  readonly skuMaterializer: Pick<SkuMaterializer, 'ensureSkuEntities'>;
  readonly costPolicy: Pick<StockWriteCostPolicyService, 'getBatchPreciseCosts'>;
  readonly write: typeof dbWriteTransaction;
}

export interface LocalSale {
  readonly params: SalesOrderCreateInput;
  readonly permit: OfflineWritePermit;
  readonly terms: SaleTerms;
  /** The products that the sale creates. */
  readonly newProducts: SalesDraftCatalogPlan;
  /** Throws when the number is taken. When absent, the number isn't checked. */
  readonly assertBillNoIsFree?: (() => void) | undefined;
  readonly captureForRemoteCommit?: SaleCapture | undefined;
}

/** Stores a sale with its goods and its money in one write, or has its rows captured, and answers its header. */
export function executeLocalSaleCreate(
  dependencies: LocalTradeDependencies,
  sale: LocalSale,
): Promise<SalesOrder> {
  const { database, write } = dependencies;
  const { params, permit, captureForRemoteCommit } = sale;
  const { tenantId, shopId, operatedBy: userId, permissions = [] } = params;
  return write(database, {
    authority: authorizeRequiredUserSyncWrite(permit, { tenantId, shopId, userId, permissions }),
    captureForRemoteCommit,
    read: (transaction) => compileSale(dependencies, sale, transaction),
    writeSync: (compiled, transaction) => writeSale(dependencies, params, compiled, transaction),
  });
}

interface CompiledSale {
  readonly billDate: Date;
  readonly ledger: ReturnType<typeof compileSaleLedger>;
}

async function compileSale(
  { database, skuMaterializer, costPolicy }: LocalTradeDependencies,
  { params, terms, newProducts, assertBillNoIsFree, captureForRemoteCommit }: LocalSale,
  tx: DbTransaction,
): Promise<CompiledSale> {
  assertBillNoIsFree?.();
  const { tenantId, shopId, customerId, customerName, paymentMethod = '', pointsUsed = 0 } = params;
  const customer = assertActivePartner({
    database,
    tenantId,
    link: DOCUMENT_PARTNER_LINKS.sales_orders,
    partnerId: customerId,
    partnerName: customerName,
  });
  const origin = { ...params, originBillNo: params.billNo };
  const { items } = await skuMaterializer.ensureSkuEntities(params.items, {
    tenantId,
    shopId,
    scene: 'sales',
    tx,
    ...executeSalesDraftCatalogOps(database, newProducts, origin, tx),
  });

  // The balance is the sum of all flows of the customer, so it is only read for a sale that draws on it.
  const balanceOf = (assetType: CustomerAssetType) =>
    queryCustomerAssetBalance(database, tenantId, shopId, customerId, assetType);
  const skuBusinessIds = items.map((item) => item.skuBusinessId);
  const costs = costPolicy.getBatchPreciseCosts({ tenantId, shopId, skuBusinessIds });
  const billDate = resolveBillDateAtSubmit(params.billDate);

  const ledger = compileSaleLedger({
    ...params,
    ...terms,
    retailEnabled: terms.retail,
    billDate,
    customerName: customerName ?? customer.name,
    walkIn: isDefaultCustomerByRecord(customer),
    paymentMethod,
    items: items.map((item) => buildLedgerLineItem(item, costs.get(item.skuBusinessId))),
    storedValueBalance: paymentMethod === STORED_VALUE_METHOD ? balanceOf('stored_value') : 0,
    availablePointsBefore: pointsUsed > 0 ? balanceOf('points') : 0,
    requestedPointsUsed: pointsUsed,
    requestedPointsDiscount: params.pointsDiscountAmount,
  });
  const { totals } = ledger;
  // The routing estimated the points before the lines were priced, so a sale can turn out to have some after all.
  if (!captureForRemoteCommit && (totals.pointsUsed > 0 || totals.pointsEarned > 0)) {
    throw new ValidationError('积分订单须通过联机收银提交');
  }
  return { billDate, ledger };
}

function writeSale(
  { database, eventStore }: LocalTradeDependencies,
  params: SalesOrderCreateInput,
  { billDate, ledger }: CompiledSale,
  transaction: DbTransaction,
): SalesOrder {
  const { totals, status } = ledger;
  const operatedAt = new Date();
  const [order] = salesOrderEvents.prepareEvent(eventStore, {
    tenantId: params.tenantId,
    shopId: params.shopId,
    billNo: params.billNo,
    sequence: 1,
    eventType: 'created',
    eventId: generateId(),
    billDate,
    status,
    totalAmount: totals.totalAmount,
    totalQuantity: totals.totalQuantity,
    discountAmount: totals.discountAmount,
    pointsDiscountAmount: totals.pointsDiscountAmount,
    finalAmount: totals.finalAmount,
    paidAmount: totals.paidAmount,
    paymentType: params.paymentType,
    paymentMethod: params.paymentMethod,
    customerId: params.customerId,
    customerName: params.customerName,
    remark: params.remark,
    operatedBy: params.operatedBy,
    createdBy: params.operatedBy,
    originalOrderId: params.originalOrderId,
  });
  transaction.add(order);
  transaction.add(applyCompiledLedgerToWdb(database, ledger, { operatedAt }));
  const lines = ledger.details.map((detail) => lineVersionOf(order, detail));
  transaction.add(salesOrderDetailEvents.prepareEvents(eventStore, lines));
  return order;
}

function lineVersionOf({ id, tenantId, shopId, billNo }: SalesOrder, detail: LedgerDetailRow) {
  return {
    tenantId,
    shopId,
    billNo,
    orderId: id,
    lineBusinessId: generateId(),
    sequence: detail.lineIndex,
    sortOrder: detail.sortOrder,
    eventType: 'created',
    eventId: generateId(),
    skuBusinessId: detail.skuBusinessId,
    productBusinessId: detail.productBusinessId,
    productCode: detail.productCode,
    sku: detail.sku,
    colorName: detail.colorName,
    sizeName: detail.sizeName,
    quantity: detail.quantity,
    unitPrice: detail.unitPrice,
    amount: detail.amount,
    finalAmount: detail.finalAmount,
    unitCostSnapshot: detail.unitCost,
    totalCost: detail.totalCost,
    isPackPrice: detail.isPackPrice,
    packRatio: detail.packRatio ?? null,
    packUnitName: detail.packUnitName ?? null,
  } as const;
}
