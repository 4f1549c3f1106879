import type { DocumentPrefill } from '@marwinto/shared/bridge';
import { isRetailBlockingErrorMessage } from '@marwinto/shared/retail';
import { account } from '../../account.ts';
import {
  DocumentCopies,
  fromPreorderProduct,
  keepSoldGoods,
  mapOrderPrefillToCartLines,
  mayGiveWay,
  type PickerProduct,
  REOPENING,
  REPLACE_BY_COPY,
  reopenedDealOf,
} from '../../bills/index.ts';
import type { Confirm } from '../../controls/index.ts';
import { refreshRetailPendingOnError } from '../../state/index.ts';
import type { Checkout } from '../checkout/checkout.ts';
import { readSettlementMethod } from '../checkout/settlement.ts';
import type { SalesDesk } from '../desk/desk.ts';
import { ownProductsOf } from '../desk/own-products.ts';

/** Starts a new bill from a recorded sale, which may give way to it. */
export class SaleCopies {
  private readonly desk: SalesDesk;
  private readonly checkout: Checkout;
  private readonly copies: DocumentCopies;
  /** Sales that the server may yet void, by the request of the bill whose place the copy of each was to take. */
  private readonly awaited = new Map<string, string>();
  /** Voided when their cashier had gone on with another bill: he reopens them when he copies them by hand. */
  private readonly left = new Set<string>();

  constructor(desk: SalesDesk, checkout: Checkout, onVoided: (billNo: string) => void) {
    this.desk = desk;
    this.checkout = checkout;
    this.copies = new DocumentCopies({
      docKind: 'salesOrder',
      bill: checkout,
      copy: (billNo, isReopened) => this.copySale(billNo, isReopened),
      readIsVoided,
      onVoided,
    });
    desk.till.subscribe(() => void this.followVoids());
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
    if (!(await mayGiveWay(checkout, REPLACE_BY_COPY, confirm))) return false;
    let isCopied = false;
    await checkout.hold(
      async () => {
        if (!(await checkout.clearCompletedAttemptForNewBill())) return false;
        const isAwaited = voidFirst && this.awaited.delete(billNo);
        if (this.left.delete(billNo)) this.copies.leaveToUser(billNo);
        const failure = voidFirst ? '作废重开失败' : '复制开单失败';
        isCopied = await desk.run(failure, () => this.copies.copy(billNo, voidFirst), {
          onFailure: (cause) => this.awaitVoid(billNo, cause, isAwaited),
        });
        return isCopied || (checkout.isEmpty && !this.awaited.has(billNo));
      },
      voidFirst ? REOPENING : '正在复制…',
    );
    return isCopied;
  }

  /** Goes on where the program was ended between the void and the copy. */
  async resume(): Promise<void> {
    const { checkout } = this;
    const { reopening: billNo } = checkout.store.get();
    if (!billNo) return;
    if (checkout.isEmpty && !this.isPending(billNo)) return await this.goOn(billNo);
    this.awaited.set(billNo, checkout.life.requestId);
    await this.followVoids();
  }

  private isPending(billNo: string): boolean {
    return this.desk.till.get().pendingRetailList.some((trade) => trade.billNo === billNo);
  }

  private async goOn(billNo: string): Promise<void> {
    const { desk, checkout, copies } = this;
    await checkout.hold(() => desk.run('作废重开失败', () => copies.resume(billNo)), REOPENING);
  }

  private awaitVoid(billNo: string, cause: unknown, isAwaited: boolean): void {
    const isOpen = cause instanceof Error && isRetailBlockingErrorMessage(cause.message);
    if (isOpen || isAwaited) {
      this.awaited.set(billNo, this.checkout.life.requestId);
      // Its answer may come after the next start of the program.
      this.checkout.store.set({ reopening: billNo });
    }
    refreshRetailPendingOnError(cause);
  }

  /** Once the server has told, the copy comes; not over what the cashier has done since. */
  private async followVoids(): Promise<void> {
    const { awaited, left, desk, checkout } = this;
    let isLeft = false;
    for (const [billNo, requestId] of awaited) {
      if (this.isPending(billNo)) continue;
      awaited.delete(billNo);
      if (checkout.store.get().reopening === billNo) checkout.store.set({ reopening: '' });
      if (!(await readIsVoided(billNo).catch(() => false))) continue;
      const isSameBill = checkout.life.requestId === requestId && !checkout.store.get().isSubmitting;
      if (checkout.isEmpty && isSameBill) await this.goOn(billNo);
      else {
        left.add(billNo);
        isLeft = true;
      }
    }
    if (!isLeft) return;
    desk.setError(`原单 ${[...left].join('、')} 已作废，还没有重开，请手动使用「复制开单」继续`);
  }

  private async copySale(billNo: string, isReopened: boolean): Promise<void> {
    const { checkout, desk } = this;
    // The void has given back goods and stored value. Without an answer the old figures stay.
    if (isReopened) await desk.readCounter().catch(() => undefined);
    const prefill = await account.readOrderPrefill('salesOrder', billNo);
    const { partnerId, partnerName, discountAmount, pointsUsed, paymentMethod, remark } = prefill;
    const previous = checkout.store.get().customer;
    const target = partnerId ?? checkout.customer?.id ?? null;
    const lines = mapOrderPrefillToCartLines(prefill, await this.productsOf(prefill)).map((line) => ({
      ...line,
      quotedCustomerId: target ?? line.quotedCustomerId,
    }));
    checkout.open({
      lines: isReopened ? keepSoldGoods(lines) : lines,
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

async function readIsVoided(billNo: string): Promise<boolean> {
  const { cancelled } = await account.lookup(billNo);
  return cancelled === true;
}
