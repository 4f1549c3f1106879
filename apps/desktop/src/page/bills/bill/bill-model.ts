import type { TillState } from '@marwinto/shared/bridge';
import { Store } from '../../state/index.ts';
import {
  addOrFocusCartProduct,
  type BillScene,
  type CartLine,
  type CartLines,
  changeLine,
  isMatrixCartLine,
  type PickerProduct,
} from '../lines/index.ts';
import type { PartnerQuotes } from './partner-quotes.ts';

export interface BillState {
  readonly lines: CartLines;
  /** The line that the keys go to next, once it is there. */
  readonly wanted: string | undefined;
}

/** The lines of one bill, priced for the partner it is for. */
export class BillModel {
  readonly scene: BillScene;
  readonly store = new Store<BillState>({ lines: [], wanted: undefined });
  private readonly quotes: PartnerQuotes;
  private readonly isLocked: () => boolean;

  constructor(scene: BillScene, quotes: PartnerQuotes, isLocked: () => boolean) {
    this.scene = scene;
    this.quotes = quotes;
    this.isLocked = isLocked;
  }

  get lines(): CartLines {
    return this.store.get().lines;
  }

  /** What the user does to the bill. While it is being submitted it stays as it is. */
  edit(change: (lines: CartLines) => CartLines): void {
    if (!this.isLocked()) this.replace(change(this.lines));
  }

  editLine(productId: string, change: (line: CartLine) => CartLine): void {
    this.edit((lines) => changeLine(lines, productId, change));
  }

  /** What else happens to it: prices that arrive, another bill. */
  replace(lines: CartLines): void {
    this.store.set({ lines });
  }

  /** Goods that were merged into others: the bill goes on under their ids, unless they are on it already. */
  followMerges(ids: TillState['mergedGoods']): void {
    if (!ids) return;
    const lines = this.lines.map((line) => {
      const text = JSON.stringify(line);
      const renamed = Object.entries(ids).reduce(
        (json, [from, to]) => json.replaceAll(`"${from}"`, `"${to}"`),
        text,
      );
      if (renamed === text) return line;
      const next: CartLine = JSON.parse(renamed);
      const isTaken = this.lines.some((other) => other !== line && other.productId === next.productId);
      return isTaken ? line : next;
    });
    if (lines.some((line, index) => line !== this.lines[index])) this.replace(lines);
  }

  add(product: PickerProduct): void {
    this.edit((lines) => addOrFocusCartProduct(lines, product, this.scene));
    this.quote(product.businessId);
  }

  quote(productId: string): void {
    void this.quotes.quoteProductIntoLines(this, productId);
  }

  /** Asks for the prices of all lines that stand so. */
  quoteLines(...statuses: readonly CartLine['quoteStatus'][]): void {
    for (const { productId, quoteStatus } of this.lines) {
      if (statuses.includes(quoteStatus)) this.quote(productId);
    }
  }

  /** Of a product in colours and sizes the quantities come next; any other is taken, and the next one may come. */
  leadToSizes({ businessId }: PickerProduct): void {
    const line = this.lines.find(({ productId }) => productId === businessId);
    if (line && isMatrixCartLine(line)) this.want(businessId);
  }

  /** Leads the keys to a line. */
  want(productId: string | undefined): void {
    this.store.set({ wanted: productId });
  }
}

/** The bill as it was before a scan was typed into one of its fields; what came from elsewhere meanwhile stays. */
export function withoutTyping(before: CartLines, now: CartLines): CartLines {
  return now.map((line) => {
    const old = before.find(({ productId }) => productId === line.productId);
    if (!old || old === line) return line;
    if (old.quoteStatus === line.quoteStatus && old.quotedCustomerId === line.quotedCustomerId) return old;
    const quantities = line.skus.flatMap(({ skuBusinessId }) => {
      const quantity = old.qtyBySku[skuBusinessId];
      return quantity === undefined ? [] : [[skuBusinessId, quantity]];
    });
    return { ...line, qtyBySku: { ...line.qtyBySku, ...Object.fromEntries(quantities) } };
  });
}
