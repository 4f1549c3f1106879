import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { buildPackDetailFieldsFromSnapshot } from '@marwinto/shared/pricing';
import { reverseStockMovementType } from '@marwinto/shared/stock';
import { StockMovement } from '../database/index.ts';
import { prepareStockMovementOp } from '../documents/index.ts';

/** The movements of a document, in one shop or in all. */
export function readMovementsOfDocument(
  database: Database,
  document: {
    readonly tenantId: string;
    readonly billNo: string;
    readonly referenceType: string;
    readonly shopId?: string | undefined;
  },
): RowOf<StockMovement>[] {
  const { tenantId, billNo, referenceType, shopId } = document;
  return database
    .collection(StockMovement)
    .query(
      eq('tenant_id', tenantId),
      eq('reference_no', billNo),
      eq('reference_type', referenceType),
      eq('is_deleted', false),
      ...(shopId ? [eq('shop_id', shopId)] : []),
    )
    .rows();
}

/** Takes back the changes of the movements to stock and cost, each in its own shop. */
export function prepareReversingMovements(
  database: Database,
  movements: readonly RowOf<StockMovement>[],
  cancellation: {
    readonly referenceType: string;
    readonly operatedBy: string;
    readonly occurredAt: Date;
    readonly remark: string;
  },
): StockMovement[] {
  return movements
    .filter(({ quantity }) => quantity !== 0)
    .map((movement) =>
      prepareStockMovementOp(database, {
        ...cancellation,
        tenantId: movement.tenant_id,
        shopId: movement.shop_id,
        skuBusinessId: movement.sku_business_id,
        sku: movement.sku ?? '',
        type: reverseStockMovementType(movement.type),
        quantity: Math.abs(movement.quantity),
        totalCost: movement.total_cost === null ? null : Math.abs(movement.total_cost),
        referenceNo: movement.reference_no ?? '',
        ...buildPackDetailFieldsFromSnapshot({
          isPackPrice: movement.is_pack_price,
          packRatio: movement.pack_ratio,
          packUnitName: movement.pack_unit_name,
        }),
      }),
    );
}
