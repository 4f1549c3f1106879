import type { Database, RowOf } from '@marwinto/object-store';
import type { CatalogScope } from '@marwinto/shared/bridge';
import { generateBillNo } from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import {
  addQuantities,
  quantitiesEqual,
  safeAdd,
  safeSubtract,
  subtractQuantities,
  sumLineAmounts,
} from '@marwinto/shared/money';
import { ReportDataError } from '@marwinto/shared/reports';
import { STORED_VALUE_METHOD } from '@marwinto/shared/retail';
import {
  quoteRetailReturn,
  type RetailReturnQuotePart,
  returnUnitPriceFromNetAmount,
  shouldEnforceRetailReturnRefundPolicy,
} from '@marwinto/shared/returns';
import { createSingleSkuState } from '@marwinto/shared/sku';
import {
  findLatestHeaderByBillNo,
  listLatestDetailsByBillNo,
  SalesOrder,
  SalesOrderDetail,
  ValidationError,
} from '../database/index.ts';
import { fetchLatestSkuRecordsByBusinessIds } from '../documents/index.ts';
import {
  fetchProductPackContextsBatch,
  isCancelledRow,
  loadDocumentSettlementFacts,
} from '../reads/index.ts';
import {
  type ExchangeRow,
  loadActiveLinkedSalesExchanges,
  type RetailReturnSource,
  readRetailReturnSource,
  type SalesOrderItem,
  type SoldLine,
} from '../sales/index.ts';
import { confirmedRetailMode, wasRetailEverEnabled } from '../trading/index.ts';
import type { SalesExchangeCreateParams } from './create-input.ts';
import type { SalesExchangeService } from './service.ts';

export type CashReturnScope = Pick<CatalogScope, 'tenantId' | 'shopId' | 'userId' | 'permissions'>;

/** An exchange that has no number yet. */
export type PreparedExchange = Omit<SalesExchangeCreateParams, 'billNo'>;

export interface CashReturnPreparation {
  /** Absent when the goods can't come back this way. */
  readonly input?: PreparedExchange;
  /** How much of the sale can still be returned. */
  readonly remaining: number;
  /** The exchanges that have taken back goods of the sale. */
  readonly linked: readonly ExchangeRow[];
}

/** Prepares to take back some pieces of a sale, or all that is left of it, for the money that was paid for them. */
export function prepareCashReturn(
  database: Database,
  scope: CashReturnScope,
  billNo: string,
  quantity?: number,
): CashReturnPreparation {
  const { tenantId, shopId } = scope;
  const order = findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo });
  if (order?.shop_id !== shopId) throw new ValidationError('本门店未找到该销售单');
  const linked = loadActiveLinkedSalesExchanges(database, { tenantId, billNo });
  const source = isCancelledRow(order) ? undefined : readSource(database, order);
  const open = source ? returnableLines(source) : [];
  const remaining = addQuantities(...open.map((line) => line.quantity));
  const chosen = chooseLines(open, remaining, quantity);
  if (!source || chosen.length === 0) return { remaining, linked };

  const returnItems = toReturnItems(database, order, quoteRetailReturn(source, chosen));
  const returnTotalAmount = sumLineAmounts(returnItems);
  return {
    input: {
      tenantId,
      shopId,
      operatedBy: scope.userId,
      permissions: scope.permissions,
      customerId: order.customer_id,
      customerName: order.customer_name ?? undefined,
      originalOrderId: order.id,
      returnItems,
      returnTotalAmount,
      outTotalAmount: 0,
      netAmount: -returnTotalAmount,
      totalQuantity: addQuantities(...returnItems.map((item) => item.quantity)),
      ...refundOf(database, order, { source, linked, amount: returnTotalAmount }),
    },
    remaining,
    linked,
  };
}

function readSource(database: Database, order: RowOf<SalesOrder>): RetailReturnSource | undefined {
  try {
    return readRetailReturnSource(database, order.tenant_id, order.shop_id, order.id);
  } catch (error) {
    // Nobody can say what goods are worth whose sale doesn't add up.
    if (error instanceof ReportDataError) return undefined;
    throw error;
  }
}

interface ChosenLine {
  readonly originalDetailId?: string;
  readonly skuBusinessId: string;
  readonly colorName: string | null | undefined;
  readonly sizeName: string | null | undefined;
  readonly quantity: number;
}

function returnableLines({ lines }: RetailReturnSource): ChosenLine[] {
  return lines
    .map(({ original, usedQty }) => ({
      originalDetailId: original.id,
      skuBusinessId: original.skuBusinessId,
      colorName: original.colorName,
      sizeName: original.sizeName,
      quantity: subtractQuantities(original.quantity, usedQty),
    }))
    .filter(({ quantity }) => quantity > 0);
}

/** A number of pieces says which goods are meant only where all are the same. */
function chooseLines(
  open: readonly ChosenLine[],
  remaining: number,
  quantity = remaining,
): readonly ChosenLine[] {
  if (quantitiesEqual(quantity, remaining)) return open;
  const [first] = open;
  if (!first || !(quantity > 0 && quantity < remaining)) return [];
  const isSame = (line: ChosenLine) =>
    line.skuBusinessId === first.skuBusinessId &&
    line.colorName === first.colorName &&
    line.sizeName === first.sizeName;
  if (!open.every(isSame)) return [];
  const { skuBusinessId, colorName, sizeName } = first;
  return [{ skuBusinessId, colorName, sizeName, quantity }];
}

