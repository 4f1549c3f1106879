import type { ShopRow } from '@marwinto/local-server/books';
import { addQuantities, safeAdd } from '@marwinto/shared/money';
import { type Sku, stockOf } from './catalogue.ts';
import { OpenDocuments } from './open-documents.ts';
import type { Customer, Supplier } from './partners.ts';

type AssetType = 'stored_value' | 'points';

/** The sums of the ledgers so far. They follow from the rows alone, so that the two can't disagree. */
export class Books {
  readonly receivables = new OpenDocuments<Customer>();
  readonly payables = new OpenDocuments<Supplier>();
  movementCount = 0;
  /** The stock in base units, over all shops. */
  stockQuantity = 0;
  private readonly skus: ReadonlyMap<string, Sku>;
  private readonly accounts = new Map<string, number>();
  private readonly assets = new Map<string, number>();

  constructor(skus: ReadonlyMap<string, Sku>) {
    this.skus = skus;
  }

  post(rows: readonly ShopRow[]): void {
    for (const { table, values } of rows) {
      switch (table) {
        case 'stock_movements':
          this.move(values);
          break;
        case 'partner_ar_flows':
          add(this.accounts, `${values.shop_id}${values.partner_id}`, Number(values.amount));
          break;
        case 'customer_asset_flows':
          add(this.assets, assetKeyOf(values), Number(values.delta));
          break;
        case 'settlement_allocations':
          this.openDocumentsOf(values).allocate(String(values.order_bill_no), Number(values.amount));
      }
    }
  }

  /** Positive when a customer owes the shop, negative when the shop owes a supplier. */
  accountBalance(shopId: string, partnerId: string): number {
    return this.accounts.get(shopId + partnerId) ?? 0;
  }

  assetBalance(type: AssetType, shopId: string, customerId: string): number {
    return this.assets.get(shopId + customerId + type) ?? 0;
  }

  /** Whether the points and the stored value that the rows brought are still there. */
  canWithdrawAssets(rows: readonly ShopRow[]): boolean {
    const brought = new Map<string, number>();
    for (const { values } of assetFlowsOf(rows)) add(brought, assetKeyOf(values), Number(values.delta));
    return [...brought].every(([key, delta]) => (this.assets.get(key) ?? 0) >= delta);
  }

  /** The asset flows of a voided document have no reversal: they stop counting. */
  withdrawAssets(rows: readonly ShopRow[]): void {
    for (const { values } of assetFlowsOf(rows)) add(this.assets, assetKeyOf(values), -Number(values.delta));
  }

  /** Whether all goods that the movements take away are there. */
  canMove(rows: readonly ShopRow[]): boolean {
    return rows.every(({ table, values }) => {
      if (table !== 'stock_movements') return true;
      const { inventoryQty } = stockOf(this.skuOf(values), String(values.shop_id));
      return inventoryQty + Number(values.quantity) >= 0;
    });
  }

  private openDocumentsOf({ order_table: table }: ShopRow['values']) {
    return table === 'purchase_orders' ? this.payables : this.receivables;
  }

  private move(movement: ShopRow['values']): void {
    const sku = this.skuOf(movement);
    const shopId = String(movement.shop_id);
    const quantity = Number(movement.quantity);
    const { inventoryQty, inventoryValue } = stockOf(sku, shopId);
    sku.stock.set(shopId, {
      inventoryQty: addQuantities(inventoryQty, quantity),
      inventoryValue: safeAdd(inventoryValue, Number(movement.total_cost)),
    });
    this.stockQuantity += quantity;
    this.movementCount++;
  }

  private skuOf({ sku_business_id: id }: ShopRow['values']): Sku {
    const sku = this.skus.get(String(id));
    if (!sku) throw new Error(`There is no SKU ${id}`);
    return sku;
  }
}

function assetFlowsOf(rows: readonly ShopRow[]): readonly ShopRow[] {
  return rows.filter(({ table }) => table === 'customer_asset_flows');
}

function assetKeyOf({ shop_id, customer_id, asset_type }: ShopRow['values']): string {
  return `${shop_id}${customer_id}${asset_type}`;
}

function add(sums: Map<string, number>, key: string, amount: number): void {
  sums.set(key, safeAdd(sums.get(key) ?? 0, amount));
}
