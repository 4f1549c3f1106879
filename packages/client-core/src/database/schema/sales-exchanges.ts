import { date, number, text } from '@marwinto/object-store';
import { documentLineModel, documentModel } from './document-models.ts';

/** An exchange: goods come back, others go out in their place, or both, and the difference is settled. */
export class SalesExchange extends documentModel('sales_exchanges', {
  bill_date: date,
  customer_id: text,
  customer_name: text.optional,
  return_total_amount: number,
  out_total_amount: number,
  discount_amount: number,
  /** Positive when the customer pays the difference, negative when the shop does; `paid_amount` has the same sign. */
  net_amount: number,
  paid_amount: number,
  payment_method: text.optional,
  /** The version row of the sale that was current when its goods came back. */
  original_order_id: text.optional.indexed,
}) {
  get isReturnOnly() {
    return this.outTotalAmount === 0;
  }

  get isExchange() {
    return this.outTotalAmount > 0 && this.returnTotalAmount > 0;
  }

  get isSalesOnly() {
    return this.returnTotalAmount === 0;
  }
}

const exchangeLine = {
  exchange_id: text,
  quantity: number,
  unit_price: number,
  amount: number,
  unit_cost_snapshot: number,
  total_cost: number,
};

export class SalesExchangeReturnDetail extends documentLineModel('sales_exchange_return_details', {
  ...exchangeLine,
  reason: text.optional,
  /** The version row of the sold line that comes back. */
  original_detail_id: text.optional.indexed,
}) {
  get exchange() {
    return this.related(SalesExchange, this.exchangeId);
  }
}

export class SalesExchangeOutDetail extends documentLineModel('sales_exchange_out_details', exchangeLine) {
  get exchange() {
    return this.related(SalesExchange, this.exchangeId);
  }
}
