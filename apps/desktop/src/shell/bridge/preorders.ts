import type { PreorderCheckoutInput } from '@marwinto/client-core/server';
import type { PREORDER_OPERATIONS } from '@marwinto/shared/bridge';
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

const NEWS_LIMIT_MS = 5000;

export function preorderServices(
  catalog: CatalogClient,
  session: DesktopSession,
  { printPreorder, openDrawer }: Pick<TicketPrinters, 'printPreorder' | 'openDrawer'>,
) {
  /** The server has booked the sale. Its rows are worth a moment, so that the ticket can be printed. */
  async function fetchSale(): Promise<void> {
    const news = catalog.run('sync', []).catch(() => undefined);
    await settledWithin(news, NEWS_LIMIT_MS);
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
      const { billNo } = await session.confirmPreorderCheckout(
        JSON.stringify([preorderId, input]),
        async () => {
          const sale = await catalog.run('preparePreorderCheckout', [input, preorderId]);
          return { ...(sale as PreorderCheckoutInput), seenRevision };
        },
      );
      if (input.cash > 0 && isInCash(input)) openDrawer();
      await fetchSale();
      const { replacesBillNo } = input;
      // The sale stands, even if the money of the voided bill can't be carried over to it.
      if (replacesBillNo)
        await catalog.run('carryOverMoney', [replacesBillNo, billNo]).catch(() => undefined);
      return { billNo };
    },
  } satisfies FamilyServices<typeof PREORDER_OPERATIONS>;
}
