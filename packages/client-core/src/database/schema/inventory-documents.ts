import { type Database, date, eq, model, number, text, textOf } from '@marwinto/object-store';
import { resolveTotalCostFromPiece } from '@marwinto/shared/cost';
import { type DocumentEventType, isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { subtractQuantities } from '@marwinto/shared/money';
import { documentHeader, documentLine } from './columns.ts';
import { versionAt, versionsOfBill, versionsOfEvent, versionsOfLine } from './document-versions.ts';

/** A check of this client is complete when it is created. Others can leave it 'in_progress' and complete it later. */
const checkEvent = textOf<DocumentEventType | 'completed'>();

export class InventoryCheck extends model('inventory_checks', {
  ...documentHeader,
  event_type: checkEvent,
  check_date: date,
  /** What was counted beyond the books, and its cost: negative for a loss. */
  diff_quantity: number,
  diff_amount: number,
  completed_at: date.optional,
  completed_by: text.optional,
}) {
  get isLatestEvent() {
    return this.isLatest;
  }

  get isCreation() {
    return this.eventType === 'created';
  }

  get isCompletion() {
    return this.eventType === 'completed';
  }

  get isCancellation() {
    return this.eventType === 'cancelled';
  }

  get isCompleted() {
    return this.status === 'completed' || this.completedAt !== null;
  }

  get isCancelled() {
    return isDocumentTerminalCancelled(this);
  }

  get canBeCompleted() {
    return this.status === 'in_progress' && !this.isCompleted && !this.isCancelled;
  }

  get canBeCancelled() {
    return !this.isCancelled;
  }

  getEventHistory() {
    return versionsOfBill(this.collection.database, InventoryCheck, this.tenantId, this.billNo);
  }

  getStateAt(time: Date | number) {
    return versionAt(InventoryCheck, this, time);
  }

  static getChecksByOperator(database: Database, tenantId: string, operatorId: string) {
    return versionsOfEvent(database, InventoryCheck, tenantId, 'created')
      .with(eq('operated_by', operatorId))
      .rows();
  }

  static getCompletedChecksByUser(database: Database, tenantId: string, userId: string) {
    return versionsOfEvent(database, InventoryCheck, tenantId, 'completed')
      .with(eq('completed_by', userId))
      .rows();
  }

  static getCancelledChecksByUser(database: Database, tenantId: string, userId: string) {
    return versionsOfEvent(database, InventoryCheck, tenantId, 'cancelled')
      .with(eq('cancelled_by', userId))
      .rows();
  }
}

export class InventoryCheckDetail extends model('inventory_check_details', {
  ...documentLine,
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

  get isCreation() {
    return this.eventType === 'created';
  }

  get isModification() {
    return this.eventType === 'modified';
  }

  get isCompletion() {
    return this.eventType === 'completed';
  }

  get diffQuantity() {
    return subtractQuantities(this.actualQuantity, this.bookQuantity);
  }

  get diffAmount() {
    return resolveTotalCostFromPiece(this.costPrice, this.diffQuantity);
  }

  getEventHistory() {
    return versionsOfLine(InventoryCheckDetail, this);
  }

  static listDetailEventsByBillNo(database: Database, tenantId: string, billNo: string) {
    return versionsOfBill(database, InventoryCheckDetail, tenantId, billNo);
  }
}

export class InventoryTransfer extends model('inventory_transfers', {
  ...documentHeader,
  bill_date: date,
  source_shop_id: text,
  target_shop_id: text,
  total_lines: number,
}) {
  get isCreation() {
    return this.eventType === 'created';
  }

  get isCancellation() {
    return this.eventType === 'cancelled';
  }

  get isCancelled() {
    return isDocumentTerminalCancelled(this);
  }

  get canBeCancelled() {
    return this.status === 'confirmed' && !this.isCancelled;
  }

  getEventHistory() {
    return versionsOfBill(this.collection.database, InventoryTransfer, this.tenantId, this.billNo);
  }

  static getTransfersByOperator(database: Database, tenantId: string, operatorId: string) {
    return versionsOfEvent(database, InventoryTransfer, tenantId, 'created')
      .with(eq('operated_by', operatorId))
      .rows();
  }
}

export class InventoryTransferDetail extends model('inventory_transfer_details', {
  ...documentLine,
  transfer_id: text,
  quantity: number,
  unit_cost_snapshot: number,
  total_cost: number,
  remark: text.optional,
}) {
  get transfer() {
    return this.related(InventoryTransfer, this.transferId);
  }

  get isCreation() {
    return this.eventType === 'created';
  }

  get isCancellation() {
    return this.eventType === 'cancelled';
  }

  getEventHistory() {
    return versionsOfLine(InventoryTransferDetail, this);
  }
}
