import type { FinanceReceipt } from '@marwinto/shared/bridge';
import { Desk, type DeskWrite, type Till } from '../state/index.ts';
import { createMoneyList, type MoneyKind, type MoneyList } from './money-list.ts';
import { createPartnerList, type PartnerList, refreshPartners } from './partner-list.ts';

/** The state that the forms and lists of one kind of money share. */
export class FinanceDesk extends Desk {
  readonly kind: MoneyKind;
  readonly records: MoneyList;
  /** The customers or suppliers who pay or are paid. */
  readonly partners: PartnerList;
  private readonly till: Till;

  constructor(kind: MoneyKind, till: Till) {
    super('资金操作失败');
    this.till = till;
    this.kind = kind;
    this.records = createMoneyList(kind);
    this.partners = createPartnerList(kind === 'payment' ? 'supplier' : 'customer');
  }

  /** Reads the partners too, because a booked bill changes what they owe. */
  readonly readLists = async (): Promise<void> => {
    const { records, partners, kind, till } = this;
    await Promise.all([records.refresh(), kind !== 'expense' && refreshPartners(partners, till)]);
  };

  async book(booking: Omit<DeskWrite<FinanceReceipt>, 'refresh'>): Promise<void> {
    await this.write({ ...booking, refresh: this.readLists });
  }
}
