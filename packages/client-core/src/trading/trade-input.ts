import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import { buildPackDetailFieldsForProduct } from '@marwinto/shared/pricing';
import { isV2SalesPaymentMethod, RETAIL_METHOD_NAMES } from '@marwinto/shared/retail';
import type { TradeLine, V2EndpointInput } from '@marwinto/shared/server-api';
import { isMatrixSkuState, type SkuState } from '@marwinto/shared/sku';
import type { LinePackFields, ProductMeasureFields } from '@marwinto/shared/units';
import { ValidationError } from '../database/index.ts';

type MaybeText = string | null | undefined;

/** A line that stands on one SKU. */
export interface ResolvedTradeLine extends LinePackFields, ProductMeasureFields {
  readonly productBusinessId: string;
  readonly productCode?: MaybeText;
  readonly productName?: MaybeText;
  readonly skuBusinessId: string;
  readonly originalDetailId?: MaybeText;
  readonly sku?: MaybeText;
  readonly skuCode?: MaybeText;
  readonly colorName?: MaybeText;
  readonly sizeName?: MaybeText;
  readonly skuState?: SkuState | null | undefined;
  readonly quantity: number;
  readonly unitPrice: number;
  readonly costPrice?: number | null | undefined;
  readonly amount?: number | null | undefined;
}

export function mapOrderItemToV2Input(item: ResolvedTradeLine): TradeLine {
  if (isMatrixSkuState(item.skuState)) throw new Error('未展开的多规格矩阵行不能直接映射为 V2 SKU 明细');
  return {
    productBusinessId: item.productBusinessId,
    productCode: item.productCode ?? '',
    productName: item.productName || undefined,
    skuBusinessId: item.skuBusinessId,
    originalDetailId: item.originalDetailId || undefined,
    sku: item.sku || item.skuCode || undefined,
    colorName: item.colorName || undefined,
    sizeName: item.sizeName || undefined,
    quantity: item.quantity,
    unitPrice: item.unitPrice,
    costPrice: item.costPrice ?? undefined,
    amount: item.amount ?? undefined,
    ...buildPackDetailFieldsForProduct({ ...item, measureUnit: item.measureUnit ?? null }),
  };
}

/** A sale as the server takes it. The discount is the manual one: the server works out what the points pay. */
export interface SaleTradeParams {
  readonly customerId: string;
  readonly clientRequestId?: MaybeText;
  /** The calendar day of the trade, when it isn't today. */
  readonly businessDate?: MaybeText;
  readonly discountAmount?: number | null | undefined;
  readonly paidAmount?: number | null | undefined;
  readonly paymentMethod?: MaybeText;
  readonly pointsUsed?: number | null | undefined;
  readonly remark?: MaybeText;
  readonly items: readonly ResolvedTradeLine[];
}

export function buildSaleCommandInput(params: SaleTradeParams): V2EndpointInput<'retail.createSale'> {
  const paymentMethod = params.paymentMethod || DEFAULT_PAYMENT_METHOD;
  if (!isV2SalesPaymentMethod(paymentMethod)) {
    throw new ValidationError(
      `零售与V2开单仅支持${RETAIL_METHOD_NAMES}`,
      `这笔开单仅支持${RETAIL_METHOD_NAMES}`,
    );
  }
  return {
    clientRequestId: params.clientRequestId || undefined,
    customerId: params.customerId,
    businessDate: params.businessDate || undefined,
    discount: params.discountAmount ?? 0,
    paidAmount: params.paidAmount ?? 0,
    paymentMethod,
    pointsRedeemed: params.pointsUsed ?? undefined,
    remark: params.remark || undefined,
    items: params.items.map(mapOrderItemToV2Input),
  };
}

/** `requestId` is the id of the preorder. */
export function buildPreorderV2CheckoutInput({
  requestId,
  ...sale
}: SaleTradeParams & { readonly requestId: string }): V2EndpointInput<'preorder.checkout'> {
  return { ...buildSaleCommandInput(sale), requestId };
}
