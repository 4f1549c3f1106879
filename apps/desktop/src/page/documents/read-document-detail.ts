import type {
  AllocatedOrder,
  DocumentListPage,
  DocumentSettlementTarget,
  FinanceReceipt,
  OriginalSale,
  PackFields,
  SalesExchangeListItem,
  TimelineDocumentRow,
} from '@marwinto/shared/bridge';
import { toVoidedPayment, type VoidedMoney } from '@marwinto/shared/finance';
import { lineAmount, safeSubtract } from '@marwinto/shared/money';
import { STORED_VALUE_TOP_UP } from '@marwinto/shared/retail';
import { formatDocumentQuantityTotal } from '@marwinto/shared/units';
import type { DocumentCenterType, PartnerType } from '@marwinto/shared/vocabulary';
import { account } from '../account.ts';
import type { DocumentPayment, SettledPartner } from '../bills/index.ts';
import { quantityText } from '../controls/index.ts';

export interface DocumentLine extends PackFields {
  readonly code: string;
  readonly specText: string;
  readonly quantity: number;
  readonly quantityText: string;
  readonly baseUnitName?: string;
  /** Absent on documents that only count goods, null for a user who may not see it. */
  readonly unitPrice?: number | null;
  readonly amount?: number | null;
  /** On a stock check, counted less booked; null for a user who may not see it. */
  readonly difference?: number | null;
}

/** The sum that is still open on a document, and the way to settle it. */
export interface OpenSettlement {
  /** The customer who pays, or the supplier who is paid. */
  readonly partner: SettledPartner;
  readonly unpaid: number;
  readonly submit: (payment: DocumentPayment, clientRequestId: string) => Promise<FinanceReceipt>;
}

export interface DocumentDetail {
  readonly billNo: string;
  readonly cancelled: boolean;
  readonly canVoid: boolean;
  readonly lines: readonly DocumentLine[];
  /** The total of the document; null when it is no sum of money, or hidden from this user. */
  readonly amount: number | null;
  /** On a document that can be settled, whether the shop is paid or pays. */
  readonly direction?: 'receipt' | 'payment';
  readonly paid?: number;
  /** The part of `paid` that was settled with returned goods. */
  readonly returnCredit?: number;
  /** Null for a user who may not see it. */
  readonly unpaid?: number | null;
  /** The documents that this money has settled. */
  readonly allocations?: readonly AllocatedOrder[];
  readonly paymentMethod?: string;
  readonly remark: string | null;
  readonly settlement?: OpenSettlement;
  /** On a sale, the receipts that came later. */
  readonly linkedReceipts?: OriginalSale['voidLinkedReceipts'];
  /** The money to give back or claim after a void; null for a user who may not see it. */
  readonly voidedMoney?: VoidedMoney | null;
  readonly isTopUp?: boolean;
  readonly points?: Pick<SalesExchangeListItem, 'pointsRefunded' | 'pointsClawedBack' | 'pointsEarned'>;
  /** On a stock check, the total difference to the books. */
  readonly difference?: number;
}

/** Reads the document's own record through the list of its kind. */
export function readDocumentDetail(row: TimelineDocumentRow): Promise<DocumentDetail> {
  return READERS[row.documentType](row);
}

type Reader = (row: TimelineDocumentRow) => Promise<DocumentDetail>;

const READERS: Readonly<Record<DocumentCenterType, Reader>> = {
  sales: readSale,
  async purchase({ billNo }) {
    const order = find(await account.listPurchaseOrders(billNo, exactly(billNo)), billNo);
    const { supplierId, supplierName, finalAmount, paidAmount, unpaidAmount, settlementTarget } = order;
    return {
      ...recordOf(order),
      lines: order.lines.map((line) => tradeLine(line)),
      amount: finalAmount,
      direction: 'payment',
      paid: paidAmount,
      returnCredit: order.returnCredit,
      unpaid: unpaidAmount,
      voidedMoney: order.voidedMoney,
      ...(settlementTarget && {
        settlement: settlementOf({ id: supplierId, name: supplierName }, settlementTarget, (money) =>
          account.createPayment({ supplierId, ...money }),
        ),
      }),
    };
  },
  async salesReturn({ billNo }) {
    const exchange = find(await account.listSalesExchanges(billNo, exactly(billNo)), billNo);
    const { settlementTarget, customerId, customerName, netAmount, paidAmount, unpaidAmount } = exchange;
    const { paymentMethod, pointsRefunded, pointsClawedBack, pointsEarned } = exchange;
    return {
      ...recordOf(exchange),
      lines: [
        ...exchange.returnLines.map((line) => tradeLine(line, -1)),
        ...exchange.exchangeLines.map((line) => tradeLine(line)),
      ],
      amount: netAmount,
      direction: 'receipt',
      paid: paidAmount,
      returnCredit: exchange.returnCredit,
      paymentMethod,
      unpaid: unpaidAmount,
      voidedMoney: exchange.voidedMoney,
      points: { pointsRefunded, pointsClawedBack, pointsEarned },
      ...(settlementTarget && {
        settlement: customerSettlement({ id: customerId, name: customerName }, settlementTarget),
      }),
    };
  },
  async purchaseReturn({ billNo }) {
    const returned = find(await account.listPurchaseReturns(billNo, exactly(billNo)), billNo);
    return {
      ...recordOf(returned),
      lines: returned.lines.map((line) => tradeLine(line)),
      amount: returned.totalAmount,
    };
  },
  async inventoryCheck({ billNo }) {
    const check = find(await account.listInventoryChecks(billNo, exactly(billNo)), billNo);
    return {
      ...recordOf(check),
      lines: check.lines.map((line) => ({
        ...stockLine(line, line.actualQuantity),
        difference: line.diffQuantity,
      })),
      amount: null,
      ...(check.diffQuantity !== null && { difference: check.diffQuantity }),
    };
  },
  async inventoryTransfer({ billNo }) {
    const transfer = find(await account.listInventoryTransfers(billNo, exactly(billNo)), billNo);
    return {
      ...recordOf(transfer),
      lines: transfer.lines.map((line) => stockLine(line, line.quantity)),
      amount: null,
    };
  },
  async receipt({ billNo }) {
    const receipt = find(await account.listReceipts(billNo, exactly(billNo)), billNo);
    const isTopUp = receipt.receiptKind === STORED_VALUE_TOP_UP;
    return { ...moneyDetail(receipt, 'customer'), isTopUp };
  },
  async payment({ billNo }) {
    return moneyDetail(find(await account.listPayments(billNo, exactly(billNo)), billNo), 'supplier');
  },
  async expense({ billNo }) {
    const expense = find(await account.listExpenses(billNo, exactly(billNo)), billNo);
    return moneyDetail({ ...expense, remark: expense.description }, 'supplier');
  },
};

