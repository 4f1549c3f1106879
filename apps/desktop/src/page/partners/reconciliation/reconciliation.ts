/*
 * Holds the preview for one partner and runs both the preview and the allocation through a single
 * desk, so the two can't overlap.
 */
import type { PartnerRef, ReconciliationPreview } from '@marwinto/shared/bridge';
import { yuanText } from '@marwinto/shared/money';
import { account } from '../../account.ts';
import { Desk, Store } from '../../state/index.ts';

/** Allocates money that was booked without a bill to the bills that are still open, after the user has seen which. */
export class Reconciliation {
  readonly store = new Store<{ readonly preview: ReconciliationPreview | undefined }>({ preview: undefined });
  readonly desk = new Desk('');
  private readonly partner: PartnerRef;

  constructor(partner: PartnerRef) {
    this.partner = partner;
  }

  async run({ allocates }: { readonly allocates: boolean }): Promise<void> {
    const { desk, partner, store } = this;
    // A call made during a run is dropped, not queued.
    if (desk.isBusy) return;
    await desk.run(
      '读取或处理历史核销失败',
      async () => {
        if (allocates) {
          const { allocatedCount, totalAllocated } = await account.reconcilePartner(partner);
          desk.setStatus(allocatedCount > 0 ? `已补分摊 ${yuanText(totalAllocated)}` : '已无待补分摊的款项');
        }
        // Read after the allocation, so the preview shows what is still left. A failure clears it,
        // which also takes the confirm button away until a new preview succeeds.
        store.set({ preview: await account.reconciliationPreview(partner) });
      },
      { onFailure: () => store.set({ preview: undefined }) },
    );
  }
}
