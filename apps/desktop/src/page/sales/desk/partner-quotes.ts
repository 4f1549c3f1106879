import { CustomerQuoteGate } from '@marwinto/shared/pricing';
import { account } from '../../account.ts';
import { formatDesktopFriendlyError } from '../../controls/index.ts';
import {
  MISSING_QUOTE,
  markCartLinesQuoteFailed,
  markCartLinesQuoteLoading,
  mergeQuoteIntoCartLines,
  mergeQuotesIntoCartLines,
  prepareCartLinesForCustomerSwitch,
} from '../quotes/index.ts';
import type { BillModel } from './bill-model.ts';
import { Store } from './store.ts';

const QUOTE_FAILED = '获取客户报价失败，请重试';

/** Fetches the prices of a customer. Answers for one who is no longer chosen are dropped. */
export class PartnerQuotes {
  readonly store = new Store({ isQuoting: false });
  private readonly gate = new CustomerQuoteGate((isQuoting) => this.store.set({ isQuoting }));
  private readonly customerId: () => string | undefined;
  private readonly reportError: (message: string) => void;

  constructor(customerId: () => string | undefined, reportError: (message: string) => void) {
    this.customerId = customerId;
    this.reportError = reportError;
  }

  get isQuoting(): boolean {
    return this.gate.isQuoting();
  }

  /** Nobody waits for what was asked before. */
  forget(): void {
    this.gate.switchCustomer(this.customerId() ?? '', false);
  }

  async quoteProductIntoLines(bill: BillModel, productId: string): Promise<void> {
    const customerId = this.customerId();
    if (!customerId) return;
    const fail = (message: string): void => {
      bill.replace(markCartLinesQuoteFailed(bill.lines, [productId], message));
      this.reportError(message);
    };
    bill.replace(markCartLinesQuoteLoading(bill.lines, [productId]));
    const ticket = this.gate.beginSingleQuote(customerId);
    try {
      const { quote } = await account.quote(customerId, productId);
      if (!this.gate.canApply(ticket)) return;
      if (quote) bill.replace(mergeQuoteIntoCartLines(bill.lines, quote, true, customerId));
      else fail(MISSING_QUOTE);
    } catch (cause) {
      if (this.gate.canApply(ticket)) fail(formatDesktopFriendlyError(cause, QUOTE_FAILED));
    } finally {
      this.gate.finish(ticket);
    }
  }

  /** The customer has changed: all lines go back to the catalogue's prices until his own are there. */
  async refreshQuotesForCustomer(bills: readonly BillModel[]): Promise<void> {
    const customerId = this.customerId() ?? '';
    const productIds = [...new Set(bills.flatMap(({ lines }) => lines.map((line) => line.productId)))];
    for (const bill of bills) bill.replace(prepareCartLinesForCustomerSwitch(bill.lines, customerId));
    const hasWork = customerId !== '' && productIds.length > 0;
    const ticket = this.gate.switchCustomer(customerId, hasWork);
    if (!hasWork) return;
    try {
      const { quotes } = await account.quoteBatch(customerId, productIds);
      if (!this.gate.canApply(ticket)) return;
      for (const bill of bills) {
        bill.replace(mergeQuotesIntoCartLines(bill.lines, quotes, true, customerId, productIds));
      }
    } catch (cause) {
      if (!this.gate.canApply(ticket)) return;
      const message = formatDesktopFriendlyError(cause, QUOTE_FAILED);
      for (const bill of bills) bill.replace(markCartLinesQuoteFailed(bill.lines, productIds, message));
      this.reportError(message);
    } finally {
      this.gate.finish(ticket);
    }
  }
}
