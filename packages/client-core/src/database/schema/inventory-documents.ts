/*
 * Defines the stock checks and stock transfers of the local database, each as a document with its
 * detail lines. A document is kept as rows of events such as 'created', 'completed' and
 * 'cancelled', so the lists by user pick one kind of event and the column that names its user.
 * Getters work out from the stored columns what state a document is in and what a counted line
 * differs by; they write nothing.
 */
import { type Database, date, eq, number, text, textOf } from '@marwinto/object-store';
import { resolveTotalCostFromPiece } from '@marwinto/shared/cost';
import type { DocumentEventType } from '@marwinto/shared/documents';
import { subtractQuantities } from '@marwinto/shared/money';
import { documentLineModel, documentModel, listEvents } from './document-models.ts';
import { listHistoryByBillNo } from './versions.ts';

/** A check of this client is complete when it is created. Others can leave it 'in_progress' and complete it later. */
const checkEvent = textOf<DocumentEventType | 'completed'>();

export class InventoryCheck extends documentModel('inventory_checks', {
  event_type: checkEvent,
  check_date: date,
  /** The counted quantity less that of the books, and its cost: negative for a loss. */
  diff_quantity: number,
  diff_amount: number,
  completed_at: date.optional,
  completed_by: text.optional,
}) {
  get isCompletion() {
    return this.eventType === 'completed';
  }

  /**
   * Both signs count, as a row can carry a completion time while its status is still 'confirmed'.
   */
  get isCompleted() {
    return this.status === 'completed' || this.completedAt !== null;
  }

  /**
   * The status alone doesn't settle it: a row may still say 'in_progress' when its completion or
   * cancellation time is already set.
   */
  get canBeCompleted() {
    return this.status === 'in_progress' && !this.isCompleted && !this.isCancelled;
  }

  /**
   * Completion is no obstacle, so a completed check can still be cancelled.
   */
  get canBeCancelled() {
    return !this.isCancelled;
  }

  /**
   * Cancellation rows carry operated_by as well; asking for 'created' keeps them out, so a bill
   * isn't listed twice.
   */
  static getChecksByOperator(database: Database, tenantId: string, operatorId: string) {
    return listEvents(database, InventoryCheck, tenantId, 'created', eq('operated_by', operatorId));
  }

  /**
   * Finds 'completed' events only. A check that was complete from its 'created' row isn't found
   * through that row.
   */
  static getCompletedChecksByUser(database: Database, tenantId: string, userId: string) {
    return listEvents(database, InventoryCheck, tenantId, 'completed', eq('completed_by', userId));
  }

  static getCancelledChecksByUser(database: Database, tenantId: string, userId: string) {
    return listEvents(database, InventoryCheck, tenantId, 'cancelled', eq('cancelled_by', userId));
  }
}

export class InventoryCheckDetail extends documentLineModel('inventory_check_details', {
  event_type: checkEvent,
  check_id: text,
  book_quantity: number,
  actual_quantity: number,
  cost_price: number,
  remark: text.optional,
}) {
  get inventoryCheck() {
    return this.related(InventoryCheck, this.checkId);
  }

  get isCompletion() {
    return this.eventType === 'completed';
  }

  /**
   * Counted less booked: 3 counted where the books say 5 gives -2.
   */
  get diffQuantity() {
    return subtractQuantities(this.actualQuantity, this.bookQuantity);
  }

  /**
   * Takes its sign from diffQuantity: -2 pieces at 2.5 are worth -5. The result is rounded to
   * cents, so 1.5 at 0.35 gives 0.53.
   */
  get diffAmount() {
    return resolveTotalCostFromPiece(this.costPrice, this.diffQuantity);
  }

  static listDetailEventsByBillNo(database: Database, tenantId: string, billNo: string) {
    return listHistoryByBillNo(database, InventoryCheckDetail, { tenantId, billNo });
  }
}

export class InventoryTransfer extends documentModel('inventory_transfers', {
  bill_date: date,
  source_shop_id: text,
  target_shop_id: text,
  total_lines: number,
}) {
  /**
   * Stricter than for a check: a transfer has to be 'confirmed', and any other status rules
   * cancelling out.
   */
  get canBeCancelled() {
    return this.status === 'confirmed' && !this.isCancelled;
  }

  static getTransfersByOperator(database: Database, tenantId: string, operatorId: string) {
    return listEvents(database, InventoryTransfer, tenantId, 'created', eq('operated_by', operatorId));
  }
}

export class InventoryTransferDetail extends documentLineModel('inventory_transfer_details', {
  transfer_id: text,
  quantity: number,
  unit_cost_snapshot: number,
  total_cost: number,
  remark: text.optional,
}) {
  get transfer() {
    return this.related(InventoryTransfer, this.transferId);
  }
}
