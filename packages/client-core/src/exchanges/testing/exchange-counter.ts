/*
 * Lets a test sell goods and then exchange them or cancel the exchange on one database. Opening
 * waits for a sales counter, and an exchange service is then built from that counter's own
 * catalogue, online trade and synchronise parts, so sales and exchanges see the same rows.
 * Exchange parameters are filled from the item lists, and an exchange made with the defaults can
 * be cancelled with the defaults, because both use the same tenant and bill number.
 */
import type { Model, ModelClass, RowOf } from '@marwinto/object-store';
import { sumLineAmounts } from '@marwinto/shared/money';
import {
  CostFallbackService,
  MovingAverageCostService,
  StockWriteCostPolicyService,
} from '../../cost/index.ts';
import { CUSTOMER, SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { EventStore } from '../../documents/index.ts';
import type { SalesOrderCreateInput, SalesOrderItem } from '../../sales/index.ts';
import { type CounterOptions, TestCounter } from '../../sales/testing/counter.ts';
import { SkuMaterializer } from '../../sku-materialisation/index.ts';
import type { SalesExchangeCreateParams } from '../create-input.ts';
import { SalesExchangeService } from '../service.ts';

/** A counter that sells, takes back and exchanges. */
export class TestExchangeCounter {
  readonly counter: TestCounter;
  readonly service: SalesExchangeService;

  /**
   * Private because the sales counter opens asynchronously, which a constructor can't wait for;
   * open hands over a counter that is ready.
   */
  private constructor(counter: TestCounter) {
    const { catalogue, onlineTrade, synchronise } = counter;
    const { database } = catalogue;
    const costs = new CostFallbackService(database, new MovingAverageCostService(database));
    // The service and its SKU materializer get this same instance, so both follow one cost policy
    // over one database.
    const costPolicy = new StockWriteCostPolicyService(database, costs);
    this.counter = counter;
    this.service = new SalesExchangeService({
      ...catalogue,
      eventStore: new EventStore(database),
      costPolicy,
      skuMaterializer: new SkuMaterializer({ ...catalogue, costPolicy }),
      onlineTrade,
      synchronise,
    });
  }

  static async open(options?: CounterOptions): Promise<TestExchangeCounter> {
    return new TestExchangeCounter(await TestCounter.open(options));
  }

  get database() {
    return this.counter.catalogue.database;
  }

  rows<M extends Model>(model: ModelClass<M>): RowOf<M>[] {
    return this.counter.rows(model);
  }

  /** Answers the id of the sale's row. */
  async sell(items: readonly SalesOrderItem[], sale: Partial<SalesOrderCreateInput> = {}): Promise<string> {
    const { id } = await this.counter.sell(items, sale);
    return id;
  }

  exchange(
    returnItems: readonly SalesOrderItem[],
    exchangeItems: readonly SalesOrderItem[] = [],
    exchange: Partial<SalesExchangeCreateParams> = {},
  ) {
    return this.service.create(this.exchangeOf(returnItems, exchangeItems, exchange));
  }

  /**
   * Spreads the overrides last, so they replace computed values without recomputing the others.
   * Only discountAmount feeds into netAmount: returning 30 and taking out 100 with a discount of 5
   * gives 100 - 30 - 5 = 65. A test that overrides a total must therefore override netAmount too
   * if the two are to agree.
   */
  exchangeOf(
    returnItems: readonly SalesOrderItem[],
    exchangeItems: readonly SalesOrderItem[] = [],
    exchange: Partial<SalesExchangeCreateParams> = {},
  ): SalesExchangeCreateParams {
    const returnTotalAmount = sumLineAmounts(returnItems.map(priced));
    const outTotalAmount = sumLineAmounts(exchangeItems.map(priced));
    return {
      tenantId: TENANT,
      shopId: SHOP,
      operatedBy: SELLER,
      permissions: ['sales.return'],
      customerId: CUSTOMER,
      billNo: 'EX-1',
      paymentMethod: 'cash',
      returnItems,
      exchangeItems,
      returnTotalAmount,
      outTotalAmount,
      netAmount: outTotalAmount - returnTotalAmount - (exchange.discountAmount ?? 0),
      totalQuantity: [...returnItems, ...exchangeItems].reduce((sum, { quantity }) => sum + quantity, 0),
      ...exchange,
    };
  }

  cancel(billNo = 'EX-1') {
    return this.service.cancel({
      tenantId: TENANT,
      billNo,
      cancelledBy: SELLER,
      permissions: ['sales.return'],
    });
  }
}

/**
 * Counts a missing unit price as 0 in the totals, while the items themselves are passed on
 * unchanged.
 */
function priced({ unitPrice, quantity }: SalesOrderItem) {
  return { unitPrice: unitPrice ?? 0, quantity };
}
