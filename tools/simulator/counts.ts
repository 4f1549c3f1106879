/*
 * Compares the book quantity on each stock count line with the sum of the server's movements that
 * precede the line's own correction. The order comes from the diary's push numbers and the
 * movements' timestamps, and a mismatch becomes a message.
 */
import { addQuantities } from '@marwinto/shared/money';
import { isDeleteInducedInventoryCheckRemark } from '@marwinto/shared/stock';
import type { SyncRecord } from '@marwinto/shared/sync';
import type { ServerRows } from './agreement.ts';
import type { Diary } from './diary.ts';

/**
 * Finds counts that correct a difference twice. A count corrects the books as they were when somebody counted, so
 * whatever the server had before it must have been in them.
 */
export function faultsInCounts(server: ServerRows, { pushOf }: Diary): string[] {
  const bySku = Map.groupBy(server.get('stock_movements') ?? [], keyOf);
  const lines = (server.get('inventory_check_details') ?? []).filter(
    ({ eventType, remark }) => eventType === 'created' && !isDeleteInducedInventoryCheckRemark(remark),
  );
  return lines.flatMap((line) => {
    const ofSku = bySku.get(keyOf(line)) ?? [];
    const correction = ofSku.find(
      ({ referenceType, referenceNo }) => referenceType === 'inventory_check' && referenceNo === line.billNo,
    );
    if (!correction) return [];
    // Negative means before the correction. Movements that are both absent from pushOf also
    // compare by createdAt, because undefined equals undefined.
    const timeOf = (movement: SyncRecord) => {
      const isTogether = pushOf.get(movement.id) === pushOf.get(correction.id);
      const field = isTogether ? 'createdAt' : 'lastModified';
      return Number(movement[field]) - Number(correction[field]);
    };
    // With movements of 10 and -3 before the correction this is 7, so a line with a bookQuantity
    // of 10 is reported.
    const before = addQuantities(
      ...ofSku.filter((row) => timeOf(row) < 0).map(({ quantity }) => Number(quantity)),
    );
    // A tie with the correction leaves the order open, so the line is passed over.
    const isCertain = ofSku.every((row) => row === correction || timeOf(row) !== 0);
    return !isCertain || before === Number(line.bookQuantity)
      ? []
      : `${line.billNo} was counted on books of ${line.bookQuantity}, and the server had ${before} before it`;
  });
}

function keyOf({ shopId, skuBusinessId }: SyncRecord): string {
  return `${shopId} ${skuBusinessId}`;
}
