import type { AdminProductRecord, ProductBatchInput, SaleStatus } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import { type Confirm, formatDesktopFriendlyError } from '../../controls/index.ts';
import { Desk, Store } from '../../state/index.ts';

export interface ProductBatchState {
  /** The codes of the ticked products by their ids, in the order of ticking. */
  readonly selection: ReadonlyMap<string, string>;
}

/** Many products that are put on sale, taken off it or deleted at once. */
export class ProductBatch {
  readonly store = new Store<ProductBatchState>({ selection: new Map() });
  readonly desk = new Desk('批量操作失败');
  private readonly onChanged: () => Promise<unknown>;

  constructor(onChanged: () => Promise<unknown>) {
    this.onChanged = onChanged;
  }

  tick({ businessId, code }: AdminProductRecord, isTicked: boolean): void {
    const selection = new Map(this.store.get().selection);
    if (isTicked) selection.set(businessId, code);
    else selection.delete(businessId);
    this.store.set({ selection });
  }

  /** A colleague may have renamed what is ticked, or taken it out of the list where it could be unticked. */
  async follow(listed: readonly AdminProductRecord[], status: SaleStatus): Promise<void> {
    const ticked = [...this.store.get().selection.keys()];
    const known = new Map(listed.map((product) => [product.businessId, product]));
    const products = await Promise.all(ticked.map((id) => known.get(id) ?? account.readProduct(id)));
    const selection = new Map(this.store.get().selection);
    for (const [index, id] of ticked.entries()) {
      const product = products[index];
      if (product?.status !== status) selection.delete(id);
      else if (selection.has(id)) selection.set(id, product.code);
    }
    this.store.set({ selection });
  }

  clear(): void {
    this.desk.clearMessages();
    this.store.set({ selection: new Map() });
  }

  /** Changes all ticked products that can be changed. Those that can't stay ticked. */
  async apply(operation: ProductBatchInput['operation'], confirm: Confirm | null): Promise<void> {
    const { desk, store } = this;
    const { selection } = store.get();
    if (desk.isBusy || selection.size === 0) return;
    await desk.run('批量操作失败', async () => {
      const batch = { ids: [...selection.keys()], operation };
      let result = await account.batchProducts(batch);
      while (result.confirmation) {
        const isAgreed = await confirm?.({
          title: '确认处理所选商品？',
          description: result.message ?? '所选商品需要再次确认后才能继续处理。',
          confirmLabel: operation === 'delete' ? '确认删除' : '确认继续',
        });
        if (!isAgreed) return;
        result = await account.batchProducts({ ...batch, confirmation: result.confirmation });
      }
      const { processed, skipped, reasons } = result;
      const codesOf = (ids: readonly string[]): string =>
        ids.map((id) => (selection.get(id) ?? id) + (reasons?.[id] ? `（${reasons[id]}）` : '')).join('、') ||
        '无';
      const summary = `已处理：${codesOf(processed)}。未处理：${codesOf(skipped)}`;
      // Another one may have been scanned meanwhile.
      const left = [...store.get().selection].filter(([id]) => !processed.includes(id));
      store.set({ selection: new Map(left) });
      desk.setStatus(summary);
      try {
        await this.onChanged();
      } catch (cause) {
        desk.setStatus(`${summary}。${formatDesktopFriendlyError(cause, '刷新商品列表失败')}`);
      }
    });
  }
}
