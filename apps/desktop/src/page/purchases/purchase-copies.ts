import { COPY_FAILED_AFTER_VOID_MESSAGE, startDocumentReopen } from '@marwinto/shared/documents';
import { account } from '../account.ts';
import {
  fromAdminProduct,
  interruptedReopening,
  mapOrderPrefillToCartLines,
  readGoods,
} from '../bills/index.ts';
import type { Confirm } from '../controls/index.ts';
import type { PurchaseDesk } from './purchase-desk.ts';
import type { PurchaseForm } from './purchase-form.ts';
import type { PurchaseRights } from './rights.ts';

/** Starts a new purchase from a recorded one, which may give way to it. */
export class PurchaseCopies {
  private readonly desk: PurchaseDesk;
  private readonly form: PurchaseForm;
  /** Voided for a copy that failed: it can be copied again. */
  private retryBillNo = '';

  constructor(desk: PurchaseDesk, form: PurchaseForm) {
    this.desk = desk;
    this.form = form;
  }

  /** Answers whether the copy is in the form. */
  async handleCopyOrReopenPurchase(
    billNo: string,
    voidFirst: boolean,
    { canCreate, seesPrices }: PurchaseRights,
    confirm: Confirm | null,
  ): Promise<boolean> {
    const { desk, form } = this;
    if (!canCreate || form.store.get().isSubmitting) return false;
    if (!seesPrices) {
      desk.setError('当前账号无权查看进货价');
      return false;
    }
    if (!(await form.mayBeReplaced(confirm))) return false;
    const isRetry = !voidFirst && billNo === this.retryBillNo;
    this.retryBillNo = '';

    const work = async (): Promise<void> => {
      if (voidFirst) return await this.reopen(billNo, () => account.voidForReopen('purchaseOrder', billNo));
      try {
        await this.copy(billNo, `已复制进货单 ${billNo} 到进货购物车`);
      } catch (cause) {
        if (isRetry) this.failAfterVoid(billNo);
        throw cause;
      }
    };
    return await form.hold(() => desk.run(voidFirst ? '作废重开失败' : '复制进货失败', work));
  }

  /** Goes on where the program was ended between the void and the copy. */
  async resume(): Promise<void> {
    const { desk, form } = this;
    const { reopening: billNo } = form.store.get();
    if (!billNo) return;
    const findVoid = async (): Promise<void> => {
      const { items } = await account.listPurchaseOrders(billNo);
      const order = items.find((item) => item.billNo === billNo);
      if (!order?.cancelled) throw new Error(interruptedReopening(billNo));
    };
    await form.hold(() => desk.run('作废重开失败', () => this.reopen(billNo, findVoid)));
  }

  private async reopen(billNo: string, voidOrder: () => Promise<void>): Promise<void> {
    const { desk, form } = this;
    form.store.set({ reopening: billNo });
    try {
      await form.writeDown();
      const reopening = await startDocumentReopen(voidOrder, () =>
        this.copy(billNo, `进货单 ${billNo} 已作废并复制重开`),
      );
      const outcome = await reopening.continueReopen();
      // The void shows in the list with the next look, whether or not it can be read now.
      await desk.readLists().catch(() => undefined);
      if (outcome === 'copy_failed') this.failAfterVoid(billNo);
    } finally {
      form.store.set({ reopening: '' });
    }
  }

  private failAfterVoid(billNo: string): never {
    this.retryBillNo = billNo;
    throw new Error(COPY_FAILED_AFTER_VOID_MESSAGE);
  }

  private async copy(billNo: string, status: string): Promise<void> {
    const { form, desk } = this;
    const prefill = await account.readOrderPrefill('purchaseOrder', billNo);
    const { partnerId, partnerName, discountAmount, remark } = prefill;
    const supplier = partnerId
      ? { id: partnerId, name: partnerName || '供应商', isDefaultWalkIn: false }
      : (form.supplier ?? null);
    const ids = [...new Set(prefill.lines.map((line) => line.productBusinessId))];
    // Without them the copy knows the sizes alone that were bought.
    const products = await readGoods(ids);
    const lines = mapOrderPrefillToCartLines(
      prefill,
      products.map((product) => fromAdminProduct(product, 'cost')),
    );
    form.open({
      lines: lines.map((line) => ({ ...line, quotedCustomerId: supplier?.id ?? line.quotedCustomerId })),
      supplier,
      discount: discountAmount || null,
      remark: remark ?? '',
    });
    desk.setStatus(status);
  }
}
