import type { FinanceReceipt } from '@marwinto/shared/bridge';
import { Desk, type DeskWrite, Store, type Till } from '../state/index.ts';
import { createMoneyList, type MoneyKind, type MoneyList } from './money-list.ts';
import { createPartnerList, type PartnerList, refreshPartners } from './partner-list.ts';

/** The state that the forms and lists of one kind of money share. */
export class FinanceDesk extends Desk {
  readonly kind: MoneyKind;
  readonly records: MoneyList;
  /** The customers or suppliers who pay or are paid. */
  readonly partners: PartnerList;
  /** Names the money that was to be booked and wasn't, for a user who has gone on to the next without looking. */
  readonly unbooked = new Store<{ readonly bills: readonly string[] }>({ bills: [] });
  readonly till: Till;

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

  noteUnbooked(bill: string): void {
    this.forgetUnbooked(bill);
    this.unbooked.set({ bills: [...this.unbooked.get().bills, bill] });
  }

  /** Called when the bill has become another one. */
  renameUnbooked(bill: string, now: string): void {
    this.unbooked.set({ bills: this.unbooked.get().bills.map((other) => (other === bill ? now : other)) });
  }

  /** Called once the bill is in hand again. */
  forgetUnbooked(bill: string): void {
    this.unbooked.set({ bills: this.unbooked.get().bills.filter((other) => other !== bill) });
  }

  /** Books one bill after the other, in the order in which they were sent off. */
  async book(booking: Omit<DeskWrite<FinanceReceipt>, 'refresh'>): Promise<void> {
    while (this.isBusy) await this.settle();
    await this.write({ ...booking, refresh: this.readLists });
  }
}
