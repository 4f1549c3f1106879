import type { Model, ModelClass, RowOf } from '@marwinto/object-store';
import type { CatalogScope } from '@marwinto/shared/bridge';
import type { RetailPointsSettings } from '@marwinto/shared/server-api';
import { DEFAULT_CUSTOMER } from '@marwinto/shared/tenant';
import {
  CostFallbackService,
  MovingAverageCostService,
  StockWriteCostPolicyService,
} from '../../cost/index.ts';
import { Customer, createDatabaseLocalStorage, StockMovement } from '../../database/index.ts';
import { CUSTOMER, SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { EventStore } from '../../documents/index.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import { ProductCreationPipeline } from '../../products/index.ts';
import { TestCatalogue } from '../../products/testing/catalogue.ts';
import { InventoryProjectionService, PartnerAccountProjectionService } from '../../projections/index.ts';
import { SkuMaterializer } from '../../sku-materialisation/index.ts';
import { confirmRetailPoints, confirmRetailSettlement } from '../../tenant-settings/index.ts';
import { OnlineTradeCommandClient, type V2Executor } from '../../trading/index.ts';
import type { CashSaleRuntime } from '../cash-sale/index.ts';
import type { SalesOrderCreateInput, SalesOrderItem } from '../create-input.ts';
import { SalesOrderService } from '../sales-order-service.ts';

export const WALK_IN = 'a0000000-0000-4000-8000-000000000010';

/** The seller at the counter. */
export const COUNTER_SCOPE: CatalogScope = {
  online: true,
  tenantId: TENANT,
  shopId: SHOP,
  userId: SELLER,
  permissions: ['sales.create', 'sales.view'],
};

export interface CounterOptions {
  readonly retail?: boolean;
  readonly points?: Partial<RetailPointsSettings>;
  /** The server's side of trades that the local books may not write. */
  readonly execute?: V2Executor;
  readonly synchronise?: () => Promise<void>;
}

const unreachable: V2Executor = () => Promise.reject(new Error('No server was expected'));

/** A counter with a catalogue, two customers and everything that sells. */
export class TestCounter {
  readonly catalogue: TestCatalogue;
  readonly service: SalesOrderService;
  readonly onlineTrade: OnlineTradeCommandClient;
  readonly runtime: CashSaleRuntime;
  readonly synchronise: CounterOptions['synchronise'];

  /** A second counter on the same catalogue is the program after a new start. */
  constructor(
    catalogue: TestCatalogue,
    execute: V2Executor = unreachable,
    synchronise?: CounterOptions['synchronise'],
  ) {
    const { database } = catalogue;
    const costs = new CostFallbackService(database, new MovingAverageCostService(database));
    const costPolicy = new StockWriteCostPolicyService(database, costs);
    this.catalogue = catalogue;
    this.synchronise = synchronise;
    this.onlineTrade = new OnlineTradeCommandClient(createDatabaseLocalStorage(database), execute);
    this.service = new SalesOrderService({
      ...catalogue,
      eventStore: new EventStore(database),
      costPolicy,
      skuMaterializer: new SkuMaterializer({ ...catalogue, costPolicy }),
      productCreation: new ProductCreationPipeline({ ...catalogue, readEnabledMeasureDimensions: () => [] }),
      onlineTrade: this.onlineTrade,
      synchronise,
    });
    this.runtime = {
      offlineWrites: catalogue.offlineWrites,
      sales: this.service,
      inventory: new InventoryProjectionService(database),
      accounts: new PartnerAccountProjectionService(database),
    };
  }

  static async open({
    retail = false,
    points = {},
    execute,
    synchronise,
  }: CounterOptions = {}): Promise<TestCounter> {
    const catalogue = await TestCatalogue.open();
    const { database } = catalogue;
    await storeCurrentRows(
      database,
      Customer,
      { id: CUSTOMER, name: '张三', phone: '13800000001' },
      { id: WALK_IN, name: DEFAULT_CUSTOMER.NAME, phone: DEFAULT_CUSTOMER.PHONE },
    );
    confirmRetailSettlement(database, TENANT, { enabled: retail });
    confirmRetailPoints(database, TENANT, points);
    return new TestCounter(catalogue, execute, synchronise);
  }

  /** Goods that came in at a cost. Answers a line that sells one piece. */
  async stock(
    code: string,
    quantity: number,
    totalCost: number,
    product: { readonly measureUnit?: string } = {},
  ): Promise<SalesOrderItem> {
    const productBusinessId = await this.catalogue.addProduct(code, product);
    const { business_id: skuBusinessId } = Object.values(this.catalogue.skus(productBusinessId))[0] ?? {};
    await storeCurrentRows(this.catalogue.database, StockMovement, {
      sku_business_id: skuBusinessId,
      type: 'purchase',
      quantity,
      total_cost: totalCost,
      occurred_at: 1,
    });
    return {
      productBusinessId,
      productCode: code,
      skuBusinessId,
      specMode: 'single',
      quantity: 1,
      ...product,
    };
  }

  sell(items: readonly SalesOrderItem[], sale: Partial<SalesOrderCreateInput> = {}) {
    return this.service.create(this.saleOf(items, sale));
  }

  saleOf(items: readonly SalesOrderItem[], sale: Partial<SalesOrderCreateInput> = {}): SalesOrderCreateInput {
    return {
      tenantId: TENANT,
      shopId: SHOP,
      operatedBy: SELLER,
      permissions: ['sales.create'],
      customerId: CUSTOMER,
      billNo: 'SO-20260101-120000-abc',
      paymentMethod: 'cash',
      items,
      ...sale,
    };
  }

  rows<M extends Model>(model: ModelClass<M>): RowOf<M>[] {
    return this.catalogue.database.collection(model).query().rows();
  }
}
