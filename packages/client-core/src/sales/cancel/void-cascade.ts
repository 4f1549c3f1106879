import { createLogger } from '../../diagnostics/index.ts';
import type { SalesOrderVoidLinkedReceiptItem } from './linked-receipts.ts';

type Item = SalesOrderVoidLinkedReceiptItem;
type ItemWithCustomer = Item & { readonly customerId: string };

interface ReceiptVoids {
  /** The receipts in the order in which their voids were tried. */
  readonly voidedReceiptSourceBillNos: readonly string[];
  readonly failedReceiptSourceBillNos: readonly string[];
}

export interface SalesOrderVoidCascadeResult<Order> extends ReceiptVoids {
  readonly cancelledOrder: Order;
  readonly voidedReceiptItems: readonly Item[];
  readonly failedReceiptItems: readonly Item[];
  /** The receipts that stay in force: their money is the customer's credit. */
  readonly retainedReceiptItems: readonly Item[];
}

const log = createLogger('SalesOrderVoid');

/** Voids a sale, then the receipts that paid nothing else. A receipt that fails doesn't bring the sale back. */
export async function executeSalesOrderVoidCascade<Order>({
  cancelOrder,
  afterCancelOrder,
  canVoidLinkedReceipt,
  items,
  voidReceipt,
}: {
  readonly cancelOrder: () => Promise<Order>;
  readonly afterCancelOrder?: ((order: Order) => Promise<unknown>) | undefined;
  readonly canVoidLinkedReceipt: boolean;
  readonly items: readonly Item[];
  readonly voidReceipt: (item: ItemWithCustomer) => Promise<unknown>;
}): Promise<SalesOrderVoidCascadeResult<Order>> {
  const cancelledOrder = await cancelOrder();
  await afterCancelOrder?.(cancelledOrder);
  const selectedSourceBillNos = canVoidLinkedReceipt ? resolveExclusiveLinkedReceiptSourceBillNos(items) : [];
  const voids = await runLinkedReceiptCascadeVoid({ items, selectedSourceBillNos, voidReceipt });
  const { voidedReceiptSourceBillNos: voided, failedReceiptSourceBillNos: failed } = voids;
  return {
    ...voids,
    cancelledOrder,
    voidedReceiptItems: itemsOf(items, voided),
    failedReceiptItems: itemsOf(items, failed),
    retainedReceiptItems: resolveRetainedLinkedReceiptItems(items, voided, failed),
  };
}

function itemsOf(items: readonly Item[], sourceBillNos: readonly string[]): Item[] {
  return items.filter(({ sourceBillNo }) => sourceBillNos.includes(sourceBillNo));
}

export function resolveExclusiveLinkedReceiptSourceBillNos(items: readonly Item[]): string[] {
  return items
    .filter(({ scope, isAlreadyVoided }) => scope === 'single' && !isAlreadyVoided)
    .map(({ sourceBillNo }) => sourceBillNo);
}

/** Leaves out receipts whose void has failed: they are in force too, but reported separately. */
export function resolveRetainedLinkedReceiptItems(
  items: readonly Item[],
  voidedSourceBillNos: readonly string[],
  failedSourceBillNos: readonly string[],
): Item[] {
  const told = new Set([...voidedSourceBillNos, ...failedSourceBillNos]);
  return items.filter(({ sourceBillNo, isAlreadyVoided }) => !isAlreadyVoided && !told.has(sourceBillNo));
}

export async function runLinkedReceiptCascadeVoid({
  items,
  selectedSourceBillNos,
  voidReceipt,
}: {
  readonly items: readonly Item[];
  readonly selectedSourceBillNos: readonly string[];
  readonly voidReceipt: (item: ItemWithCustomer) => Promise<unknown>;
}): Promise<ReceiptVoids> {
  const voidedReceiptSourceBillNos: string[] = [];
  const failedReceiptSourceBillNos: string[] = [];
  for (const sourceBillNo of selectedSourceBillNos) {
    const item = items.find((each) => each.sourceBillNo === sourceBillNo);
    if (!item || item.isAlreadyVoided) continue;
    const isVoided = await tryVoid(item, voidReceipt);
    (isVoided ? voidedReceiptSourceBillNos : failedReceiptSourceBillNos).push(sourceBillNo);
  }
  return { voidedReceiptSourceBillNos, failedReceiptSourceBillNos };
}

async function tryVoid(
  item: Item,
  voidReceipt: (item: ItemWithCustomer) => Promise<unknown>,
): Promise<boolean> {
  const { customerId, sourceBillNo } = item;
  if (!customerId) return false;
  try {
    await voidReceipt({ ...item, customerId });
    return true;
  } catch (error) {
    // The sale stays void. The message names the receipt, which the user can void by itself.
    log.warn('A receipt of a voided sale could not be voided', { sourceBillNo, error });
    return false;
  }
}
