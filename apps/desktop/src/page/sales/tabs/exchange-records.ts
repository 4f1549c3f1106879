import type { CatalogView, SalesExchangeListItem } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import { Store } from '../../state/index.ts';
import type { Desk } from '../desk/desk.ts';

export interface ExchangeRecordsState {
  readonly keyword: string;
  readonly hideVoided: boolean;
  /** The bill that shows what can be done with it. */
  readonly inHand: string;
  /** The bill whose payment form is open. */
  readonly collecting: string;
}

/** The exchange bills of late, and what can still be done with them. */
export class ExchangeRecords {
  readonly store = new Store<ExchangeRecordsState>({
    keyword: '',
    hideVoided: false,
    inHand: '',
    collecting: '',
  });
  private readonly desk: Desk;

  constructor(desk: Desk) {
    this.desk = desk;
  }

  list(): void {
    void this.desk.runPendingAction(() => this.read());
  }

  toggleVoided(): void {
    this.store.set({ hideVoided: !this.store.get().hideVoided });
    this.list();
  }

  loadMore(): void {
    const { salesExchanges = [], salesExchangesPage } = this.desk.view;
    void this.desk.runPendingAction(async () => {
      const answer = await this.read(salesExchangesPage?.nextOffset);
      const known = new Set(salesExchanges.map(({ billNo }) => billNo));
      const added = (answer.salesExchanges ?? []).filter(({ billNo }) => !known.has(billNo));
      return { ...answer, salesExchanges: [...salesExchanges, ...added] };
    });
  }

  void(billNo: string): void {
    void this.desk.runPendingAction(() => account.voidSalesExchange(billNo), '退换货单已作废');
  }

  async collect(row: SalesExchangeListItem, amount: number, clientRequestId: string): Promise<void> {
    const { customerId, settlementTarget } = row;
    if (!settlementTarget) return;
    const isDone = await this.desk.runPendingAction(async () => {
      await account.createReceipt({
        customerId,
        amount,
        clientRequestId,
        paymentMethod: 'cash',
        documentTarget: settlementTarget,
      });
      // The money is booked: a list that can't be read now doesn't undo that.
      return await this.read().catch(() => this.desk.view);
    }, '退换货单收款已记账');
    if (isDone) this.store.set({ collecting: '' });
  }

  private read(offset?: number): Promise<CatalogView> {
    const { keyword, hideVoided } = this.store.get();
    return account.listSalesExchanges(keyword.trim(), {
      hideVoided,
      ...(offset !== undefined && { offset }),
    });
  }
}
