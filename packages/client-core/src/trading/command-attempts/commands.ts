import { type Database, eq, type ModelClass } from '@marwinto/object-store';
import {
  buildPaymentBillNo,
  buildReceiptBillNo,
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
} from '@marwinto/shared/documents';
import { roundDecimal } from '@marwinto/shared/money';
import { isRecord } from '@marwinto/shared/text';
import {
  Expense,
  findLatestHeaderByBillNo,
  InventoryCheck,
  InventoryTransfer,
  Payment,
  PurchaseOrder,
  PurchaseReturn,
  Receipt,
  SalesExchange,
  SalesOrder,
} from '../../database/index.ts';

export interface ShopScope {
  readonly tenantId: string;
  readonly shopId: string;
}

type LedgerDocument = Expense | Receipt | Payment;
type Fields = Readonly<Record<string, unknown>>;

interface ActionSpec {
  readonly prefix: string;
  /** The numbers under which the attempt is found again. */
  readonly dbBillNos: (billNo: string) => readonly string[];
  readonly existsInDatabase: (database: Database, scope: ShopScope, billNo: string) => boolean;
  readonly summarize: (input: Fields) => string;
}

const itself = (billNo: string) => [billNo];

const isInShop =
  (model: ModelClass<SalesOrder | SalesExchange | PurchaseOrder | PurchaseReturn | InventoryCheck>) =>
  (database: Database, { tenantId, shopId }: ShopScope, billNo: string) =>
    findLatestHeaderByBillNo(database, model, { tenantId, billNo })?.shop_id === shopId;

const receiptSpec = {
  prefix: 'RC',
  dbBillNos: (billNo: string) => {
    const source = normalizeReceiptSourceBillNo(billNo);
    return [billNo, source, buildReceiptBillNo(source)];
  },
  existsInDatabase: (database: Database, scope: ShopScope, billNo: string) =>
    hasLedgerRow(database, Receipt, scope, buildReceiptBillNo(normalizeReceiptSourceBillNo(billNo))),
};

export const ACTION_SPECS = {
  createExpense: {
    prefix: 'EXP',
    dbBillNos: itself,
    existsInDatabase: (database, scope, billNo) => hasLedgerRow(database, Expense, scope, billNo),
    summarize: ({ amount }) => `费用单（¥${formatMoneyText(amount)}）`,
  },
  createReceipt: {
    ...receiptSpec,
    summarize: ({ amount }) => `收款单（¥${formatMoneyText(amount)}）`,
  },
  createStoredValueTopUp: {
    ...receiptSpec,
    summarize: ({ amount }) => `储值充值单（¥${formatMoneyText(amount)}）`,
  },
  createPayment: {
    prefix: 'PM',
    dbBillNos: (billNo) => {
      const source = normalizePaymentSourceBillNo(billNo);
      return [billNo, source, buildPaymentBillNo(source)];
    },
    existsInDatabase: (database, scope, billNo) =>
      hasLedgerRow(database, Payment, scope, buildPaymentBillNo(normalizePaymentSourceBillNo(billNo))),
    summarize: ({ amount }) => `付款单（¥${formatMoneyText(amount)}）`,
  },
  createPurchaseOrder: {
    prefix: 'PO',
    dbBillNos: itself,
    existsInDatabase: isInShop(PurchaseOrder),
    summarize: ({ paidAmount }) => `进货单（实付 ¥${formatMoneyText(paidAmount)}）`,
  },
  createPurchaseReturn: {
    prefix: 'PR',
    dbBillNos: itself,
    existsInDatabase: isInShop(PurchaseReturn),
    summarize: () => '采购退货单',
  },
  createInventoryCheck: {
    prefix: 'CHK',
    dbBillNos: itself,
    existsInDatabase: isInShop(InventoryCheck),
    summarize: () => '盘点单',
  },
  createInventoryTransfer: {
    prefix: 'TRF',
    dbBillNos: itself,
    existsInDatabase: (database, { tenantId, shopId }, billNo) =>
      findLatestHeaderByBillNo(database, InventoryTransfer, { tenantId, billNo })?.source_shop_id === shopId,
    summarize: () => '调拨单',
  },
  createSale: {
    prefix: 'SO',
    dbBillNos: itself,
    existsInDatabase: isInShop(SalesOrder),
    summarize: ({ paidAmount, cash }) => `销售单（实收 ¥${formatMoneyText(paidAmount ?? cash)}）`,
  },
  createSalesExchange: {
    prefix: 'EX',
    dbBillNos: itself,
    existsInDatabase: isInShop(SalesExchange),
    summarize: ({ paidAmount }) => `退换货单（¥${formatMoneyText(Math.abs(Number(paidAmount ?? 0)))}）`,
  },
} as const satisfies Readonly<Record<string, ActionSpec>>;

/** The commands that a form may send twice and that must be booked once. */
export type CommandAttemptAction = keyof typeof ACTION_SPECS;

export function actionSpecOf(action: CommandAttemptAction): ActionSpec {
  return ACTION_SPECS[action];
}

export function summarizeCommandPayload(action: CommandAttemptAction, input: unknown): string {
  return actionSpecOf(action).summarize(isRecord(input) ? input : {});
}

/** In the shortest form: 12.5, 100. */
function formatMoneyText(amount: unknown): string {
  const value = Number(amount);
  return Number.isFinite(value) ? String(roundDecimal(value, 2)) : '0';
}

const LEDGER_MODELS = { expenses: Expense, receipts: Receipt, payments: Payment } as const;

/** Whether a receipt, payment or expense is booked in the shop. */
export async function ledgerRowExists(
  database: Database,
  table: keyof typeof LEDGER_MODELS,
  scope: ShopScope,
  billNo: string,
): Promise<boolean> {
  return hasLedgerRow(database, LEDGER_MODELS[table], scope, billNo);
}

function hasLedgerRow(
  database: Database,
  model: ModelClass<LedgerDocument>,
  { tenantId, shopId }: ShopScope,
  billNo: string,
): boolean {
  const row = database
    .collection(model)
    .query(eq('tenant_id', tenantId), eq('shop_id', shopId), eq('bill_no', billNo), eq('is_deleted', false))
    .firstRow();
  return row !== null;
}
