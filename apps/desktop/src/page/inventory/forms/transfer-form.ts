import type { TransferStockInput, TransferTargetShop } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import {
  buildTransferLinesPayload,
  isMatrixCartLine,
  resolveLineBaseQuantity,
  validateCartLinesForSubmit,
} from '../../bills/index.ts';
import { type Confirm, formatDesktopFriendlyError } from '../../controls/index.ts';
import type { InventoryDesk } from '../inventory-desk.ts';
import { withStock } from './book-drift.ts';
import { StockForm } from './stock-form.ts';

/** Goods that go to another shop. */
export class TransferForm extends StockForm {
  readonly noun = '调拨单';

  constructor(desk: InventoryDesk) {
    super(desk, 'transfer');
  }

  get target(): TransferTargetShop | undefined {
    const { targetShopId } = this.store.get();
    const { shops = [] } = this.desk.atHand.get();
    return shops.find(({ id }) => id === targetShopId) ?? shops[0];
  }

  async submitTransfer(confirm: Confirm | null): Promise<void> {
    const { desk, bill, target } = this;
    if (bill.isExpecting && !(await bill.wait())) return;
    const problem = target
      ? validateCartLinesForSubmit(bill.lines, '请至少选择一个调拨商品并填写数量')
      : '请选择调入门店';
    if (problem || !target) return desk.refuse(problem ?? '', this);
    await this.submitting(async () => {
      // What may be booked already is sent again as it was.
      if (!this.store.get().isUnsettled) {
        const { stock, problem } = await this.readStock();
        if (problem) return problem;
        bill.replace(withStock(bill.lines, stock));
        if (!(await this.isInStock(target.id, confirm))) return null;
      }
      await this.book({
        send: (clientRequestId) => {
          const remark = this.store.get().remark.trim();
          const items = buildTransferLinesPayload(bill.lines);
          const input = { targetShopId: target.id, items, clientRequestId, ...(remark && { remark }) };
          return account.createInventoryTransfer(input);
        },
        success: '跨店调拨单已创建',
        again: () => void this.submitTransfer(confirm),
      });
      return null;
    });
  }

  private async isInStock(targetShopId: string, confirm: Confirm | null): Promise<boolean> {
    try {
      return await this.assess({ targetShopId, rows: this.rows }, confirm);
    } catch (cause) {
      this.desk.setError(formatDesktopFriendlyError(cause, '无法核对库存'));
      return false;
    }
  }

  /** Asks until the user has agreed to the very shortage that there is. */
  private async assess(input: TransferStockInput, confirm: Confirm | null): Promise<boolean> {
    for (let agreed = ''; ; ) {
      const assessment = await account.assessTransfer(input);
      if (assessment.kind === 'ready' || assessment.key === agreed) return true;
      const question = {
        title: '库存不足，仍要调拨吗？',
        description: assessment.message,
        confirmLabel: '继续调拨',
      };
      if (!(await confirm?.(question))) return false;
      agreed = assessment.key;
    }
  }

  private get rows(): TransferStockInput['rows'] {
    return this.bill.lines.flatMap((line) =>
      line.skus.flatMap(({ skuBusinessId: skuId, colorName, sizeName }) => {
        const quantity = resolveLineBaseQuantity(line, skuId);
        const names = isMatrixCartLine(line) ? [colorName, sizeName] : [];
        const label = [line.productCode, ...names].filter(Boolean).join(' ');
        return quantity > 0 ? { skuId, label, quantity } : [];
      }),
    );
  }
}
