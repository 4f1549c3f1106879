/*
 * Makes the two events that change stock without a partner or a payment: a count that corrects the
 * books, and a move between two shops. Both pick SKUs that are in stock, turn them into detail
 * rows and derive movements from those. The same movements serve the stock rows and the reversal
 * that is remembered for a later void, so the two cannot drift apart. When no stock is found, both
 * give up before they ask for a bill.
 */
import {
  InventoryCheck,
  InventoryCheckDetail,
  InventoryTransfer,
  InventoryTransferDetail,
} from '@marwinto/client-core/database';
import { row } from '@marwinto/local-server/books';
import { buildDetailRows } from '@marwinto/shared/ledger';
import { addQuantities, safeAdd } from '@marwinto/shared/money';
import { REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import type { Business, ShopEvent } from './business.ts';
import { stockOf } from './catalogue.ts';
import { lineItem, pickStock, quantityOf, takeFromStock } from './lines.ts';
import { movementOf, reverseMovements } from './stock-rows.ts';

const TRANSFER_REFERENCE = 'inventory_transfer';

/** Counts some styles, and corrects the books where they are wrong. */
export function checkStock(business: Business): ShopEvent | undefined {
  const { random, write } = business;
  const shopId = business.pickShop();
  const skus = pickStock(business, shopId, [2, 5], [2, 8]);
  if (skus.length === 0) return undefined;

  const bill = business.bill('CHK', shopId);
  const counts = skus.map((sku) => {
    // The loss is capped by what the shop has, so the counted quantity cannot fall below zero.
    // With 12 single pieces in the books, a loss of 2 gives a count of 10 and a gain of 2 gives
    // 14. As the picked SKUs have at least one step in stock, the difference is not zero.
    const missing = takeFromStock(random, sku, shopId, [1, 2]);
    const difference = random.chance(0.7) ? -missing : quantityOf(sku, random.between(1, 2));
    const bookQuantity = stockOf(sku, shopId).inventoryQty;
    return { sku, bookQuantity, difference, actualQuantity: addQuantities(bookQuantity, difference) };
  });
  // The detail rows take the size of the difference without its sign; the movement type chosen
  // below tells gain from loss.
  const details = buildDetailRows(
    counts.map(({ sku, difference }) => ({
      ...lineItem(sku, shopId, Math.abs(difference), 0),
      preciseCost: undefined,
    })),
  );
  // Details and counts are paired by index, so the rows must come back one for one and in the
  // order of the items.
  const lines = details.map((detail, index) => {
    const { bookQuantity = 0, actualQuantity = 0, difference = 0 } = counts[index] ?? {};
    const type = difference > 0 ? STOCK_MOVEMENT_TYPES.CHECK_GAIN : STOCK_MOVEMENT_TYPES.CHECK_LOSS;
    return {
      detail,
      bookQuantity,
      actualQuantity,
      movement: movementOf(bill, detail, type, REFERENCE_TYPES.CHECK),
    };
  });
  const movements = lines.map(({ movement }) => movement);

  const time = bill.billDate.getTime();
  // The total is the sum of what was counted, while both difference fields are summed from the
  // movements and so agree with the stock rows.
  const header = {
    ...write.header(bill),
    check_date: time,
    status: 'confirmed',
    total_quantity: addQuantities(...lines.map(({ actualQuantity }) => actualQuantity)),
    diff_quantity: addQuantities(...movements.map(({ quantity }) => quantity)),
    diff_amount: safeAdd(...movements.map(({ totalCost }) => totalCost)),
    completed_at: time,
    completed_by: bill.operatedBy,
  };
  const rows = [
    row(InventoryCheck, header),
    ...lines.map(({ detail, bookQuantity, actualQuantity }) =>
      row(InventoryCheckDetail, {
        ...write.line(bill, detail),
        check_id: header.id,
        book_quantity: bookQuantity,
        actual_quantity: actualQuantity,
        cost_price: detail.unitCost,
      }),
    ),
    ...write.stock(bill, movements),
  ];
  business.remember({
    bill,
    rows,
    reverse: (cancellation) => write.stock(cancellation, reverseMovements(cancellation, movements)),
  });
  return { kind: 'check', rows };
}

/** Goods move to a shop that has less of them, together with their cost. */
export function transferStock(business: Business): ShopEvent | undefined {
  const { random, write, identity } = business;
  const shopId = business.pickShop();
  // The source shop is left out, so goods cannot be sent to where they already are. This needs a
  // business with at least two shops.
  const targetShopId = random.pick(identity.shopIds.filter((id) => id !== shopId));
  const skus = pickStock(business, shopId, [1, 4], [2, 6]);
  if (skus.length === 0) return undefined;

  const bill = business.bill('TRF', shopId);
  // Up to six steps of each SKU leave, but no more than the shop has. The unit price is 0 because
  // nothing is sold.
  const details = buildDetailRows(
    skus.map((sku) => lineItem(sku, shopId, takeFromStock(random, sku, shopId, [1, 6]), 0)),
    { trackPreciseStock: true },
  );
  // Each detail gives two movements, one out of the source and one into the target. Both are made
  // from the same detail, so quantity and cost match; the second differs in its type and in the
  // shop of its bill.
  const movements = details.flatMap((detail) => [
    movementOf(bill, detail, STOCK_MOVEMENT_TYPES.TRANSFER_OUT, TRANSFER_REFERENCE),
    movementOf(
      { ...bill, shopId: targetShopId },
      detail,
      STOCK_MOVEMENT_TYPES.TRANSFER_IN,
      TRANSFER_REFERENCE,
    ),
  ]);
  const header = {
    ...write.header(bill),
    bill_date: bill.billDate.getTime(),
    status: 'confirmed',
    source_shop_id: shopId,
    target_shop_id: targetShopId,
    total_quantity: addQuantities(...details.map(({ quantity }) => quantity)),
    total_lines: details.length,
  };
  const rows = [
    row(InventoryTransfer, header),
    ...write.stock(bill, movements),
    ...details.map((detail) =>
      row(InventoryTransferDetail, {
        ...write.line(bill, detail),
        transfer_id: header.id,
        quantity: detail.quantity,
        unit_cost_snapshot: detail.unitCost,
        total_cost: detail.totalCost,
      }),
    ),
  ];
  business.remember({
    bill,
    rows,
    // Both sides of the transfer are in `movements`, so a void takes back the two together.
    reverse: (cancellation) => write.stock(cancellation, reverseMovements(cancellation, movements)),
  });
  return { kind: 'transfer', rows };
}
