import { createAnalyticsHandlers } from './analytics.ts';
import { createCounterHandlers } from './counter.ts';
import { createDocumentHandlers } from './documents.ts';
import { createExchangeHandlers } from './exchanges.ts';
import type { CatalogHandlers, HandlerDeps, TillHandlers } from './family.ts';
import { createFinanceHandlers } from './finance.ts';
import { createShellHandlers } from './from-shell.ts';
import { createLongReads } from './long-reads.ts';
import { createMasterDataHandlers } from './master-data.ts';
import { createPartnerHandlers } from './partners.ts';
import { createPastSaleHandlers } from './past-sales.ts';
import { createPreorderHandlers } from './preorders.ts';
import { createProductHandlers } from './products.ts';
import { createPurchaseHandlers } from './purchases.ts';
import { createReportHandlers } from './reports.ts';
import { createSessionHandlers } from './session.ts';
import { createStockHandlers } from './stock.ts';

export { type CatalogHandlers, createLongReads, type HandlerDeps, type TillHandlers };

/** An action that is missing here doesn't compile. */
export function createHandlers(deps: HandlerDeps): Omit<CatalogHandlers, keyof TillHandlers> {
  return {
    ...createSessionHandlers(deps),
    ...createCounterHandlers(deps),
    ...createPastSaleHandlers(deps),
    ...createExchangeHandlers(deps),
    ...createPreorderHandlers(deps),
    ...createPurchaseHandlers(deps),
    ...createStockHandlers(deps),
    ...createFinanceHandlers(deps),
    ...createDocumentHandlers(deps),
    ...createProductHandlers(deps),
    ...createMasterDataHandlers(deps),
    ...createPartnerHandlers(deps),
    ...createReportHandlers(deps),
    ...createAnalyticsHandlers(deps),
    ...createShellHandlers(deps),
    ...createLongReads(deps),
  };
}
