import type { FinanceReceipt } from '@marwinto/shared/bridge';
import { Desk, type DeskWrite, type Till } from '../state/index.ts';
import { createMoneyList, type MoneyKind, type MoneyList } from './money-list.ts';
import { createPartnerList, type PartnerList, refreshPartners } from './partner-list.ts';

/** What the forms and lists of one kind of money share. */
export class FinanceDesk extends Desk {
  readonly kind: MoneyKind;
  readonly records: MoneyList;
  /** Whom the money is from or for. */
  readonly partners: PartnerList;
  private readonly till: Till;

  constructor(kind: MoneyKind, till: Till) {
    super('资金操作失败');
    this.till = till;
    this.kind = kind;
    this.records = createMoneyList(kind);
    this.partners = createPartnerList(kind === 'payment' ? 'supplier' : 'customer');
  }

  /** What is booked changes what the partners owe as well. */
  readonly readLists = async (): Promise<void> => {
    const { records, partners, kind, till } = this;
    await Promise.all([records.refresh(), kind !== 'expense' && refreshPartners(partners, till)]);
  };

  async book(booking: Omit<DeskWrite<FinanceReceipt>, 'refresh'>): Promise<void> {
    await this.write({ ...booking, refresh: this.readLists });
  }
}
