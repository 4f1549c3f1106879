import type { CashSaleInput, LineAllocation, SaleItem } from '@marwinto/shared/bridge';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';

/** A sale of one line may carry the line's fields itself. */
export function normalizeSaleLines(input: Partial<CashSaleInput>): readonly SaleItem[] {
  const { items, productId, quantity = 0, unitPrice = 0, sellByPack, allocations } = input;
  if (items && items.length > 0) return items;
  if (!productId) return [];
  return [
    {
      productId,
      quantity,
      unitPrice,
      ...(sellByPack && { sellByPack }),
      ...(allocations && { allocations }),
    },
  ];
}

/** Whether two submissions of one form mean the same sale. */
export function sameSaleInput(left: CashSaleInput, right: CashSaleInput): boolean {
  return canonicalText(left) === canonicalText(right);
}

function canonicalText(sale: CashSaleInput): string {
  return JSON.stringify([
    sale.customerId,
    Number(sale.cash),
    sale.discountAmount ?? 0,
    Number(sale.pointsUsed || 0),
    Number(sale.pointsDiscountAmount || 0),
    sale.paymentMethod ?? DEFAULT_PAYMENT_METHOD,
    sale.businessCalendarDay ?? '',
    sale.remark?.trim() ?? '',
    normalizeSaleLines(sale).map((line) => [
      line.productId,
      Number(line.quantity),
      Number(line.unitPrice),
      line.sellByPack ?? false,
      normalizeAllocations(line.allocations),
    ]),
  ]);
}

/** In an order of their own: the cells of a matrix have none. */
function normalizeAllocations(allocations: readonly LineAllocation[] = []): readonly string[] {
  return allocations
    .map(({ skuBusinessId, registration, quantity, unitPrice }) =>
      JSON.stringify([
        skuBusinessId,
        registration ? [registration.colorName, registration.sizeName] : null,
        Number(quantity),
        Number(unitPrice),
      ]),
    )
    .sort();
}
