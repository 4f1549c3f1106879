/*
 * Buys goods from suppliers and sends some back, as bills complete with stock, money and detail
 * rows. New styles and restocking differ only in how they choose the SKUs; both end in purchase,
 * which books the order and adds it to the open payables. A return draws on those payables,
 * crediting its amount against what is still owed to the same supplier. Each bill is remembered
 * together with a function that produces the rows of its cancellation, built from the same
 * movements and amounts as the booking.
 */
import {
  PurchaseOrder,
  PurchaseOrderDetail,
  PurchaseReturn,
  PurchaseReturnDetail,
} from '@marwinto/client-core/database';
import { type Bill, costedColumns, row, type ShopRow } from '@marwinto/local-server/books';
import { calculatePurchaseTotals, resolveOrderPaymentStatus } from '@marwinto/shared/documents';
import { planReturnCreditAllocation } from '@marwinto/shared/finance';
import { buildDetailRows } from '@marwinto/shared/ledger';
import { lineAmount, safeDivide } from '@marwinto/shared/money';
import { PAYMENT_METHODS, REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import type { Business, ShopEvent } from './business.ts';
import { type Product, type Sku, stockOf } from './catalogue.ts';
import { isInStock, lineItem, quantityOf, type Range, takeFromStock } from './lines.ts';
import { toCandidate } from './open-documents.ts';
import type { Supplier } from './partners.ts';
import { movementOf, reverseMovements } from './stock-rows.ts';
import { allocationsOf, purchaseMoney, returnMoney } from './supplier-money.ts';

const PIECES_BOUGHT: Range = [4, 24];
/**
 * Counts styles from the end of the supplier's list, not SKUs.
 */
const STYLES_RESTOCKED = 20;
const METHODS = Object.values(PAYMENT_METHODS);

/** New styles are filed with the purchase that brings the first of them. */
export function buyNewStyles(business: Business): ShopEvent {
  const { random, catalogue, size } = business;
  const supplier = random.pickEarly(business.suppliers);
  const bill = business.bill('PO');
  const products: Product[] = [];
  const rows: ShopRow[] = [];
  const styles = random.between(1, 3);
  // Stops at the drawn number of styles or when the catalogue holds as many SKUs as planned. Each
  // filing is told how much room is left: with 990 of 1000 SKUs filed, it is given 10.
  while (products.length < styles && catalogue.skus.size < size.skus) {
    const filed = catalogue.file(bill, supplier, size.skus - catalogue.skus.size);
    products.push(filed.product);
    rows.push(...filed.rows);
  }
  return purchase(
    business,
    bill,
    supplier,
    products.flatMap(({ skus }) => skus),
    rows,
  );
}

/** Buys more of the newest styles of one supplier. */
export function restock(business: Business): ShopEvent {
  const { random, catalogue } = business;
  // The supplier follows from a product, so one with many recent styles is chosen more often and
  // one without products not at all.
  const { supplier } = random.pickLate(catalogue.products);
  const styles = random.sample(supplier.products.slice(-STYLES_RESTOCKED), random.between(1, 4));
  const skus = styles.flatMap(({ skus }) => random.sample(skus, random.between(2, 12)));
  return purchase(business, business.bill('PO'), supplier, skus, []);
}

/**
 * Takes the rows of newly filed products along, so that they are part of the same event as the
 * order; restocking passes none.
 */
function purchase(
  business: Business,
  bill: Bill,
  supplier: Supplier,
  skus: readonly Sku[],
  productRows: readonly ShopRow[],
): ShopEvent {
  const { random, write, books } = business;
  const items = skus.map((sku) =>
    lineItem(sku, bill.shopId, quantityOf(sku, random.between(...PIECES_BOUGHT)), sku.product.cost),
  );
  // The totals are worked out twice: first for the final amount, from which the payment is
  // derived, then with that payment included.
  const { finalAmount } = calculatePurchaseTotals(items);
  // Two of the six shares are 0 and two are 1, so a third of the purchases stay unpaid and a third
  // are paid in full. The rest pay 30% or half: 300 or 500 of 1000.
  const paidAmount = lineAmount(finalAmount, random.pick([0, 0, 0.3, 0.5, 1, 1]));
  const totals = calculatePurchaseTotals(items, 0, finalAmount, paidAmount);
  const details = buildDetailRows(items);
  // The goods enter the stock at what they were bought for.
  const movements = details.map((detail) =>
    movementOf(
      bill,
      { ...detail, totalCost: detail.amount },
      STOCK_MOVEMENT_TYPES.PURCHASE,
      REFERENCE_TYPES.PURCHASE,
    ),
  );
  // The method is drawn once and kept, so that a cancellation takes the money back the way it was
  // paid.
  const settlement = { supplier, finalAmount, paidAmount, paymentMethod: random.pick(METHODS) };

  const header = {
    ...write.header(bill),
    bill_date: bill.billDate.getTime(),
    status: resolveOrderPaymentStatus(finalAmount, paidAmount),
    supplier_id: supplier.id,
    supplier_name: supplier.name,
    total_quantity: totals.totalQuantity,
    total_amount: totals.totalAmount,
    discount_amount: totals.discountAmount,
    final_amount: finalAmount,
    paid_amount: paidAmount,
  };
  // Product rows come ahead of the order and its details, which refer to those products. The
  // details point to the header through its id.
  const rows = [
    ...productRows,
    row(PurchaseOrder, header),
    ...write.stock(bill, movements),
    ...details.map((detail) =>
      row(PurchaseOrderDetail, {
        ...write.line(bill, detail),
        order_id: header.id,
        quantity: detail.quantity,
        unit_price: detail.unitPrice,
        amount: detail.amount,
      }),
    ),
    ...purchaseMoney(write, bill, 'create', settlement),
  ];
  // Entered with the amount already paid, so that later payments and return credits are measured
  // against the remainder.
  books.payables.add(bill, {
    id: header.id,
    orderTable: 'purchase_orders',
    partner: supplier,
    finalAmount,
    paidAmount,
  });
  business.remember({
    bill,
    rows,
    // Runs later, under the bill of the cancellation, and relies on the movements and settlement
    // captured here; neither may be changed after booking.
    reverse: (cancellation) => [
      ...write.stock(cancellation, reverseMovements(cancellation, movements)),
      ...purchaseMoney(write, cancellation, 'cancel', settlement),
    ],
  });
  return { kind: 'purchase', rows };
}

/** Goods that don't sell go back, and pay for what the shop still owes. */
export function returnPurchase(business: Business): ShopEvent | undefined {
  const { random, catalogue, books, write } = business;
  const shopId = business.pickShop();
  const { supplier } = random.pick(catalogue.products);
  // Only goods this very shop has in stock can go back, whichever shop they were bought for.
  const stocked = supplier.products.flatMap(({ skus }) => skus).filter((sku) => isInStock(sku, shopId));
  // Leaves before a bill is opened, so an attempt without goods books nothing.
  if (stocked.length === 0) return undefined;

  const bill = business.bill('PR', shopId);
  // The supplier credits the purchase cost, while the stock gives up the goods at the shop's
  // average cost. That average overrides the line's own cost price and is read after takeFromStock
  // has run, so the order of these properties matters.
  const details = buildDetailRows(
    random.sample(stocked, random.between(1, 6)).map((sku) => ({
      ...lineItem(sku, shopId, takeFromStock(random, sku, shopId, [1, 5]), sku.product.cost),
      preciseCost: undefined,
      costPrice: averageCostOf(sku, shopId),
    })),
  );
  const { totalQuantity, totalAmount } = calculatePurchaseTotals(details);
  const movements = details.map((detail) =>
    movementOf(bill, detail, STOCK_MOVEMENT_TYPES.PURCHASE_RETURN, REFERENCE_TYPES.PURCHASE_RETURN),
  );
  // Spreads the credit over the supplier's open documents of this shop. The resulting allocations
  // are kept for the cancellation, which undoes the same ones instead of planning anew.
  const { allocations } = planReturnCreditAllocation({
    creditAmount: totalAmount,
    candidates: books.payables.of(shopId, supplier.id).map(toCandidate),
  });

  const header = {
    ...write.header(bill),
    bill_date: bill.billDate.getTime(),
    status: 'confirmed',
    supplier_id: supplier.id,
    supplier_name: supplier.name,
    total_quantity: totalQuantity,
    total_amount: totalAmount,
  };
  const rows = [
    row(PurchaseReturn, header),
    ...write.stock(bill, movements),
    ...details.map((detail) =>
      row(PurchaseReturnDetail, {
        ...write.line(bill, detail),
        ...costedColumns(detail),
        return_id: header.id,
      }),
    ),
    ...returnMoney(write, bill, 'create', supplier, totalAmount),
    ...write.allocations(bill, allocationsOf(bill, 'create', allocations)),
  ];
  business.remember({
    bill,
    rows,
    reverse: (cancellation) => [
      ...write.stock(cancellation, reverseMovements(cancellation, movements)),
      ...returnMoney(write, cancellation, 'cancel', supplier, totalAmount),
      ...write.allocations(cancellation, allocationsOf(cancellation, 'cancel', allocations)),
    ],
  });
  return { kind: 'purchaseReturn', rows };
}

function averageCostOf(sku: Sku, shopId: string): number {
  const { inventoryQty, inventoryValue } = stockOf(sku, shopId);
  // Ten pieces worth 250 cost 25 each. With no pieces left there is nothing to divide by, so the
  // product's purchase cost stands in.
  return inventoryQty > 0 ? safeDivide(inventoryValue, inventoryQty) : sku.product.cost;
}
