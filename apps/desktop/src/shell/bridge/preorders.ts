import { recordSessionDiagnostic } from '@marwinto/client-core/diagnostics';
import type { PreorderCheckoutInput } from '@marwinto/client-core/server';
import type { PREORDER_OPERATIONS } from '@marwinto/shared/bridge';
import { PREORDER_ANSWER_LIMIT_MS } from '@marwinto/shared/documents';
import {
  cancelPreorderInSession,
  countPreordersInSession,
  getPreorderDetailInSession,
  listPreordersInSession,
  savePreorderInSession,
} from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import { settledWithin } from '../settled-within.ts';
import type { CatalogClient } from './catalog-client.ts';
import { isInCash } from './counter.ts';
import type { FamilyServices } from './family.ts';
import type { TicketPrinters } from './printing.ts';

export function preorderServices(
  catalog: CatalogClient,
  session: DesktopSession,
  { printPreorder, openDrawer }: Pick<TicketPrinters, 'printPreorder' | 'openDrawer'>,
) {
  /** Fetches the rows of a sale that the server has booked, so that the ticket can be printed. */
  async function fetchSale(billNo: string, replacesBillNo: string | undefined): Promise<void> {
    // Noted first, because the synchronisation then moves the money, even if it only succeeds after a restart.
    if (replacesBillNo) {
      await catalog.run('carryOverMoney', [replacesBillNo, billNo]).catch((error: unknown) => {
        // The sale stands, and the money stays to the customer's credit, where anybody may allocate it.
        recordSessionDiagnostic('preorder.money_not_carried_over', { replacesBillNo, billNo, error });
      });
    }
    // If this fails, the next synchronisation brings the rows.
    await catalog.run('sync', []).catch(() => undefined);
  }

  return {
    preorderCount: () => countPreordersInSession(session),
    listPreorders: (filter) => listPreordersInSession(session, filter),
    getPreorderDetail: (requestId) => getPreorderDetailInSession(session, requestId),
    cancelPreorder: (requestId) => cancelPreorderInSession(session, requestId),
    printPreorder: async (requestId) =>
      await printPreorder(await getPreorderDetailInSession(session, requestId, '打印配货单需要联网')),
    savePreorder: (input) => savePreorderInSession(session, input),
    async confirmPreorderSale(input, preorderId, seenRevision) {
      const endsAt = performance.now() + PREORDER_ANSWER_LIMIT_MS;
      const { billNo } = await session.confirmPreorderCheckout(
        JSON.stringify([preorderId, input]),
        async () => {
          const sale = await catalog.run('preparePreorderCheckout', [input, preorderId]);
          return { ...(sale as PreorderCheckoutInput), seenRevision };
        },
      );
      if (input.cash > 0 && isInCash(input)) openDrawer();
      await settledWithin(fetchSale(billNo, input.replacesBillNo), endsAt - performance.now());
      return { billNo };
    },
  } satisfies FamilyServices<typeof PREORDER_OPERATIONS>;
}
