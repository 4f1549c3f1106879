import type { Bill } from '@marwinto/local-server/books';
import { getOrderUnpaid } from '@marwinto/shared/documents';
import type { SettlementCandidate } from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import type { Random } from './random.ts';

/** A document that was not paid in full when it was made. */
export interface OpenDocument<Partner> extends Omit<SettlementCandidate, 'unpaidAmount'> {
  readonly shopId: string;
  readonly partner: Partner;
  readonly finalAmount: number;
  /** The amount that was paid with the document or allocated to it since. */
  settledAmount: number;
  hasAllocations: boolean;
}

/** The documents on which customers owe the business, or the business its suppliers. */
export class OpenDocuments<Partner extends { readonly id: string }> {
  private readonly byBillNo = new Map<string, OpenDocument<Partner>>();
  private readonly byPartner = new Map<string, readonly OpenDocument<Partner>[]>();
  private readonly unpaid: OpenDocument<Partner>[] = [];

  /** Takes note of a new document, unless it was paid in full. */
  add(
    { billNo, billDate, shopId }: Bill,
    {
      paidAmount,
      ...document
    }: Pick<OpenDocument<Partner>, 'id' | 'orderTable' | 'partner' | 'finalAmount'> & {
      readonly paidAmount: number;
    },
  ): void {
    if (document.finalAmount <= paidAmount) return;
    const { id: partnerId } = document.partner;
    const times = { billDate, createdAt: billDate };
    const open = { ...document, ...times, billNo, shopId, settledAmount: paidAmount, hasAllocations: false };
    this.byBillNo.set(billNo, open);
    this.byPartner.set(shopId + partnerId, [...this.of(shopId, partnerId), open]);
    this.unpaid.push(open);
  }

  /** The open documents of the partner in the shop, the oldest first. */
  of(shopId: string, partnerId: string): readonly OpenDocument<Partner>[] {
    return this.byPartner.get(shopId + partnerId)?.filter(isUnpaid) ?? [];
  }

  pick(random: Random): OpenDocument<Partner> | undefined {
    while (this.unpaid.length > 0) {
      const index = random.between(0, this.unpaid.length - 1);
      const document = this.unpaid[index];
      if (document && isUnpaid(document)) return document;
      // The last document takes the place of the paid one, so that nothing else has to move.
      const last = this.unpaid.pop();
      if (last && index < this.unpaid.length) this.unpaid[index] = last;
    }
    return undefined;
  }

  /** Notes a payment of the document. A negative amount takes one back. */
  allocate(billNo: string, amount: number): void {
    const document = this.byBillNo.get(billNo);
    if (!document) throw new Error(`${billNo} was paid in full when it was made`);
    document.settledAmount = safeAdd(document.settledAmount, amount);
    document.hasAllocations = true;
    if (amount > 0) return;
    const { shopId, partner } = document;
    const others = this.of(shopId, partner.id).filter((other) => other !== document);
    this.byPartner.set(shopId + partner.id, [...others, document]);
    this.unpaid.push(document);
  }

  hasAllocations(billNo: string): boolean {
    return this.byBillNo.get(billNo)?.hasAllocations ?? false;
  }

  /** Forgets a document that was voided. */
  remove(billNo: string): void {
    const document = this.byBillNo.get(billNo);
    if (document) document.settledAmount = document.finalAmount;
  }
}

export function unpaidAmountOf({ finalAmount, settledAmount }: OpenDocument<unknown>): number {
  return getOrderUnpaid({ finalAmount, paidAmount: settledAmount });
}

/** The document in the form in which the planners take it. */
export function toCandidate(document: OpenDocument<unknown>): SettlementCandidate {
  return { ...document, unpaidAmount: unpaidAmountOf(document) };
}

function isUnpaid(document: OpenDocument<unknown>): boolean {
  return unpaidAmountOf(document) > 0;
}
