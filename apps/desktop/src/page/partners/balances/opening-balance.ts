import type { AdminPartnerItem, PartnerOpeningBalance } from '@marwinto/shared/bridge';
import { OPENING_BALANCE_STALE_MESSAGE } from '@marwinto/shared/finance';
import { account } from '../../account.ts';
import { Desk, Store } from '../../state/index.ts';
import { INVALID_OPENING_AMOUNT, readOpeningAmount } from './opening-amount.ts';

const FAILURE = '往来单位操作失败';

export interface OpeningBalanceState {
  /** Undefined while the balance isn't being corrected. */
  readonly opening: PartnerOpeningBalance | undefined;
  /** The right balance, as typed. */
  readonly target: string;
}

/** Corrects what a partner and the shop owed each other before the program was there. */
export class OpeningBalanceForm {
  readonly store = new Store<OpeningBalanceState>({ opening: undefined, target: '' });
  readonly desk = new Desk(FAILURE);
  private readonly partner: AdminPartnerItem;

  constructor(partner: AdminPartnerItem) {
    this.partner = partner;
  }

  async open(): Promise<void> {
    const { desk, store } = this;
    if (desk.isBusy) return;
    await desk.run('读取期初余额失败', async () => {
      const opening = await this.read();
      store.set({ opening, target: String(opening.snapshot.openingBalance) });
    });
  }

  /** Resolves with whether the balance has changed. */
  async submit(): Promise<boolean> {
    const { desk, store } = this;
    const { opening, target } = store.get();
    if (desk.isBusy || !opening) return false;
    const amount = readOpeningAmount(target);
    if (amount === undefined) {
      desk.refuse(INVALID_OPENING_AMOUNT, store);
      return false;
    }
    return await desk.run(FAILURE, async () => {
      const now = await this.read();
      if (now.snapshot.openingBalance !== opening.snapshot.openingBalance) {
        store.set({ opening: now });
        throw new Error(OPENING_BALANCE_STALE_MESSAGE);
      }
      const { partnerType, id } = this.partner;
      await account.adjustPartnerOpeningBalance(partnerType, id, amount);
      store.set({ opening: undefined, target: '' });
    });
  }

  private read(): Promise<PartnerOpeningBalance> {
    const { partnerType, id } = this.partner;
    return account.readPartnerOpeningBalance(partnerType, id);
  }
}
