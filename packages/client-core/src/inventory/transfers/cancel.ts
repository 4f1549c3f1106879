import type { Database, RowOf } from '@marwinto/object-store';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import {
  type DbTransaction,
  InventoryTransfer,
  InventoryTransferDetail,
  type StockMovement,
  ValidationError,
} from '../../database/index.ts';
import { assertLinesHaveEventIds, type EventStore, prepareCancelledLines } from '../../documents/index.ts';
import { inventoryTransferDetailEvents, inventoryTransferEvents } from '../event-fields.ts';
import { prepareReversingMovements, readMovementsOfDocument } from '../reversals.ts';
import { TRANSFER_REFERENCE_TYPE } from './create.ts';

export interface InventoryTransferCancelParams {
  readonly tenantId: string;
  /** The shop where the user works. */
  readonly shopId: string;
  readonly billNo: string;
  readonly reason?: string | undefined;
  readonly cancelledBy: string;
  readonly permissions?: readonly string[] | undefined;
}

interface StoredTransfer {
  readonly head: InventoryTransfer;
  readonly lines: readonly InventoryTransferDetail[];
  /** The movements in both shops. */
  readonly movements: readonly RowOf<StockMovement>[];
}

interface Stores {
  readonly database: Database;
  readonly eventStore: EventStore;
}

export function readTransferToCancel(
  { database, eventStore }: Stores,
  { tenantId, billNo, shopId }: InventoryTransferCancelParams,
): StoredTransfer {
  const head = eventStore.getLatestState(InventoryTransfer, billNo, tenantId);
  if (!head || isDocumentTerminalCancelled(head)) throw new ValidationError('调拨单不可作废');
  if (head.sourceShopId !== shopId) throw new ValidationError('只有调出门店可以作废此调拨单');
  const lines = eventStore.getPreviousLatest(InventoryTransferDetail, billNo, tenantId);
  assertLinesHaveEventIds(lines, 'InventoryTransferService', 'inventory_transfer_details');
  const document = { tenantId, billNo, referenceType: TRANSFER_REFERENCE_TYPE };
  return { head, lines, movements: readMovementsOfDocument(database, document) };
}

/** Answers the transfer's cancelled version. */
export function writeTransferCancellation(
  { database, eventStore }: Stores,
  { head, lines, movements }: StoredTransfer,
  { cancelledBy: operatedBy, reason = '' }: InventoryTransferCancelParams,
  transaction: DbTransaction,
): InventoryTransfer {
  const cancelledAt = new Date();
  const reversals = prepareReversingMovements(database, movements, {
    referenceType: `${TRANSFER_REFERENCE_TYPE}_cancellation`,
    operatedBy,
    occurredAt: cancelledAt,
    remark: `调拨作废红冲: ${reason}`.trim(),
  });
  const headerOps = inventoryTransferEvents.prepareCancel(eventStore, head, {
    operatedBy,
    reason,
    cancelledAt,
  });
  const [cancelled] = headerOps;
  const { cancelOps, deactivateOps } = prepareCancelledLines(
    inventoryTransferDetailEvents,
    eventStore,
    lines,
    { transferId: cancelled.id },
  );
  transaction.add(reversals, headerOps, cancelOps, deactivateOps);
  return cancelled;
}
