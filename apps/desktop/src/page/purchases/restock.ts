import type { RestockRecommendation } from '@marwinto/shared/bridge';
import { account } from '../account.ts';
import { Store } from '../state/index.ts';

const LIMIT = 8;

/** Recommends goods to buy again from a supplier. Without an answer it recommends nothing. */
export class Restock {
  readonly store = new Store<{ readonly recommendations: readonly RestockRecommendation[] }>({
    recommendations: [],
  });
  private supplierId = '';
  private turn = 0;

  follow(supplierId: string): void {
    if (supplierId === this.supplierId) return;
    this.supplierId = supplierId;
    void this.readAgain();
  }

  async readAgain(): Promise<void> {
    const turn = ++this.turn;
    const none = { recommendations: [] };
    const { recommendations } = this.supplierId
      ? await account.purchaseRestockRecommendations(this.supplierId, LIMIT).catch(() => none)
      : none;
    if (turn === this.turn) this.store.set({ recommendations });
  }
}
