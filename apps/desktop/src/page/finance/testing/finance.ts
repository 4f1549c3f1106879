import type {
  ExpenseListItem,
  FinanceReceipt,
  FinanceWriteActionKind,
  ManualPaymentListItem,
  ManualReceiptListItem,
} from '@marwinto/shared/bridge';
import { CUSTOMERS, ANSWERS as PARTNER_ANSWERS, SUPPLIERS } from '../../partners/testing/partners.ts';
import { momentOf } from '../../testing/moment-of.ts';
import type { Answers } from '../../testing/scene.ts';

const state = { cancelled: false, synced: true, canVoid: true } as const;
const METHODS = ['wechat', 'cash', 'wechat', 'other', 'cash', 'alipay'];

export const RECEIPTS: readonly ManualReceiptListItem[] = [
  '杭州丽人坊 陈秀兰 5000 20261223-092614-h8x',
  '嘉兴衣锦坊 沈国强 12000 20261222-110342-q5a',
  '义乌恒泰服饰 周美琴 30000 20261221-170816-m2z',
  '南京金陵服饰广场 许静 50000 20261220-143901-x8r',
  '苏州观前街小裁缝  1800 20261220-101155-e3j',
  '宁波天天女装 何敏 9870.5 20261219-162748-p9c',
].map((text, index) => {
  const [, customerName = '', amount, number = ''] = /^(.+?) +([\d.]+) (.+)$/.exec(text) ?? [];
  return {
    ...state,
    billNo: `RCT-RC-${number}`,
    customerId: customerName,
    customerName,
    amount: Number(amount),
    paymentMethod: METHODS[index] ?? 'cash',
    receiptDate: momentOf(number),
    receiptKind: null,
    receiptLabel: null,
    remark: null,
    ...(index === 4 && { cancelled: true, canVoid: false }),
    allocations:
      index === 0
        ? [
            { orderBillNo: 'SO-20261203-110518-w2e', amount: 2840 },
            { orderBillNo: 'SO-20261222-154207-9mk', amount: 2160 },
          ]
        : [],
  };
});

export const PAYMENTS: readonly ManualPaymentListItem[] = SUPPLIERS.map(({ name }, index) => ({
  ...state,
  billNo: `PMT-PM-2026122${index}-172236-w8d`,
  supplierId: name,
  supplierName: name,
  amount: 20_000,
  paymentMethod: 'other',
  paymentDate: momentOf(`2026122${index}-172236`),
  remark: null,
  allocations: [],
}));

export const EXPENSES: readonly ExpenseListItem[] = [
  'logistics 680 20261223-133012-a7c 德邦 发义乌三件',
  'rent 18000 20261222-102044-r3d 四季青市场管理有限公司 一季度铺位租金和公摊水电',
  'other 126 20261221-181530-y6k',
  'utilities 1342.6 20261220-093518-n4w 国网杭州',
  'office 89.9 20261219-150207-h2b',
].map((text, index) => {
  const [expenseType = '', amount, number = '', payee = null, description = null] = text.split(' ');
  return {
    ...state,
    billNo: `EXP-${number}`,
    expenseType,
    amount: Number(amount),
    paymentMethod: 'cash',
    expenseDate: momentOf(number),
    payee,
    description,
    ...(index === 0 && { synced: false, canVoid: false }),
    ...(index === 4 && { cancelled: true, canVoid: false }),
  };
});

/** A list that has its items, and more behind them. */
export const pageOf =
  <Item>(items: readonly Item[]) =>
  async () => ({ items, hasMore: true, nextOffset: 50 });

export const booked =
  (action: FinanceWriteActionKind, billNo: string) =>
  async (input: unknown): Promise<FinanceReceipt> => ({
    action,
    billNo,
    committedAt: 0,
    ...(typeof input === 'object' && (input as { readonly clientRequestId: string })),
  });

export const ANSWERS: Answers = {
  listReceipts: pageOf(RECEIPTS),
  listPayments: pageOf(PAYMENTS),
  listExpenses: pageOf(EXPENSES),
  searchPartners: async (partnerType, keyword) => ({
    partners: (partnerType === 'customer' ? CUSTOMERS : SUPPLIERS).filter(({ name }) =>
      name.includes(keyword),
    ),
  }),
  settlementPreview: PARTNER_ANSWERS.settlementPreview,
  createReceipt: booked('createReceipt', 'RC-20261223-145208-k3v'),
  createPayment: booked('createPayment', 'PM-20261223-145208-k3v'),
  createExpense: booked('createExpense', 'EXP-20261223-145208-k3v'),
  voidExpenseDoc: booked('voidExpenseDoc', 'EXP-1'),
};
