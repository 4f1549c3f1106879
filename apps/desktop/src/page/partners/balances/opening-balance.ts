import type { AdminPartnerItem, PartnerOpeningBalance } from '@marwinto/shared/bridge';
import { OPENING_BALANCE_STALE_MESSAGE } from '@marwinto/shared/finance';
import { account } from '../../account.ts';
import { Desk, Store, subscribeAll } from '../../state/index.ts';
import { INVALID_OPENING_AMOUNT, readOpeningAmount } from './opening-amount.ts';
import type { RecordPart } from './record-part.ts';

const FAILURE = '往来单位操作失败';
const CLOSED = { opening: undefined, target: '' } as const;

export interface OpeningBalanceState {
  /** Undefined while the balance isn't being corrected. */
  readonly opening: PartnerOpeningBalance | undefined;
  /** The right balance, as typed. */
  readonly target: string;
}

/** Corrects what a partner and the shop owed each other before the program was there. */
export class OpeningBalanceForm implements RecordPart<Pick<OpeningBalanceState, 'target'>> {
  readonly store = new Store<OpeningBalanceState>(CLOSED);
  readonly desk = new Desk(FAILURE);
  private readonly partner: AdminPartnerItem;
  /** The balance that is being saved. */
  private sent: string | undefined;

  constructor(partner: AdminPartnerItem) {
    this.partner = partner;
  }

  get unsaved(): Pick<OpeningBalanceState, 'target'> | undefined {
    const { opening, target } = this.store.get();
    return target === (this.sent ?? balanceText(opening)) ? undefined : { target };
  }

  subscribe(listener: () => void): () => void {
    return subscribeAll([this.store, this.desk.store], listener);
  }

  resume(unsaved: Pick<OpeningBalanceState, 'target'>): void {
    this.store.set(unsaved);
    void this.open();
  }

  /** Keeps what is typed already. */
  async open(): Promise<void> {
    const { desk, store } = this;
    if (desk.isBusy) return;
    await desk.run('读取期初余额失败', async () => {
      const opening = await this.read();
      store.set({ opening, target: balanceText(opening), ...this.unsaved });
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
    this.sent = target;
    const adjust = async (): Promise<void> => {
      const now = await this.read();
      const { snapshot } = now;
      if (snapshot.openingBalance !== opening.snapshot.openingBalance) {
        store.set({ opening: now });
        throw new Error(OPENING_BALANCE_STALE_MESSAGE);
      }
      const { partnerType, id } = this.partner;
      await account.adjustPartnerOpeningBalance(partnerType, id, amount);
      // What was typed meanwhile corrects the balance once more.
      const isCorrected = this.unsaved !== undefined;
      this.sent = undefined;
      store.set(
        isCorrected ? { opening: { ...now, snapshot: { ...snapshot, openingBalance: amount } } } : CLOSED,
      );
    };
    return await desk.run(FAILURE, adjust, {
      onFailure: () => {
        this.sent = undefined;
      },
    });
  }

  private read(): Promise<PartnerOpeningBalance> {
    const { partnerType, id } = this.partner;
    return account.readPartnerOpeningBalance(partnerType, id);
  }
}

function balanceText(opening: PartnerOpeningBalance | undefined): string {
  return opening ? String(opening.snapshot.openingBalance) : '';
}
