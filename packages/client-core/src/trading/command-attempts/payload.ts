import type { CashSaleInput, LineAllocation, SaleItem } from '@marwinto/shared/bridge';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import { normalizeZero } from '@marwinto/shared/money';
import { isRecord, type UnknownRecord } from '@marwinto/shared/text';
import type { CommandAttemptAction } from './commands.ts';

/** Equal for inputs that mean the same: only blanks, the order of fields and absent fields make no difference. */
export function buildCommandPayloadDigest(
  action: CommandAttemptAction,
  input: object | null | undefined,
): string {
  const payload: UnknownRecord = { ...(action === 'createSale' && input ? contentOfSale(input) : input) };
  const { clientRequestId: _id, billNo: _billNo, ...content } = payload;
  return `${action}:${JSON.stringify(canonicalizeValue(content) ?? {})}`;
}

function canonicalizeValue(value: unknown): unknown {
  if (value === null || value === undefined) return undefined;
  if (typeof value === 'string') return value.trim() || undefined;
  if (typeof value === 'number') return normalizeZero(value);
  if (Array.isArray(value)) return value.map((item) => canonicalizeValue(item) ?? null);
  if (!isRecord(value)) return value;
  const names = Object.keys(value).sort();
  const fields = names.map((name) => [name, canonicalizeValue(value[name])] as const);
  return Object.fromEntries(fields.filter(([, field]) => field !== undefined));
}

/** Leaves out default values and sorts the cells of a matrix, so that sales that mean the same are equal. */
function contentOfSale({ requestId: _, ...sale }: Partial<CashSaleInput>) {
  return {
    customerId: sale.customerId,
    cash: sale.cash,
    discountAmount: sale.discountAmount || undefined,
    pointsUsed: sale.pointsUsed || undefined,
    pointsDiscountAmount: sale.pointsDiscountAmount || undefined,
    paymentMethod: sale.paymentMethod || DEFAULT_PAYMENT_METHOD,
    businessCalendarDay: sale.businessCalendarDay,
    remark: sale.remark,
    items: normalizeSaleLines(sale).map(({ productId, quantity, unitPrice, sellByPack, allocations }) => ({
      productId,
      quantity,
      unitPrice,
      sellByPack: sellByPack || undefined,
      allocations: allocations?.map(textOfCell).sort(),
    })),
  };
}

function textOfCell({ skuBusinessId, registration, quantity, unitPrice }: LineAllocation): string {
  const spec = registration && [registration.colorName, registration.sizeName];
  return JSON.stringify([skuBusinessId, spec, quantity, unitPrice]);
}

/** A sale of one line may carry the line's fields itself. */
export function normalizeSaleLines(sale: Partial<CashSaleInput>): readonly SaleItem[] {
  const { items, productId, quantity = 0, unitPrice = 0, sellByPack, allocations } = sale;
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
