import type { Database, RowOf } from '@marwinto/object-store';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import {
  DELETE_INDUCED_INVENTORY_CHECK_VOID_ERROR,
  isDeleteInducedInventoryCheckRemark,
} from '@marwinto/shared/stock';
import { REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import {
  type DbTransaction,
  findOptionalById,
  InventoryCheck,
  InventoryCheckDetail,
  type StockMovement,
  ValidationError,
} from '../../database/index.ts';
import { assertLinesHaveEventIds, type EventStore, prepareCancelledLines } from '../../documents/index.ts';
import { inventoryCheckDetailEvents, inventoryCheckEvents } from '../event-fields.ts';
import { prepareReversingMovements, readMovementsOfDocument } from '../reversals.ts';

interface StoredCheck {
  readonly head: InventoryCheck;
  readonly lines: readonly InventoryCheckDetail[];
  readonly movements: readonly RowOf<StockMovement>[];
}

interface Stores {
  readonly database: Database;
  readonly eventStore: EventStore;
}

const CHECK_MOVEMENT_TYPES: readonly string[] = [
  STOCK_MOVEMENT_TYPES.CHECK_GAIN,
  STOCK_MOVEMENT_TYPES.CHECK_LOSS,
];

/** Reads what a void takes back, and refuses it where it can't. */
export function readCheckToVoid({ database, eventStore }: Stores, checkId: string): StoredCheck {
  const named = findOptionalById(database.collection(InventoryCheck), checkId);
  const head = named && eventStore.getLatestState(InventoryCheck, named.billNo, named.tenantId);
  if (!head || head.id !== checkId) throw new ValidationError('该盘点单不是最新状态，无法作废');
  if (isDocumentTerminalCancelled(head)) throw new ValidationError('该盘点单已作废');
  if (isDeleteInducedInventoryCheckRemark(head.remark)) {
    throw new ValidationError(DELETE_INDUCED_INVENTORY_CHECK_VOID_ERROR);
  }
  const { tenantId, shopId, billNo } = head;
  const document = { tenantId, shopId, billNo, referenceType: REFERENCE_TYPES.CHECK };
  const movements = readMovementsOfDocument(database, document);
  const foreign = movements.find(
    ({ quantity, type }) => quantity !== 0 && !CHECK_MOVEMENT_TYPES.includes(type),
  );
  if (foreign) {
    throw new Error(
      `[InventoryService] unsupported movement type for inventory check void reversal: ${foreign.type}`,
    );
  }
  const lines = eventStore.getPreviousLatest(InventoryCheckDetail, billNo, tenantId);
  assertLinesHaveEventIds(lines, 'InventoryService', 'inventory_check_details');
  return { head, lines, movements };
}

/** Answers the check's cancelled version. */
export function writeCheckVoid(
  { database, eventStore }: Stores,
  { head, lines, movements }: StoredCheck,
  { reason, operatedBy }: { readonly reason: string; readonly operatedBy: string },
  transaction: DbTransaction,
): InventoryCheck {
  const cancelledAt = new Date();
  const headerOps = inventoryCheckEvents.prepareCancel(eventStore, head, { operatedBy, reason, cancelledAt });
  const [cancelled] = headerOps;
  const { cancelOps, deactivateOps } = prepareCancelledLines(inventoryCheckDetailEvents, eventStore, lines, {
    checkId: cancelled.id,
  });
  const reversals = prepareReversingMovements(database, movements, {
    referenceType: REFERENCE_TYPES.CHECK_CANCELLATION,
    operatedBy,
    occurredAt: cancelledAt,
    remark: `盘点作废红冲: ${reason}`,
  });
  transaction.add(headerOps, cancelOps, deactivateOps, reversals);
  return cancelled;
}
