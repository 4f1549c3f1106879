import type { ShellServices } from '@marwinto/shared/bridge';
import type { CatalogRuns } from '../catalog-scope/index.ts';
import { analyticsServices } from './analytics.ts';
import type { CatalogClient } from './catalog-client.ts';
import { counterServices } from './counter.ts';
import { documentServices } from './documents.ts';
import { draftServices } from './drafts.ts';
import { exchangeServices } from './exchanges.ts';
import { arrivalServices, imageServices } from './media.ts';
import { organisationServices } from './organisation.ts';
import { partnerServices } from './partners.ts';
import { preorderServices } from './preorders.ts';
import { printServices, type TicketPrinters } from './printing.ts';
import { productServices } from './products.ts';
import { recognitionServices } from './recognition.ts';
import { type SessionParts, sessionServices } from './session.ts';
import { settingsServices } from './settings.ts';
import { stockServices } from './stock.ts';

export interface AccountParts extends SessionParts {
  readonly runs: CatalogRuns;
  readonly catalog: CatalogClient;
  readonly printers: TicketPrinters;
  readonly scheduleSync: () => void;
  /** The application's data directory. */
  readonly directory: string;
}

/** All services of the shell for the page. An operation of the shell that is missing here doesn't compile. */
export function createShellServices(parts: AccountParts): ShellServices {
  const { session, runs, catalog, printers, directory, getReachable, scheduleSync } = parts;
  return {
    ...sessionServices(catalog, parts),
    ...draftServices(session, directory),
    ...counterServices(catalog, session, scheduleSync, printers),
    ...exchangeServices(catalog, printers),
    ...preorderServices(catalog, session, scheduleSync, printers),
    ...documentServices(catalog, session, printers.buildDesktopPrintContext),
    ...printServices(catalog, printers, directory),
    ...productServices(catalog, runs, session),
    ...stockServices(catalog, getReachable),
    ...imageServices(session),
    ...arrivalServices(session),
    ...settingsServices(session, directory, getReachable, printers.readSystemPrinterCatalog),
    ...partnerServices(session),
    ...organisationServices(session),
    ...recognitionServices(session),
    ...analyticsServices(session),
  };
}
