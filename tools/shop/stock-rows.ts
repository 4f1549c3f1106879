import type { Bill } from '@marwinto/local-server/books';
import { cancelAwareRefType } from '@marwinto/shared/finance';
import { buildStockRow, type LedgerDetailRow, type LedgerStockRow } from '@marwinto/shared/ledger';
import { reverseStockMovementType } from '@marwinto/shared/stock';
import type { StockMovementType } from '@marwinto/shared/vocabulary';

/** The movement of a document's line, at the cost that the line states. */
export function movementOf(
  bill: Bill,
  detail: LedgerDetailRow,
  type: StockMovementType,
  referenceType: string,
): LedgerStockRow {
  return buildStockRow({
    ...bill,
    ...detail,
    type,
    absQuantity: detail.quantity,
    referenceType,
    referenceNo: bill.billNo,
    occurredAt: bill.billDate,
  });
}

export function reverseMovements(
  { billDate, operatedBy }: Bill,
  movements: readonly LedgerStockRow[],
): LedgerStockRow[] {
  return movements.map((movement) =>
    buildStockRow({
      ...movement,
      type: reverseStockMovementType(movement.type),
      referenceType: cancelAwareRefType(movement.referenceType, 'cancel'),
      occurredAt: billDate,
      operatedBy,
    }),
  );
}
