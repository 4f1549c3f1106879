import type {
  DocumentListPage,
  ExpenseListItem,
  ListOptions,
  ManualPaymentListItem,
  ManualReceiptListItem,
} from '@marwinto/shared/bridge';
import { account } from '../account.ts';
import { RecordList } from '../state/index.ts';

export type MoneyKind = 'receipt' | 'payment' | 'expense';
export type MoneyRow = ManualReceiptListItem | ManualPaymentListItem | ExpenseListItem;

export interface MoneyQuery {
  readonly keyword: string;
  readonly hideVoided: boolean;
}

export type MoneyList = RecordList<MoneyRow, MoneyQuery>;

type Reader = (keyword: string, options: ListOptions) => Promise<DocumentListPage<MoneyRow>>;

const READERS: Readonly<Record<MoneyKind, Reader>> = {
  receipt: (keyword, options) => account.listReceipts(keyword, options),
  payment: (keyword, options) => account.listPayments(keyword, options),
  expense: (keyword, options) => account.listExpenses(keyword, options),
};

/** The bills of one kind of money, the newest first. */
export function createMoneyList(kind: MoneyKind): MoneyList {
  return new RecordList<MoneyRow, MoneyQuery>({
    query: { keyword: '', hideVoided: false },
    keyOf: ({ billNo }) => billNo,
    failure: '资金操作失败',
    read: ({ keyword, hideVoided }, place) => READERS[kind](keyword.trim(), { ...place, hideVoided }),
  });
}