type PricedItem = SalesOrderItem & { readonly unitPrice: number };

function toReturnItems(
  database: Database,
  { tenant_id: tenantId, bill_no: billNo }: RowOf<SalesOrder>,
  parts: readonly RetailReturnQuotePart<unknown, SoldLine>[],
): PricedItem[] {
  assertStillInCatalogue(
    database,
    tenantId,
    parts.map(({ original }) => original),
  );
  const soldLines = listLatestDetailsByBillNo(database, SalesOrderDetail, { tenantId, billNo });
  const currentIds = new Map(soldLines.map((line) => [line.line_business_id, line.id]));
  const productIds = parts.map(({ original }) => original.productBusinessId);
  const products = fetchProductPackContextsBatch(database, tenantId, productIds);
  return parts.map(({ original, quantity, amount }) => ({
    productBusinessId: original.productBusinessId,
    productCode: original.productCode,
    skuBusinessId: original.skuBusinessId,
    // Whatever the product is, these pieces are of one SKU.
    specMode: 'single',
    skuState: createSingleSkuState(original.skuBusinessId),
    colorName: original.colorName,
    sizeName: original.sizeName,
    originalDetailId: currentIds.get(original.lineBusinessId),
    quantity,
    unitPrice: returnUnitPriceFromNetAmount(amount, quantity) ?? 0,
    isPackPrice: original.isPackPrice,
    packRatio: original.packRatio,
    packUnitName: original.packUnitName,
    measureUnit: products.get(original.productBusinessId ?? '')?.measureUnit,
  }));
}

/** Only a void can put goods back whose product was deleted. */
function assertStillInCatalogue(database: Database, tenantId: string, sold: readonly SoldLine[]): void {
  const skuIds = sold.map(({ skuBusinessId }) => skuBusinessId);
  const skus = fetchLatestSkuRecordsByBusinessIds(database, tenantId, skuIds);
  const known = new Set(skus.map((sku) => sku.business_id));
  const gone = sold.find(({ skuBusinessId }) => !known.has(skuBusinessId));
  if (gone) throw new ValidationError(`商品「${gone.productCode}」已删除，不能退货；整单退回请作废原单`);
}

/** The money that goes out, and how. What isn't paid out is credited to the customer. */
function refundOf(
  database: Database,
  order: RowOf<SalesOrder>,
  {
    source,
    linked,
    amount,
  }: {
    readonly source: RetailReturnSource;
    readonly linked: readonly ExchangeRow[];
    readonly amount: number;
  },
): Pick<PreparedExchange, 'paidAmount' | 'paymentMethod'> {
  const { tenant_id: tenantId } = order;
  const isPrescribed = shouldEnforceRetailReturnRefundPolicy({
    retailEnabled: confirmedRetailMode(tenantId),
    retailEverEnabled: wasRetailEverEnabled(tenantId),
    originalOrderMethod: source.method,
    netAmount: -amount,
  });
  const available = refundableMoneyOf(database, order, linked);
  // Goods that were given away need no way back for their money.
  if (isPrescribed && amount > 0) {
    // Stored value buys goods, so nobody gets it for what he still owes.
    if (!source.method && amount > available) {
      throw new ValidationError('原单尚未付清，零售模式下不能退款，请作废原单后重新开单');
    }
    return { paidAmount: -amount, paymentMethod: source.method ?? STORED_VALUE_METHOD };
  }
  return { paidAmount: -Math.min(amount, available), paymentMethod: DEFAULT_PAYMENT_METHOD };
}

/** What was paid for a sale and hasn't been refunded yet. */
function refundableMoneyOf(
  database: Database,
  order: RowOf<SalesOrder>,
  linked: readonly ExchangeRow[],
): number {
  const facts = loadDocumentSettlementFacts({
    database,
    table: 'sales_orders',
    tenantId: order.tenant_id,
    header: order,
    includeEmbeddedCash: false,
  });
  const received = safeSubtract(facts.settled, facts.linkedReturnCredit);
  const refunded = safeAdd(...linked.map((exchange) => Math.max(0, -exchange.paid_amount)));
  return Math.max(0, safeSubtract(received, refunded));
}

type ExchangeDesk = Pick<SalesExchangeService, 'create'>;

/** Without an expected remainder the whole sale is returned, which works once. */
export function submitCashReturn(
  service: ExchangeDesk,
  { input, remaining, linked }: CashReturnPreparation,
  expectedRemaining?: number,
) {
  if (expectedRemaining !== undefined && expectedRemaining !== remaining) {
    throw new ValidationError('剩余可退数量已变更，请重新核对');
  }
  if (!input || (expectedRemaining === undefined && linked.length > 0)) {
    throw new ValidationError('该原单当前不能整单退货，请重新查询');
  }
  return createPreparedExchange(service, input);
}

export function createPreparedExchange(service: ExchangeDesk, input: PreparedExchange) {
  return service.create({ ...input, billNo: generateBillNo('EX') });
}
