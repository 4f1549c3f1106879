import type { AccountBridge } from '@marwinto/shared/bridge';
import type { CatalogRuns } from '../catalog-scope/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import { counterOperations, type NormalizeSaleActionInput } from './counter.ts';
import { documentOperations } from './documents.ts';
import { draftOperations } from './drafts.ts';
import { exchangeOperations } from './exchanges.ts';
import { financeOperations } from './finance.ts';
import { masterDataOperations } from './master-data.ts';
import { arrivalOperations, imageOperations } from './media.ts';
import type { Served } from './operation.ts';
import { organisationOperations } from './organisation.ts';
import { partnerOperations } from './partners.ts';
import { pastSaleOperations } from './past-sales.ts';
import { preorderOperations } from './preorders.ts';
import { printOperations, type TicketPrinters } from './printing.ts';
import { productOperations } from './products.ts';
import { purchaseOperations } from './purchases.ts';
import { reportOperations } from './reports.ts';
import { type SessionParts, sessionOperations } from './session.ts';
import { settingsOperations } from './settings.ts';
import { stockOperations } from './stock.ts';

export interface AccountParts extends SessionParts {
  readonly runs: CatalogRuns;
  readonly catalog: CatalogClient;
  readonly printers: TicketPrinters;
  /** The application's data directory. */
  readonly directory: string;
  readonly scheduleSync: () => void;
  readonly normalizeSaleActionInput: NormalizeSaleActionInput;
}

/** Everything that the page can ask. What its table lacks or has too much doesn't compile. */
export function createAccountBridge(parts: AccountParts): Served<AccountBridge> {
  const { session, runs, catalog, printers, directory, scheduleSync, normalizeSaleActionInput } = parts;
  return {
    ...sessionOperations(catalog, parts),
    ...draftOperations(session, directory),
    ...counterOperations(catalog, normalizeSaleActionInput, scheduleSync, printers),
    ...pastSaleOperations(catalog),
    ...exchangeOperations(catalog, printers),
    ...preorderOperations(catalog, session, normalizeSaleActionInput, printers),
    ...purchaseOperations(catalog),
    ...stockOperations(catalog),
    ...financeOperations(catalog),
    ...reportOperations(catalog),
    ...documentOperations(catalog, session, printers.buildDesktopPrintContext),
    ...printOperations(catalog, printers, directory),
    ...productOperations(catalog, runs, session),
    ...masterDataOperations(catalog),
    ...imageOperations(session),
    ...arrivalOperations(session),
    ...partnerOperations(catalog, session, scheduleSync),
    ...settingsOperations(session, directory, printers.readSystemPrinterCatalog),
    ...organisationOperations(session),
  };
}
