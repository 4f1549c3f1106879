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
  scheduleSync: () => void,
  { printPreorder, openDrawer }: Pick<TicketPrinters, 'printPreorder' | 'openDrawer'>,
) {
  /** Notes which voided sale a preorder replaces: the synchronisation that brings the new one then moves its money. */
  async function noteReplaced(replacesBillNo: string, billNo: string): Promise<void> {
    await catalog.run('carryOverMoney', [replacesBillNo, billNo]).catch((error: unknown) => {
      // The sale stands, and the money stays to the customer's credit, where anybody may allocate it.
      recordSessionDiagnostic('preorder.money_not_carried_over', { replacesBillNo, billNo, error });
    });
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
      const { replacesBillNo } = input;
      // Before the answer, after which nobody asks about this sale again, even if the program is killed.
      if (replacesBillNo) {
        await settledWithin(noteReplaced(replacesBillNo, billNo), endsAt - performance.now());
      }
      // The next customer doesn't wait for the rows of this sale. Whoever prints its ticket fetches them himself.
      scheduleSync();
      return { billNo };
    },
  } satisfies FamilyServices<typeof PREORDER_OPERATIONS>;
}
