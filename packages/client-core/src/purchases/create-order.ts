/*
 * Puts a whole purchase into a transaction that the caller owns. The goods are found or created
 * first, and the resulting items feed the steps after it: the supplier's prices, the order with
 * its lines, stock and money, and finally the catalogue prices if the intent allows them. Long
 * work is cut into pieces with pauses in between, so other code can run while the transaction is
 * still being filled.
 */
import { setImmediate } from 'node:timers/promises';
import { type Database, generateId, type Model } from '@marwinto/object-store';
import {
  calculatePurchaseTotals,
  DOCUMENT_PARTNER_LINKS,
  preparePurchaseOrderEventData,
} from '@marwinto/shared/documents';
import { lineAmountFromItem } from '@marwinto/shared/money';
import { buildPackDetailFieldsForProduct, isExplicitFiniteUnitPrice } from '@marwinto/shared/pricing';
import type { PurchasePricingConfig } from '@marwinto/shared/server-api';
import { REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import { type DbTransaction, forEachChunk, type PurchaseOrder } from '../database/index.ts';
import {
  assertActivePartner,
  buildDocumentLineSnapshotCore,
  type EventStore,
  prepareStockMovementOp,
} from '../documents/index.ts';
import type { MoneyFlowService } from '../finance/index.ts';
import type {
  PreparedProducts,
  ProductAggregate,
  ProductCategoryPolicyService,
  ProductCreationPipeline,
} from '../products/index.ts';
import { fetchProductsByBusinessIds } from '../reads/index.ts';
import type { CreateSkuPriceResolver, MaterializedItem } from '../sku-materialisation/index.ts';
import { purchaseOrderDetailEvents, purchaseOrderEvents } from './event-fields.ts';
import type { ProductCreationInput, PurchaseCreateIntent } from './new-product-drafts/index.ts';
import {
  preparePurchaseMasterDataWritebackOps,
  readPurchaseMasterDataWritebackContext,
  resolvePurchaseMaterializedLineRetailPrice,
  shouldRecalculatePurchaseRetailPrice,
  stampPurchaseWritebackLineRetailTargets,
} from './price-write-back/index.ts';
import type { PurchaseLine } from './purchase-line.ts';
import {
  buildSkuSupplierLinkUpsertOpsSync,
  buildSupplierLinkUpsertOpsSync,
  fetchLatestSkuSupplierLinksForUpsert,
  fetchLatestSupplierLinksForUpsert,
} from './supplier-links.ts';

/** The fields that a purchase and a return to the supplier have in common. */
export interface PurchaseDocumentParams {
  readonly tenantId: string;
  readonly shopId: string;
  readonly operatedBy: string;
  /**
   * Left out, it counts as an empty list when new products are created.
   */
  readonly permissions?: readonly string[] | undefined;
  readonly billNo: string;
  readonly supplierId: string;
  readonly supplierName: string;
  /** The business time; now when absent. The goods move now in any case. */
  readonly billDate?: Date | undefined;
  readonly remark?: string | undefined;
}

export interface PurchaseOrderParams extends PurchaseDocumentParams {
  readonly items: readonly PurchaseLine[];
  readonly discountAmount?: number | undefined;
  readonly finalAmount?: number | undefined;
  readonly paidAmount?: number | undefined;
  readonly paymentMethod?: string | undefined;
  /** Lets the purchase set the prices of its goods in the catalogue. */
  readonly purchasePricingConfig?: PurchasePricingConfig | undefined;
  /** The order that this one replaces. */
  readonly originalOrderId?: string | undefined;
}

export interface PurchaseOrderDependencies {
  readonly database: Database;
  readonly eventStore: EventStore;
  readonly money: Pick<MoneyFlowService, 'purchaseMoneyFlow'>;
  readonly products: Pick<ProductAggregate, 'ensureSkuEntities' | 'prepareSpuUpdate'>;
  readonly productCreation: Pick<ProductCreationPipeline, 'prepareWithoutSupplierLinks'>;
  readonly categoryPolicy: Pick<ProductCategoryPolicyService, 'getRequiredUncategorizedCategoryId'>;
}

/** This many lines are handled at a time, so that the counter goes on in between. */
const LINES_AT_ONCE = 10;

/**
 * The order as it was entered, together with what was decided before the transaction: whether
 * catalogue prices may change, and which products have to be created.
 */
export interface PurchasePlan {
  readonly params: PurchaseOrderParams;
  readonly intent: PurchaseCreateIntent;
  readonly newProducts: readonly ProductCreationInput[];
}

/** Adds the order with all that it brings into the catalogue, and answers its header. */
export async function addPurchase(
  dependencies: PurchaseOrderDependencies,
  plan: PurchasePlan,
  transaction: DbTransaction,
): Promise<PurchaseOrder> {
  // Has to come first, since the supplier links, order lines and stock movements are built from
  // the items that it answers.
  const items = await ensurePurchaseGoods(dependencies, plan, transaction);
  // Waiting for a promise that is already settled would not let timers and input or output have
  // their turn; setImmediate does.
  await setImmediate();
  addSupplierPrices(dependencies.database, plan.params, items, transaction);
  await setImmediate();
  const order = addOrder(dependencies, plan.params, items, transaction);
  await setImmediate();
  addCataloguePrices(dependencies, plan, items, transaction);
  return order;
}

/** Finds or creates the goods of a purchase. */
async function ensurePurchaseGoods(
  dependencies: PurchaseOrderDependencies,
  plan: PurchasePlan,
  tx: DbTransaction,
): Promise<readonly MaterializedItem[]> {
  const { database, products } = dependencies;
  const { params } = plan;
  const { tenantId, shopId, supplierId, supplierName } = params;
  const link = DOCUMENT_PARTNER_LINKS.purchase_orders;
  // Stands before the first addition to the transaction, so a refused supplier leaves nothing of
  // this purchase in it.
  assertActivePartner({ database, tenantId, link, partnerId: supplierId, partnerName: supplierName });

  // Drafts are prepared before the lines are looked up. Their products and SKUs are handed over in
  // the context, so a line for a new product can be matched without finding it in the database.
  const created = createDraftProducts(dependencies, plan, tx);
  const context = {
    tenantId,
    shopId,
    scene: 'purchase',
    tx,
    preparedProducts: created?.products,
    preparedSkus: created?.skus,
    resolveCreateSkuPrices: buildPurchaseCreateSkuPriceResolver(database, params, created),
  } as const;
  const items: MaterializedItem[] = [];
  // An order of 25 lines is handled as 10, 10 and 5. The items are collected in the order in which
  // the chunks finish, and their place in the list later becomes the line number.
  await forEachChunk(params.items, LINES_AT_ONCE, async (lines) => {
    await setImmediate();
    const found = await products.ensureSkuEntities(lines, context);
    items.push(...found.items);
  });
  return items;
}

function createDraftProducts(
  { categoryPolicy, productCreation }: PurchaseOrderDependencies,
  { params, newProducts }: PurchasePlan,
  tx: DbTransaction,
): PreparedProducts['entities'] | undefined {
  // Leaving here also spares a purchase of known goods the lookup of the required default
  // category.
  if (newProducts.length === 0) return undefined;
  const { tenantId, billNo, supplierId, permissions = [] } = params;
  const defaultCategoryId = categoryPolicy.getRequiredUncategorizedCategoryId(tenantId);
  // Supplier links are left out because addSupplierPrices records them afterwards for the items of
  // the whole order, new products included.
  const { ops, entities } = productCreation.prepareWithoutSupplierLinks(
    newProducts,
    { tenantId, billNo, supplierId, permissions },
    { defaultCategoryId },
  );
  tx.add(ops);
  return entities;
}

/** A new colour or size costs what is paid for it now. */
function buildPurchaseCreateSkuPriceResolver(
  database: Database,
  { tenantId, items }: PurchaseOrderParams,
  created: PreparedProducts['entities'] | undefined,
): CreateSkuPriceResolver {
  const ids = items.map(({ productBusinessId }) => productBusinessId);
  // Reads the retail prices once, before this purchase changes any. Created products come last in
  // the list, so their price would win if a product were in both parts.
  const retailPrices = new Map(
    [...fetchProductsByBusinessIds(database, tenantId, ids), ...(created?.products.values() ?? [])].map(
      (product) => [product.business_id, product.retail_price],
    ),
  );
  return ({ item, productBusinessId, colorName, sizeName, unitPrice }) => {
    const isDraft = item.isNewProductDraft === true;
    // A draft gets no retail price from here. For other goods the product's present retail price,
    // undefined if the product was not found, helps to decide whether a new one is worked out.
    const isPriced =
      !isDraft && shouldRecalculatePurchaseRetailPrice(item, retailPrices.get(productBusinessId));
    const retailPrice = isPriced
      ? resolvePurchaseMaterializedLineRetailPrice({ cartItem: item, colorName, sizeName })
      : 0;
    // Spreading false adds no key at all. A unit price of 12 with a retail price of 0 answers only
    // a cost price of 12, and the missing key leaves the choice to whoever creates the SKU.
    return {
      ...(isExplicitFiniteUnitPrice(unitPrice) && { costPrice: unitPrice }),
      // A price that nobody entered must not keep the SKU from taking the usual one.
      ...(retailPrice > 0 && { retailPrice }),
    };
  };
}

/** Adds the order with its lines, its goods in stock and its money, and answers its header. */
function addOrder(
  dependencies: PurchaseOrderDependencies,
  params: PurchaseOrderParams,
  items: readonly MaterializedItem[],
  transaction: DbTransaction,
): PurchaseOrder {
  const { eventStore, money } = dependencies;
  const { operatedBy, discountAmount, finalAmount, paidAmount } = params;
  // The header and the money flow both take their amounts from these totals, not from the raw
  // parameters, so that they cannot differ.
  const totals = calculatePurchaseTotals(items, discountAmount, finalAmount, paidAmount);
  // Shared by the header's event data and the stock movements. The money flow gets the bill date
  // as it was entered instead, even when that is undefined.
  const now = new Date();
  // Prepared before the lines, which store the id of this header.
  const [order] = purchaseOrderEvents.prepareEvent(eventStore, {
    ...preparePurchaseOrderEventData(params, totals, false, now),
    createdBy: operatedBy,
    eventId: generateId(),
  });
  const { movements, lines } = preparePurchasedLines(dependencies, order, params, items, now);
  transaction.add(
    order,
    movements,
    lines,
    money.purchaseMoneyFlow({
      tenantId: params.tenantId,
      shopId: params.shopId,
      billNo: params.billNo,
      billDate: params.billDate,
      supplierId: params.supplierId,
      supplierName: params.supplierName,
      finalAmount: totals.finalAmount,
      paidAmount: totals.paidAmount,
      paymentMethod: params.paymentMethod,
      remark: params.remark,
      operatedBy,
    }),
  );
  return order;
}

/** Records the supplier's prices of the goods from now on. */
function addSupplierPrices(
  database: Database,
  { tenantId, supplierId }: PurchaseOrderParams,
  items: readonly MaterializedItem[],
  transaction: DbTransaction,
): void {
  // Both builders get the same supplier and items as the reads of the existing links. A mismatch
  // would compare new prices with the links of other goods.
  const links = { tenantId, supplierId, items };
  transaction.add(
    buildSupplierLinkUpsertOpsSync(database, {
      ...links,
      existingLinks: fetchLatestSupplierLinksForUpsert(database, tenantId, supplierId, items),
    }),
    buildSkuSupplierLinkUpsertOpsSync(database, {
      ...links,
      existingLinks: fetchLatestSkuSupplierLinksForUpsert(database, tenantId, supplierId, items),
    }),
  );
}

/** Changes the prices of the goods in the catalogue, if the purchase may do so. */
function addCataloguePrices(
  { database, products }: PurchaseOrderDependencies,
  { params, intent }: PurchasePlan,
  items: readonly MaterializedItem[],
  transaction: DbTransaction,
): void {
  const { pricingConfig, writebackEnabled } = intent;
  // A purchase that may not change prices still goes through; it just leaves the catalogue as it
  // was.
  if (!writebackEnabled || !pricingConfig) return;
  // Joins the lines as entered with the goods they became. The context is read from these stamped
  // lines, so the stamping has to come first.
  const lines = stampPurchaseWritebackLineRetailTargets(params.items, items);
  const context = readPurchaseMasterDataWritebackContext(database, params.tenantId, lines, pricingConfig);
  transaction.add(preparePurchaseMasterDataWritebackOps(database, products, params.operatedBy, context));
}

/**
 * Derives the stock movements and the order lines from one list of snapshots, so that the
 * quantity, amount and packing of a line are the same in both.
 */
function preparePurchasedLines(
  { database, eventStore }: PurchaseOrderDependencies,
  order: PurchaseOrder,
  { tenantId, shopId, billNo, operatedBy }: PurchaseOrderParams,
  items: readonly MaterializedItem[],
  occurredAt: Date,
): { readonly movements: readonly Model[]; readonly lines: readonly Model[] } {
  const document = { tenantId, shopId };
  // A line of 3 pieces at 10 has the amount 30, which becomes the total cost of its movement too.
  // Positions start at 1.
  const purchased = items.map((item, index) => {
    const { quantity, unitPrice, productBusinessId, measureUnit = null } = item;
    return {
      ...buildDocumentLineSnapshotCore(item),
      ...buildPackDetailFieldsForProduct({ ...item, measureUnit }),
      productBusinessId,
      quantity,
      unitPrice,
      amount: lineAmountFromItem({ quantity, unitPrice }),
      position: index + 1,
    };
  });
  // Takes the unit price and the position out of the snapshot, since a movement carries neither;
  // the rest is passed on as it is.
  const movements = purchased.map(({ amount, unitPrice: _, position: _position, ...goods }) =>
    prepareStockMovementOp(database, {
      ...document,
      ...goods,
      type: STOCK_MOVEMENT_TYPES.PURCHASE,
      totalCost: amount,
      referenceType: REFERENCE_TYPES.PURCHASE,
      referenceNo: billNo,
      operatedBy,
      occurredAt,
    }),
  );
  // Each line gets its own business id and event id. Cancelling the purchase checks the lines for
  // event ids before it does anything else.
  const lines = purchased.map(
    ({ position, ...line }) =>
      ({
        ...document,
        ...line,
        billNo,
        orderId: order.id,
        lineBusinessId: generateId(),
        sequence: position,
        sortOrder: position,
        eventType: 'created',
        eventId: generateId(),
      }) as const,
  );
  return { movements, lines: purchaseOrderDetailEvents.prepareEvents(eventStore, lines) };
}
