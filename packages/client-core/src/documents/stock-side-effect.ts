import type { Database } from '@marwinto/object-store';
import { normalizeZero } from '@marwinto/shared/money';
import { resolveStockQuantity, validateStockMovement } from '@marwinto/shared/stock';
import type { StockMovementType } from '@marwinto/shared/vocabulary';
import { StockMovement } from '../database/index.ts';
import { prepareNewRow } from './new-row.ts';

export interface StockMovementParams {
  readonly tenantId: string;
  readonly shopId: string;
  readonly skuBusinessId: string;
  readonly sku: string;
  readonly type: StockMovementType;
  /** The quantity in base units. The type decides its sign, and that of the cost. */
  readonly quantity: number;
  readonly totalCost?: number | null | undefined;
  readonly referenceType: string;
  readonly referenceNo: string;
  readonly operatedBy: string;
  readonly occurredAt?: Date | undefined;
  readonly unitPrice?: number | null | undefined;
  readonly remark?: string | null | undefined;
  readonly isPackPrice?: boolean | null | undefined;
  readonly packRatio?: number | null | undefined;
  readonly packUnitName?: string | null | undefined;
}

export function prepareStockMovementOp(database: Database, params: StockMovementParams): StockMovement {
  const verdict = validateStockMovement(params);
  if (!verdict.valid) throw new Error(`[SideEffects] 无效的库存变动数据: ${verdict.error}`);

  const quantity = resolveStockQuantity(params.type, params.quantity);
  const { totalCost, occurredAt = new Date() } = params;
  return prepareNewRow(database, StockMovement, {
    tenantId: params.tenantId,
    shopId: params.shopId,
    skuBusinessId: params.skuBusinessId,
    sku: params.sku,
    type: params.type,
    quantity,
    totalCost: totalCost == null ? null : normalizeZero(quantity < 0 ? -totalCost : totalCost),
    referenceType: params.referenceType,
    referenceNo: params.referenceNo,
    operatedBy: params.operatedBy,
    occurredAt,
    operatedAt: occurredAt,
    unitPrice: params.unitPrice,
    remark: params.remark,
    isPackPrice: params.isPackPrice ?? false,
    packRatio: params.packRatio,
    packUnitName: params.packUnitName,
  });
}
