import { type Database, eq } from '@marwinto/object-store';
import {
  buildPaymentBillNo,
  buildReceiptBillNo,
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
} from '@marwinto/shared/documents';
import { formatAmountCompact } from '@marwinto/shared/money';
import { isRecord, type UnknownRecord } from '@marwinto/shared/text';

export interface ShopScope {
  readonly tenantId: string;
  readonly shopId: string;
}

/** The user matters only for sales, which belong to the cashier who sold. */
export interface CommandScope extends ShopScope {
  readonly userId?: string | undefined;
}

interface ActionSpec {
  readonly prefix: string;
  readonly table: string;
  /** Convert between a document's number and the one that its row carries. When absent, both are the same. */
  readonly sourceBillNo?: (billNo: string) => string;
  readonly rowBillNo?: (sourceBillNo: string) => string;
  readonly shopColumn?: string;
  readonly cashierColumn?: string;
  readonly summarize: (input: UnknownRecord) => string;
}

const receipt = {
  prefix: 'RC',
  table: 'receipts',
  sourceBillNo: normalizeReceiptSourceBillNo,
  rowBillNo: (billNo: string) => buildReceiptBillNo(billNo),
};

const ACTION_SPECS = {
  createExpense: {
    prefix: 'EXP',
    table: 'expenses',
    summarize: ({ amount }) => `费用单（¥${formatMoneyText(amount)}）`,
  },
  createReceipt: { ...receipt, summarize: ({ amount }) => `收款单（¥${formatMoneyText(amount)}）` },
  createStoredValueTopUp: {
    ...receipt,
    summarize: ({ amount }) => `储值充值单（¥${formatMoneyText(amount)}）`,
  },
  createPayment: {
    prefix: 'PM',
    table: 'payments',
    sourceBillNo: normalizePaymentSourceBillNo,
    rowBillNo: (billNo) => buildPaymentBillNo(billNo),
    summarize: ({ amount }) => `付款单（¥${formatMoneyText(amount)}）`,
  },
  createPurchaseOrder: {
    prefix: 'PO',
    table: 'purchase_orders',
    summarize: ({ paidAmount }) => `进货单（实付 ¥${formatMoneyText(paidAmount)}）`,
  },
  createPurchaseReturn: { prefix: 'PR', table: 'purchase_returns', summarize: () => '采购退货单' },
  createInventoryCheck: { prefix: 'CHK', table: 'inventory_checks', summarize: () => '盘点单' },
  createInventoryTransfer: {
    prefix: 'TRF',
    table: 'inventory_transfers',
    shopColumn: 'source_shop_id',
    summarize: () => '调拨单',
  },
  createSale: {
    prefix: 'SO',
    table: 'sales_orders',
    cashierColumn: 'created_by',
    summarize: ({ paidAmount, cash }) => `销售单（实收 ¥${formatMoneyText(paidAmount ?? cash)}）`,
  },
  createSalesExchange: {
    prefix: 'EX',
    table: 'sales_exchanges',
    summarize: ({ paidAmount }) => `退换货单（¥${formatMoneyText(Math.abs(Number(paidAmount ?? 0)))}）`,
  },
} as const satisfies Readonly<Record<string, ActionSpec>>;

/** The commands that a form may send twice and that must be booked once. */
export type CommandAttemptAction = keyof typeof ACTION_SPECS;

export function actionSpecOf(action: CommandAttemptAction): ActionSpec {
  return ACTION_SPECS[action];
}

/** The number that the document's row carries. */
export function rowBillNoOf(action: CommandAttemptAction, billNo: string): string {
  const { sourceBillNo = itself, rowBillNo = itself } = actionSpecOf(action);
  return rowBillNo(sourceBillNo(billNo));
}

/** The numbers under which an attempt is found again. */
export function knownBillNosOf(action: CommandAttemptAction, billNo: string): ReadonlySet<string> {
  const { sourceBillNo = itself } = actionSpecOf(action);
  return new Set([billNo, sourceBillNo(billNo), rowBillNoOf(action, billNo)]);
}

const itself = (billNo: string) => billNo;

/** Whether the document of a command is booked. The document alone proves it. */
export function isDocumentBooked(
  database: Database,
  { tenantId, shopId, userId }: CommandScope,
  action: CommandAttemptAction,
  billNo: string,
): boolean {
  const { table, shopColumn = 'shop_id', cashierColumn } = actionSpecOf(action);
  const row = database
    .collectionNamed(table)
    .query(
      eq('tenant_id', tenantId),
      eq('bill_no', rowBillNoOf(action, billNo)),
      eq(shopColumn, shopId),
      eq('is_deleted', false),
      ...(cashierColumn && userId ? [eq(cashierColumn, userId)] : []),
    )
    .first();
  return row !== null;
}

export function summarizeCommandPayload(action: CommandAttemptAction, input: unknown): string {
  return actionSpecOf(action).summarize(isRecord(input) ? input : {});
}

/** Writes an amount in its shortest form: 12.5, 100. */
function formatMoneyText(amount: unknown): string {
  const value = Number(amount);
  return formatAmountCompact(Number.isFinite(value) ? value : 0);
}