async function readSale({
  billNo,
  amount,
  partnerName,
  remark,
}: TimelineDocumentRow): Promise<DocumentDetail> {
  const original = await account.lookup(billNo);
  if (original.billNo !== billNo) throw notFound();
  const { cancelled = false, settled, returnCredit, paymentMethod, settlementTarget: target } = original;
  return {
    billNo,
    cancelled,
    canVoid: !cancelled,
    lines: original.lines.map((line) => ({
      ...goodsOf(line, line.code, line.quantity),
      specText: [line.colorName, line.sizeName].filter(Boolean).join(' / '),
      unitPrice: line.unitPrice,
      amount: lineAmount(line.unitPrice, line.quantity),
    })),
    amount,
    direction: 'receipt',
    paid: settled,
    returnCredit,
    ...(paymentMethod && { paymentMethod }),
    // Told also where the sale can't be settled here and now.
    unpaid: amount === null ? null : safeSubtract(amount, settled),
    remark,
    linkedReceipts: original.voidLinkedReceipts,
    voidedMoney: original.voidedMoney,
    ...(target && {
      settlement: customerSettlement({ id: target.customerId, name: partnerName ?? '' }, target),
    }),
  };
}

const exactly = (exactBillNo: string) => ({ exactBillNo });

function find<Item extends { readonly billNo: string }>(
  { items }: DocumentListPage<Item>,
  billNo: string,
): Item {
  const item = items.find((each) => each.billNo === billNo);
  if (!item) throw notFound();
  return item;
}

const notFound = () => new Error('未找到这张单据，请刷新列表后重试');

interface ListedRecord {
  readonly billNo: string;
  readonly cancelled: boolean;
  readonly canVoid: boolean;
  readonly remark: string | null;
}

function recordOf({ billNo, cancelled, canVoid, remark }: ListedRecord): ListedRecord {
  return { billNo, cancelled, canVoid, remark };
}

type MoneyRecord = ListedRecord &
  Pick<DocumentDetail, 'allocations' | 'paymentMethod'> & { readonly amount: number };

/** The detail of a receipt, a payment or an expense. */
function moneyDetail(record: MoneyRecord, partnerType: PartnerType): DocumentDetail {
  const { amount, paymentMethod, allocations } = record;
  return {
    ...recordOf(record),
    lines: [],
    amount,
    voidedMoney: toVoidedPayment(partnerType, amount, paymentMethod),
    ...(paymentMethod && { paymentMethod }),
    ...(allocations && { allocations }),
  };
}

interface Goods extends PackFields {
  readonly baseUnitName?: string;
  readonly productCode: string;
  readonly colorName: string;
  readonly sizeName: string;
}

function tradeLine(
  line: Goods & Pick<Required<DocumentLine>, 'quantity' | 'unitPrice' | 'amount'>,
  sign: 1 | -1 = 1,
): DocumentLine {
  const amount = line.amount === null || sign === 1 ? line.amount : safeSubtract(0, line.amount);
  return { ...stockLine(line, sign * line.quantity), unitPrice: line.unitPrice, amount };
}

function stockLine(line: Goods, quantity: number): DocumentLine {
  const specText = `${line.colorName} / ${line.sizeName}`;
  return { ...goodsOf(line, line.productCode, quantity), specText };
}

function goodsOf(
  { baseUnitName, isPackPrice, packRatio, packUnitName }: PackFields & { readonly baseUnitName?: string },
  code: string,
  quantity: number,
) {
  const units = { isPackPrice, packRatio, packUnitName, ...(baseUnitName && { baseUnitName }) };
  const total = formatDocumentQuantityTotal([units], quantity) ?? quantity;
  return { ...units, code, quantity, quantityText: quantityText(total) };
}

interface Money extends DocumentPayment {
  readonly clientRequestId: string;
  readonly documentTarget: DocumentSettlementTarget;
}

function settlementOf(
  partner: SettledPartner,
  { orderTable, orderId, billNo, expectedUnpaid }: DocumentSettlementTarget,
  book: (money: Money) => Promise<FinanceReceipt>,
): OpenSettlement {
  const documentTarget = { orderTable, orderId, billNo, expectedUnpaid };
  return {
    partner,
    unpaid: expectedUnpaid,
    submit: (payment, clientRequestId) => book({ ...payment, clientRequestId, documentTarget }),
  };
}

function customerSettlement(customer: SettledPartner, target: DocumentSettlementTarget): OpenSettlement {
  return settlementOf(customer, target, (money) =>
    account.createReceipt({ customerId: customer.id, ...money }),
  );
}
