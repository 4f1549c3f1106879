import {
  CustomerAssetFlow,
  PartnerArFlow,
  Payment,
  Receipt,
  SettlementAllocation,
  StockMovement,
} from '@marwinto/client-core/database';
import type { AnyRow, Model, ModelClass } from '@marwinto/object-store';
import {
  buildSettlementAllocationKey,
  resolveSettlementAllocationSourceKind,
  SETTLEMENT_ALLOCATION_CLIENT_ORIGIN,
} from '@marwinto/shared/finance';
import type {
  CompiledLedger,
  LedgerAllocationRow,
  LedgerArFlowRow,
  LedgerDetailRow,
  LedgerStockRow,
} from '@marwinto/shared/ledger';
import type { SettlementDirection } from '@marwinto/shared/tables';
import type { PartnerType } from '@marwinto/shared/vocabulary';

/** A row as its table takes it. Columns that it leaves out are empty. */
export interface ShopRow {
  readonly table: string;
  readonly values: Readonly<Partial<AnyRow>> & { readonly id: string };
}

export function row<M extends Model>(
  { table }: ModelClass<M>,
  values: Readonly<Partial<M['raw']>> & { readonly id: string },
): ShopRow {
  return { table: table.name, values };
}

/** The values that all rows of one event have in common. */
export interface Bill {
  readonly tenantId: string;
  readonly shopId: string;
  readonly billNo: string;
  readonly billDate: Date;
  readonly operatedBy: string;
}

/** The customer of a document. */
export interface Customer {
  readonly id: string;
  readonly name: string;
}

/** Gives a new id with each call. */
interface Ids {
  id(): string;
}

/** Makes the rows of the ledgers, each with an id of its own. */
export class RowWriter {
  private readonly random: Ids;

  constructor(random: Ids) {
    this.random = random;
  }

  eventId(): string {
    return this.random.id();
  }

  /** The columns of every synchronised table. */
  stamp({ tenantId, billDate }: Pick<Bill, 'tenantId' | 'billDate'>) {
    const time = billDate.getTime();
    return {
      id: this.random.id(),
      tenant_id: tenantId,
      is_deleted: false,
      created_at: time,
      last_modified: time,
    };
  }

  /** The first version of a product, a SKU or a supplier link. */
  head(bill: Pick<Bill, 'tenantId' | 'billDate'>) {
    return {
      ...this.stamp(bill),
      business_id: this.random.id(),
      sequence: 1,
      event_type: 'created',
      is_latest: true,
      event_id: this.random.id(),
    };
  }

  /** The first version of a document's header. */
  header(bill: Bill) {
    return {
      ...this.stamp(bill),
      shop_id: bill.shopId,
      bill_no: bill.billNo,
      sequence: 1,
      event_type: 'created' as const,
      is_latest: true,
      event_id: this.random.id(),
      operated_by: bill.operatedBy,
      created_by: bill.operatedBy,
    };
  }

  /** The first version of a document's line. */
  line(bill: Bill, detail: LedgerDetailRow) {
    return {
      ...this.stamp(bill),
      shop_id: bill.shopId,
      bill_no: bill.billNo,
      sequence: detail.lineIndex,
      event_type: 'created' as const,
      is_latest: true,
      event_id: this.random.id(),
      line_business_id: this.random.id(),
      sort_order: detail.sortOrder,
      sku_business_id: detail.skuBusinessId,
      product_business_id: detail.productBusinessId,
      product_code: detail.productCode,
      sku: detail.sku,
      color_name: detail.colorName,
      size_name: detail.sizeName,
      ...packColumns(detail),
    };
  }

  /** The rows that a compiled event adds to the ledgers. */
  ledger(bill: Bill, compiled: Partial<CompiledLedger>): ShopRow[] {
    const { receipts = compiled.receipt ? [compiled.receipt] : [] } = compiled;
    const { assetFlows = compiled.assetFlow ? [compiled.assetFlow] : [] } = compiled;
    return [
      ...this.stock(bill, compiled.stockMovements ?? []),
      ...receipts.map((receipt) =>
        row(Receipt, {
          ...this.stamp(bill),
          shop_id: receipt.shopId,
          bill_no: receipt.billNo,
          customer_id: receipt.customerId,
          customer_name: receipt.customerName,
          receipt_date: receipt.receiptDate.getTime(),
          amount: receipt.amount,
          payment_method: receipt.paymentMethod,
          receipt_kind: receipt.receiptKind ?? null,
          reference_type: receipt.referenceType,
          reference_no: receipt.referenceNo,
          remark: receipt.remark,
          created_by: receipt.createdBy,
        }),
      ),
      ...(compiled.arFlows ?? []).map((flow) => this.account(bill, flow)),
      ...assetFlows.map((flow) =>
        row(CustomerAssetFlow, {
          ...this.stamp(bill),
          ...flowColumns(flow),
          customer_id: flow.customerId,
          asset_type: flow.assetType,
          delta: flow.delta,
        }),
      ),
      ...this.allocations(bill, compiled.allocations ?? []),
    ];
  }

