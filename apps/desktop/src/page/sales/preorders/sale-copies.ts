import type { DocumentPrefill } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import {
  DocumentCopies,
  fromPreorderProduct,
  mapOrderPrefillToCartLines,
  type PickerProduct,
  REPLACE_BY_COPY,
  reopenedDealOf,
} from '../../bills/index.ts';
import type { Confirm } from '../../controls/index.ts';
import type { Checkout } from '../checkout/checkout.ts';
import { readSettlementMethod } from '../checkout/settlement.ts';
import type { SalesDesk } from '../desk/desk.ts';
import { ownProductsOf } from '../desk/own-products.ts';

const REOPENING = '正在作废重开…';

/** Starts a new bill from a recorded sale, which may give way to it. */
export class SaleCopies {
  private readonly desk: SalesDesk;
  private readonly checkout: Checkout;
  private readonly copies: DocumentCopies;

  constructor(desk: SalesDesk, checkout: Checkout, onVoided: (billNo: string) => void) {
    this.desk = desk;
    this.checkout = checkout;
    this.copies = new DocumentCopies({
      docKind: 'salesOrder',
      bill: checkout,
      copy: (billNo, isReopened) => this.copySale(billNo, isReopened),
      readIsVoided: async (billNo) => (await account.lookup(billNo)).cancelled === true,
      onVoided,
    });
  }

  /** Answers whether the copy is on the bill. */
  async handleCopyOrReopenSale(
    billNo: string,
    voidFirst: boolean,
    confirm: Confirm | null,
  ): Promise<boolean> {
    const { desk, checkout } = this;
    if (checkout.store.get().preorder) {
      desk.setError('请先完成或清空当前取单，再复制单据');
      return false;
    }
    if (!checkout.isEmpty && !(await confirm?.(REPLACE_BY_COPY))) return false;
    return await checkout.hold(
      async () => {
        if (!(await checkout.clearCompletedAttemptForNewBill())) return false;
        return await desk.run(voidFirst ? '作废重开失败' : '复制开单失败', () =>
          this.copies.copy(billNo, voidFirst),
        );
      },
      voidFirst ? REOPENING : '正在复制…',
    );
  }

  /** Goes on where the program was ended between the void and the copy. */
  async resume(): Promise<void> {
    const { desk, checkout } = this;
    const { reopening: billNo } = checkout.store.get();
    if (!billNo) return;
    await checkout.hold(() => desk.run('作废重开失败', () => this.copies.resume(billNo)), REOPENING);
  }

  private async copySale(billNo: string, isReopened: boolean): Promise<void> {
    const { checkout, desk } = this;
    const prefill = await account.readOrderPrefill('salesOrder', billNo);
    const { partnerId, partnerName, discountAmount, pointsUsed, paymentMethod, remark } = prefill;
    const previous = checkout.store.get().customer;
    const target = partnerId ?? checkout.customer?.id ?? null;
    const lines = mapOrderPrefillToCartLines(prefill, await this.productsOf(prefill)).map((line) => ({
      ...line,
      quotedCustomerId: target ?? line.quotedCustomerId,
    }));
    checkout.open({
      lines,
      customer: partnerId ? { id: partnerId, name: partnerName || '客户', isDefaultWalkIn: false } : previous,
      discount: discountAmount || null,
      paymentMethod: readSettlementMethod(paymentMethod),
      remark: remark ?? '',
      ...(isReopened && {
        ...reopenedDealOf(prefill, desk.till.get().today),
        points: pointsUsed || null,
      }),
    });
    desk.setStatus(isReopened ? `原单 ${billNo} 已作废并复制重开` : `已复制销售单 ${billNo} 到开单购物车`);
  }

  /** The counter holds a part of the catalogue only; without the others the copy knows the sold sizes alone. */
  private async productsOf({ lines }: DocumentPrefill): Promise<readonly PickerProduct[]> {
    const listed = ownProductsOf(this.desk.counter.get()).filter(({ skus }) => skus.length > 0);
    const known = new Set(listed.map(({ businessId }) => businessId));
    const missing = new Set(lines.map((line) => line.productBusinessId).filter((id) => !known.has(id)));
    if (missing.size === 0) return listed;
    const others = await account.preorderCatalog([...missing]).catch(() => []);
    return [...listed, ...others.map(fromPreorderProduct)];
  }
}
