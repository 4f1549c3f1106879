/*
 * Works out what a document adds to each ledger and to the stock, using only the rows handed in.
 * `MOVEMENTS` is looked up by the document's table: `money` takes the head and gives an amount per
 * ledger, while each entry of `goods` names a table of lines, the shop, and a signed quantity per
 * line. In `partner_ar_flows` a positive amount raises what the partner owes the shop, and a
 * negative one raises what the shop owes or lowers the partner's debt. Nothing is read or stored
 * here.
 */
import { safeSubtract, subtractQuantities } from '@marwinto/shared/money';
import { retailSettlementAmounts, STORED_VALUE_TOP_UP } from '@marwinto/shared/retail';
import type { SyncRecord } from '@marwinto/shared/sync';

/** The money and goods that a document books in the ledgers beside its own row. Its void takes the same back. */
export interface Movement {
  /** The families of reference types by which its ledger rows name the document. */
  readonly families: readonly string[];
  /**
   * Left out for stock checks and transfers, which concern no partner and also have no `money`.
   */
  readonly partner?: 'customer' | 'supplier';
  readonly money?: (document: SyncRecord) => Money;
  readonly goods?: readonly MovedLines[];
}

/** Amounts in yuan, by ledger. */
type Money = Readonly<Record<string, number>>;

/**
 * One way in which the lines move stock. A document may have several, and the same lines may serve
 * twice, as in a transfer.
 */
interface MovedLines {
  readonly lines: string;
  /** The field of the document that names the shop of the movement. */
  readonly shop: string;
  /** The quantity that a line adds to the stock of the shop. */
  readonly quantity: (line: SyncRecord) => number;
}

/**
 * Amounts and quantities pass through `Number`, so a quantity kept as the text "3" counts like 3.
 */
const arrives = ({ quantity }: SyncRecord) => Number(quantity);
const leaves = ({ quantity }: SyncRecord) => -Number(quantity);
const inShop = (lines: string, quantity: MovedLines['quantity']) => ({ lines, shop: 'shopId', quantity });

export const MOVEMENTS: Readonly<Record<string, Movement>> = {
  sales_orders: {
    families: ['sales'],
    partner: 'customer',
    money: (sale) => moneyOfTrade(sale, sale.finalAmount),
    goods: [inShop('sales_order_details', leaves)],
  },
  sales_exchanges: {
    families: ['sales_exchange_in', 'sales_exchange_out'],
    partner: 'customer',
    // The net amount may be below zero, when the goods taken back are worth more than those handed
    // out.
    money: (exchange) => moneyOfTrade(exchange, exchange.netAmount),
    goods: [inShop('sales_exchange_return_details', arrives), inShop('sales_exchange_out_details', leaves)],
  },
  purchase_orders: {
    families: ['purchase'],
    partner: 'supplier',
    // A purchase of 100 with 30 paid gives 30 − 100 = −70 for the partner, the part that the shop
    // still owes, and 30 in `payments`.
    money: ({ finalAmount, paidAmount }) => ({
      partner_ar_flows: safeSubtract(Number(paidAmount), Number(finalAmount)),
      payments: Number(paidAmount),
    }),
    goods: [inShop('purchase_order_details', arrives)],
  },
  purchase_returns: {
    families: ['purchase_return'],
    partner: 'supplier',
    money: ({ totalAmount }) => ({ partner_ar_flows: Number(totalAmount) }),
    goods: [inShop('purchase_return_details', leaves)],
  },
  receipts: {
    families: ['manual_receipt'],
    partner: 'customer',
    // A top-up of 50 adds 50 to the stored value and leaves the partner's balance alone. Another
    // receipt of 50 lowers that balance by 50.
    money: ({ receiptKind, amount }): Money =>
      receiptKind === STORED_VALUE_TOP_UP
        ? { customer_asset_flows: Number(amount) }
        : { partner_ar_flows: -Number(amount) },
  },
  payments: {
    families: ['manual_payment'],
    partner: 'supplier',
    money: ({ amount }) => ({ partner_ar_flows: Number(amount) }),
  },
  inventory_checks: {
    families: ['inventory_check'],
    goods: [
      inShop('inventory_check_details', ({ actualQuantity, bookQuantity }) =>
        subtractQuantities(Number(actualQuantity), Number(bookQuantity)),
      ),
    ],
  },
  inventory_transfers: {
    families: ['inventory_transfer', 'transfer'],
    goods: [
      { lines: 'inventory_transfer_details', shop: 'sourceShopId', quantity: leaves },
      { lines: 'inventory_transfer_details', shop: 'targetShopId', quantity: arrives },
    ],
  },
};

/**
 * The amount comes as its own argument because a sale keeps it in `finalAmount` and an exchange in
 * `netAmount`.
 */
function moneyOfTrade({ paidAmount, paymentMethod }: SyncRecord, amount: unknown) {
  const settled = retailSettlementAmounts(Number(amount), Number(paidAmount), String(paymentMethod));
  return {
    partner_ar_flows: settled.arDelta,
    receipts: settled.externalAmount,
    customer_asset_flows: settled.storedValueDelta,
  };
}
