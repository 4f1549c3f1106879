/*
 * Renders tickets from the catalog, makes share links, and voids a document that is to be
 * reopened. Rendering and voiding need only the catalog client. A share link also needs the
 * session, and gets a callback that runs prepareShare to fetch its local part.
 */
import type { DOCUMENT_OPERATIONS, ShellServices, TicketPrintContext } from '@marwinto/shared/bridge';
import {
  createCustomerStatementShareLinkInSession,
  createDocumentTicketShareLinkInSession,
} from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import type { FamilyServices } from './family.ts';

/** Renders a document from the local data. The settings are those at hand: no ticket waits for the server. */
export function ticketRenderer(catalog: CatalogClient, getPrintContext: () => TicketPrintContext) {
  // The context is spread after the default, so its own showCustomerPhone wins: false followed by
  // true gives true.
  return ((docKind, billNo) =>
    catalog.run('renderDocumentTicket', () => [
      docKind,
      billNo,
      // Until the setting is known, no phone number is printed.
      { showCustomerPhone: false, ...getPrintContext() },
    ])) satisfies ShellServices['documentTicket'];
}

export function documentServices(
  catalog: CatalogClient,
  session: DesktopSession,
  getPrintContext: () => TicketPrintContext,
) {
  return {
    voidForReopen: async (docKind, billNo) => {
      // Whatever is not a sales order is voided as a purchase order. The result is awaited but not
      // returned, so the page learns only of success or failure.
      await catalog.run(docKind === 'salesOrder' ? 'voidSale' : 'voidPurchaseOrder', [billNo, true]);
    },
    documentTicket: ticketRenderer(catalog, getPrintContext),
    createDocumentTicketShareLink: (input) =>
      createDocumentTicketShareLinkInSession(session, input, () => catalog.run('prepareShare', [input])),
    createCustomerStatementShareLink: (input) =>
      createCustomerStatementShareLinkInSession(session, input, () =>
        catalog.run('prepareShare', [{ customerId: input.customerId }]),
      ),
  } satisfies FamilyServices<typeof DOCUMENT_OPERATIONS>;
}