  stock(bill: Bill, movements: readonly LedgerStockRow[]): ShopRow[] {
    return movements.map((movement) =>
      row(StockMovement, {
        ...this.stamp(bill),
        shop_id: movement.shopId,
        sku_business_id: movement.skuBusinessId,
        sku: movement.sku,
        type: movement.type,
        quantity: movement.quantity,
        total_cost: movement.totalCost,
        reference_type: movement.referenceType,
        reference_no: movement.referenceNo,
        operated_by: movement.operatedBy,
        occurred_at: movement.occurredAt.getTime(),
        operated_at: movement.occurredAt.getTime(),
        ...packColumns(movement),
      }),
    );
  }

  account(bill: Bill, flow: PartnerFlow): ShopRow {
    return row(PartnerArFlow, {
      ...this.stamp(bill),
      ...flowColumns(flow),
      partner_type: flow.partnerType,
      partner_id: flow.partnerId,
      amount: flow.amount,
    });
  }

  payment(bill: Bill, payment: Partial<Payment['raw']>): ShopRow {
    return row(Payment, {
      ...this.stamp(bill),
      shop_id: bill.shopId,
      payment_date: bill.billDate.getTime(),
      created_by: bill.operatedBy,
      ...payment,
    });
  }

  /** All allocations of one event are one operation. */
  allocations(bill: Bill, allocations: readonly LedgerAllocationRow[]): ShopRow[] {
    if (allocations.length === 0) return [];
    const operationId = this.random.id();
    return allocations.map((allocation) => {
      const { orderTable, orderBillNo, sourceBillNo } = allocation;
      const direction: SettlementDirection = orderTable === 'purchase_orders' ? 'payment' : 'receipt';
      const action = allocation.action === 'cancel' ? 'cancel' : 'allocate';
      const sourceType = resolveSettlementAllocationSourceKind(
        direction,
        sourceBillNo,
        allocation.sourceType,
      );
      const key = { sourceType, sourceBillNo, orderTable, orderBillNo, action, operationId };
      return row(SettlementAllocation, {
        ...this.stamp(bill),
        shop_id: allocation.shopId,
        direction,
        source_type: sourceType,
        source_bill_no: sourceBillNo,
        order_table: orderTable,
        order_bill_no: orderBillNo,
        allocation_key: buildSettlementAllocationKey(key),
        action,
        amount: allocation.amount,
        origin: SETTLEMENT_ALLOCATION_CLIENT_ORIGIN,
        operated_by: allocation.operatedBy,
        occurred_at: bill.billDate.getTime(),
      });
    });
  }
}

/** A customer's flow as it is compiled, or a supplier's. */
export interface PartnerFlow extends Omit<LedgerArFlowRow, 'partnerType'> {
  readonly partnerType: PartnerType;
}

function flowColumns(flow: Omit<LedgerArFlowRow, 'partnerType' | 'partnerId' | 'amount'>) {
  return {
    shop_id: flow.shopId,
    flow_type: flow.flowType,
    reference_type: flow.referenceType,
    reference_no: flow.referenceNo,
    remark: flow.remark,
    operated_by: flow.operatedBy,
    occurred_at: flow.occurredAt.getTime(),
    operated_at: flow.operatedAt.getTime(),
  };
}

/** The quantity, price and cost of a line that takes goods out of the stock or brings them back. */
export function costedColumns(detail: LedgerDetailRow) {
  return {
    quantity: detail.quantity,
    unit_price: detail.unitPrice,
    amount: detail.amount,
    unit_cost_snapshot: detail.unitCost,
    total_cost: detail.totalCost,
  };
}

function packColumns(line: Pick<LedgerStockRow, 'isPackPrice' | 'packRatio' | 'packUnitName'>) {
  return {
    is_pack_price: line.isPackPrice ?? false,
    pack_ratio: line.packRatio ?? null,
    pack_unit_name: line.packUnitName ?? null,
  };
}
