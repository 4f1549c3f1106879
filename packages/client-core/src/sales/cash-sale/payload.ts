import type { Database } from '@marwinto/object-store';
import type { CashSaleInput, CatalogScope } from '@marwinto/shared/bridge';
import { parseLocalDateOnly } from '@marwinto/shared/calendar';
import { DOCUMENT_PARTNER_LINKS } from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import { safeAdd, safeSubtract } from '@marwinto/shared/money';
import { findActivePartner } from '../../documents/index.ts';
import type { SalesOrderCreateInput, SalesOrderItem } from '../create-input.ts';
import {
  type FlatLineItem,
  type PricedProductLine,
  resolvePricedProductLine,
} from '../line-builder/index.ts';
import { normalizeSaleLines } from './same-sale.ts';

export interface CashSalePayload {
  readonly params: SalesOrderCreateInput;
  /** The same lines, one for each SKU. */
  readonly flatItems: readonly FlatLineItem[];
}

/** Prices a counter sale against the catalogue, and checks what is paid for it. */
export async function resolveCashSalePayload(
  database: Database,
  scope: CatalogScope,
  input: CashSaleInput,
  billNo: string,
): Promise<CashSalePayload> {
  const { tenantId, shopId, userId: operatedBy, permissions } = scope;
  const saleLines = normalizeSaleLines(input);
  if (saleLines.length === 0) throw new Error('请至少添加一个销售商品');
  const customer = findActivePartner(
    database,
    tenantId,
    DOCUMENT_PARTNER_LINKS.sales_orders,
    input.customerId,
  );
  if (!customer) throw new Error('请选择有效客户');

  const lines: PricedProductLine[] = [];
  for (const { productId, ...line } of saleLines) {
    const options = { measureError: '暂不支持连续计量商品销售', allowSingleRegistration: true };
    lines.push(
      await resolvePricedProductLine(database, tenantId, { ...line, productBusinessId: productId }, options),
    );
  }
  checkAmounts(input, safeAdd(...lines.map(({ expectedTotal }) => expectedTotal)));

  const { pointsUsed = 0, pointsDiscountAmount = 0, businessCalendarDay } = input;
  const remark = input.remark?.trim();
  return {
    params: {
      billNo,
      tenantId,
      shopId,
      operatedBy,
      permissions,
      customerId: customer.id,
      customerName: customer.name,
      discountAmount: input.discountAmount ?? 0,
      paidAmount: input.cash,
      paymentMethod: input.paymentMethod || DEFAULT_PAYMENT_METHOD,
      items: lines.map(toOrderItem),
      ...(businessCalendarDay && { billDate: parseLocalDateOnly(businessCalendarDay) }),
      ...(pointsUsed > 0 && { pointsUsed }),
      ...(pointsDiscountAmount > 0 && { pointsDiscountAmount }),
      ...(remark && { remark }),
      ...(input.requestId && { clientRequestId: input.requestId }),
    },
    flatItems: lines.flatMap(({ flatItems }) => flatItems),
  };
}

function checkAmounts(input: CashSaleInput, total: number): void {
  const { discountAmount = 0, pointsUsed = 0, pointsDiscountAmount = 0, cash } = input;
  if (!isWithin(discountAmount, total)) throw new Error('优惠金额不能超过应收总额');
  if (!Number.isInteger(pointsUsed) || pointsUsed < 0) throw new Error('抵扣积分必须为非负整数');
  const afterDiscount = safeSubtract(total, discountAmount);
  if (!isWithin(pointsDiscountAmount, afterDiscount)) throw new Error('优惠及积分抵扣金额不能超过应收总额');
  if (!isWithin(cash, safeSubtract(afterDiscount, pointsDiscountAmount))) {
    throw new Error('请核对数量、单价和实收金额');
  }
}

function isWithin(amount: number, limit: number): boolean {
  return Number.isFinite(amount) && amount >= 0 && amount <= limit;
}

function toOrderItem({
  flatItems: _items,
  expectedTotal: _total,
  allocationKeys: _keys,
  ...line
}: PricedProductLine): SalesOrderItem {
  return line;
}
