import { type Database, generateId, type Model } from '@marwinto/object-store';
import { buildLineCostWriteFields } from '@marwinto/shared/cost';
import { addQuantities, safeSubtract, subtractQuantities } from '@marwinto/shared/money';
import { buildPackDetailFieldsForProduct } from '@marwinto/shared/pricing';
import { validateInventoryTransferShops } from '@marwinto/shared/stock';
import { STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import type { PreciseUnitCost, StockWriteCostPolicyService } from '../../cost/index.ts';
import { type DbTransaction, type InventoryTransfer, ValidationError } from '../../database/index.ts';
import {
  buildDocumentLineSnapshotCore,
  type EventStore,
  prepareStockMovementOp,
} from '../../documents/index.ts';
import type { CartItem, MaterializedItem, SkuMaterializer } from '../../sku-materialisation/index.ts';
import { inventoryTransferDetailEvents, inventoryTransferEvents } from '../event-fields.ts';
import { readTransferShops } from './shops.ts';

export const TRANSFER_REFERENCE_TYPE = 'inventory_transfer';

export interface InventoryTransferParams {
  readonly tenantId: string;
  /** The shop where the user works: the goods leave from here. */
  readonly shopId: string;
  readonly billNo: string;
  readonly sourceShopId: string;
  readonly targetShopId: string;
  readonly items: readonly CartItem[];
  readonly remark?: string | undefined;
  readonly operatedBy: string;
  readonly permissions?: readonly string[] | undefined;
}

export interface TransferDependencies {
  readonly database: Database;
  readonly eventStore: EventStore;
  readonly skuMaterializer: Pick<SkuMaterializer, 'ensureSkuEntities'>;
  readonly costPolicy: StockWriteCostPolicyService;
}

interface NewTransfer {
  readonly items: readonly MaterializedItem[];
  /** The stock that the goods leave. */
  readonly stock: ReadonlyMap<string, PreciseUnitCost>;
  readonly pieceCosts: ReadonlyMap<string, number>;
}

export async function readNewTransfer(
  { database, skuMaterializer, costPolicy }: TransferDependencies,
  params: InventoryTransferParams,
  tx: DbTransaction,
): Promise<NewTransfer> {
  const { tenantId, shopId, sourceShopId } = params;
  const route = validateInventoryTransferShops(readTransferShops(database, tenantId), {
    ...params,
    currentShopId: shopId,
  });
  if (!route.ok) throw new ValidationError(route.message);

  const { items } = await skuMaterializer.ensureSkuEntities(params.items, {
    tenantId,
    shopId: sourceShopId,
    scene: 'inventoryTransfer',
    tx,
  });
  const skuBusinessIds = items.map(({ skuBusinessId }) => skuBusinessId);
  const stock = costPolicy.getBatchPreciseCosts({ tenantId, shopId: sourceShopId, skuBusinessIds });
  const pieceCosts = costPolicy.applyMaterializedBaselines(items, costPolicy.preciseCostsToUnitCosts(stock));
  return { items, stock, pieceCosts };
}

/** Returns the header. The goods keep their value in the other shop. */
export function writeNewTransfer(
  { database, eventStore }: TransferDependencies,
  params: InventoryTransferParams,
  { items, stock, pieceCosts }: NewTransfer,
  transaction: DbTransaction,
): InventoryTransfer {
  const { tenantId, shopId, billNo, sourceShopId, targetShopId, operatedBy, remark } = params;
  const now = new Date();
  const document = { tenantId, shopId, billNo, remark };
  const [transfer] = inventoryTransferEvents.prepareEvent(eventStore, {
    ...document,
    sequence: 1,
    eventType: 'created',
    eventId: generateId(),
    billDate: now,
    sourceShopId,
    targetShopId,
    status: 'confirmed',
    totalQuantity: addQuantities(...items.map(({ quantity }) => quantity)),
    totalLines: items.length,
    operatedBy,
    createdBy: operatedBy,
  });
  const costOf = trackStockCost(stock, pieceCosts);
  const movements: Model[] = [];
  const lines = items.map((item, index) => {
    const { quantity, measureUnit = null } = item;
    const goods = buildDocumentLineSnapshotCore(item);
    const pack = buildPackDetailFieldsForProduct({ ...item, measureUnit });
    const cost = costOf(item);
    const moved = {
      ...pack,
      tenantId,
      skuBusinessId: goods.skuBusinessId,
      sku: goods.sku,
      quantity,
      totalCost: cost.totalCost,
      referenceType: TRANSFER_REFERENCE_TYPE,
      referenceNo: billNo,
      operatedBy,
      occurredAt: now,
      remark,
    };
    const { TRANSFER_OUT, TRANSFER_IN } = STOCK_MOVEMENT_TYPES;
    movements.push(
      prepareStockMovementOp(database, { ...moved, shopId: sourceShopId, type: TRANSFER_OUT }),
      prepareStockMovementOp(database, { ...moved, shopId: targetShopId, type: TRANSFER_IN }),
    );
    return {
      ...document,
      ...goods,
      ...pack,
      ...cost,
      productBusinessId: item.productBusinessId,
      transferId: transfer.id,
      lineBusinessId: generateId(),
      sequence: index + 1,
      sortOrder: index + 1,
      eventType: 'created',
      eventId: generateId(),
      quantity,
    } as const;
  });
  transaction.add(transfer, movements, inventoryTransferDetailEvents.prepareEvents(eventStore, lines));
  return transfer;
}

/** Lines of one SKU share its stock value, so that all of the stock takes all of the value along. */
function trackStockCost(
  stock: ReadonlyMap<string, PreciseUnitCost>,
  pieceCosts: ReadonlyMap<string, number>,
) {
  const left = new Map<string, Pick<PreciseUnitCost, 'inventoryValue' | 'inventoryQty'>>(stock);
  return ({ skuBusinessId, quantity }: MaterializedItem) => {
    const precise = left.get(skuBusinessId);
    const pieceCost = pieceCosts.get(skuBusinessId) ?? 0;
    const cost = buildLineCostWriteFields({ baseQty: quantity, precise, pieceCost });
    if (precise && precise.inventoryQty > 0) {
      left.set(skuBusinessId, {
        inventoryValue: Math.max(0, safeSubtract(precise.inventoryValue, cost.totalCost)),
        inventoryQty: subtractQuantities(precise.inventoryQty, quantity),
      });
    }
    return cost;
  };
}
