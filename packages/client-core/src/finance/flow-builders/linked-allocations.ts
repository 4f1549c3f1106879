import { allocatePaymentToOrders, type OrderAllocation } from '@marwinto/shared/finance';

export type OrderAllocationLine = OrderAllocation;

export interface LinkedOrder {
  readonly orderId: string;
  readonly billNo: string;
  /** The unpaid amount at the time when the settlement was planned. */
  readonly unpaidAmount: number;
  readonly documentType?: 'sales_order' | 'sales_exchange' | undefined;
}

/** Spreads the amount over the documents in their order, each up to what it owes. */
export function computeLinkedOrderAllocations(
  linkedOrders: readonly LinkedOrder[],
  amount: number,
): OrderAllocationLine[] {
  return allocatePaymentToOrders(
    linkedOrders.map(({ orderId: id, billNo, unpaidAmount }) => ({ id, billNo, unpaidAmount })),
    amount,
  );
}

/** Separates the allocations to sales from those to exchanges. */
export function splitLinkedReceiptAllocations<Line extends { readonly billNo: string }>(
  allocations: readonly Line[],
  linkedOrders: readonly Pick<LinkedOrder, 'billNo' | 'documentType'>[],
): { readonly salesAllocations: Line[]; readonly exchangeAllocations: Line[] } {
  const types = new Map(linkedOrders.map(({ billNo, documentType }) => [billNo, documentType]));
  const isExchange = ({ billNo }: Line) => types.get(billNo) === 'sales_exchange';
  return {
    salesAllocations: allocations.filter((line) => !isExchange(line)),
    exchangeAllocations: allocations.filter(isExchange),
  };
}
