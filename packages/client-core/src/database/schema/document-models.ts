import {
  type AnyRow,
  type Columns,
  type Condition,
  type Database,
  eq,
  type Model,
  type ModelClass,
  model,
  type RowOf,
  sortBy,
  text,
} from '@marwinto/object-store';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { documentHeader, documentLine } from './columns.ts';
import { classOf, modelWith } from './shared-members.ts';
import { historyByBillNo, listHistoryByBillNo } from './versions.ts';

/** Some documents know more events than others, and one names no SKU on some of its lines. */
type AnyEvent<C extends Columns> = Omit<C, 'event_type'> & { event_type: typeof text };
type AnyLine = Omit<AnyEvent<typeof documentLine>, 'sku_business_id'> & {
  sku_business_id: typeof text.optional;
};

/**
 * The base classes of documents and of their lines: the columns that all have, and what every version can tell.
 * A table lists its own columns; one that is named like a shared one replaces it:
 *
 *     export class InventoryTransfer extends documentModel('inventory_transfers', { total_lines: number }) {}
 */
export const documentModel = modelWith(documentHeader, (name, columns: AnyEvent<typeof documentHeader>) => {
  return class extends model(name, columns) {
    get isLatestEvent() {
      return this.isLatest;
    }

    get isCreation() {
      return this.eventType === 'created';
    }

    get isCancellation() {
      return this.eventType === 'cancelled';
    }

    get isCancelled() {
      return isDocumentTerminalCancelled(this);
    }

    getEventHistory() {
      return listHistoryByBillNo(this.collection.database, classOf(this), this);
    }

    /** The version that held at a time; null before the first one. */
    getStateAt(time: Date | number) {
      return this.getEventHistory().findLast(({ created_at }) => created_at <= Number(time)) ?? null;
    }
  };
});

const orderHeader = {
  ...documentHeader,
  /** A version row of the order that this one was re-created from. */
  original_order_id: text.optional.indexed,
};

/** Sales and purchase orders: they can be cancelled and created anew. */
export const orderModel = modelWith(orderHeader, (name, columns: typeof orderHeader) => {
  return class extends documentModel(name, columns) {
    get canBeCancelled() {
      return this.status === 'confirmed' && !this.isCancelled;
    }

    getOriginalOrder() {
      return this.related(classOf(this), this.originalOrderId);
    }

    /** The orders that were re-created from this one, the newest first. */
    getRecreatedOrders() {
      return this.collection.database
        .collection(classOf(this))
        .query(eq('original_order_id', this.id), eq('is_deleted', false), sortBy('created_at', 'desc'))
        .rows();
    }
  };
});

export const documentLineModel = modelWith(documentLine, (name, columns: AnyLine) => {
  return class extends model(name, columns) {
    get isCreation() {
      return this.eventType === 'created';
    }

    get isModification() {
      return this.eventType === 'modified';
    }

    get isCancellation() {
      return this.eventType === 'cancelled';
    }

    /** Lines from before lines had an identity are told apart by their SKU. */
    getEventHistory() {
      const { lineBusinessId, skuBusinessId } = this;
      return historyByBillNo(this.collection.database, classOf(this), this)
        .with(
          lineBusinessId
            ? eq('line_business_id', lineBusinessId)
            : eq('sku_business_id', skuBusinessId ?? ''),
        )
        .rows();
    }
  };
});

type EventRow = AnyRow & { tenant_id: string; event_type: string; is_deleted: boolean; created_at: number };

/** The versions that record one kind of event, here by one user, newest first. */
export function listEvents<M extends Model<EventRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  eventType: string,
  by: Condition<M['raw']>,
): RowOf<M>[] {
  return database
    .collection(model)
    .query(
      eq('tenant_id', tenantId),
      eq('event_type', eventType),
      eq('is_deleted', false),
      by,
      sortBy('created_at', 'desc'),
    )
    .rows();
}
