import type { Database } from '@marwinto/object-store';
import type { CashSaleInput, CatalogScope } from '@marwinto/shared/bridge';
import { parseLocalDateOnly } from '@marwinto/shared/calendar';
import { DOCUMENT_PARTNER_LINKS } from '@marwinto/shared/documents';
import { buildVoidReopenOrderRemark, DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import {
  type FlatLineItem,
  type PricedProductLine,
  resolvePricedProductLine,
} from '../../document-lines/index.ts';
import { requireActivePartner } from '../../documents/index.ts';
import { normalizeSaleLines } from '../../trading/index.ts';
import type { SalesOrderCreateInput, SalesOrderItem } from '../create-input.ts';

export interface CashSalePayload {
  readonly params: SalesOrderCreateInput;
  /** The same lines, split into one for each SKU. */
  readonly flatItems: readonly FlatLineItem[];
}

/** The lines of a counter sale, found in the catalogue and counted in base units. */
export async function resolveCashSalePayload(
  database: Database,
  scope: CatalogScope,
  input: CashSaleInput,
  billNo: string,
): Promise<CashSalePayload> {
  const { tenantId, shopId, userId: operatedBy, permissions } = scope;
  const customer = requireActivePartner(
    database,
    tenantId,
    DOCUMENT_PARTNER_LINKS.sales_orders,
    input.customerId,
  );

  const lines: PricedProductLine[] = [];
  for (const { productId, ...line } of normalizeSaleLines(input)) {
    const options = { measureError: '暂不支持连续计量商品销售', allowSingleRegistration: true };
    lines.push(
      await resolvePricedProductLine(database, tenantId, { ...line, productBusinessId: productId }, options),
    );
  }

  const { pointsUsed = 0, pointsDiscountAmount = 0, businessCalendarDay, replacesBillNo } = input;
  const ownRemark = input.remark?.trim();
  const remark = replacesBillNo ? buildVoidReopenOrderRemark(replacesBillNo, ownRemark) : ownRemark;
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

function toOrderItem({
  flatItems: _items,
  expectedTotal: _total,
  allocationKeys: _keys,
  ...line
}: PricedProductLine): SalesOrderItem {
  return line;
}
