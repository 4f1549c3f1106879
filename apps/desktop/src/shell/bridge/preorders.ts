import type { PreorderCheckoutInput } from '@marwinto/client-core/server';
import type { CatalogView, PreorderBody, PreorderOperations } from '@marwinto/shared/bridge';
import { manualPreorderCreateSchema } from '@marwinto/shared/server-api';
import { z } from 'zod';
import {
  cancelPreorderInSession,
  countPreordersInSession,
  getPreorderDetailInSession,
  listPreordersInSession,
  savePreorderInSession,
} from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import { anySaleSchema, checkedSale, isInCash, type NormalizeSaleActionInput } from './counter.ts';
import { idSchema, idsSchema, nothingSchema } from './inputs.ts';
import type { Served } from './operation.ts';
import type { TicketPrinters } from './printing.ts';

const VIEW_LIMIT_MS = 5000;
const INCOMPLETE = '预订单结账参数无效';

export function preorderOperations(
  catalog: CatalogClient,
  session: DesktopSession,
  normalizeSaleActionInput: NormalizeSaleActionInput,
  { printPreorder, openDrawer }: Pick<TicketPrinters, 'printPreorder' | 'openDrawer'>,
): Served<PreorderOperations> {
  /** The sale stands: the page gets it without the view when that takes too long or fails. */
  async function viewAfterSale(): Promise<CatalogView | null> {
    const limit = Promise.withResolvers<null>();
    const timer = setTimeout(limit.resolve, VIEW_LIMIT_MS, null);
    const view = catalog.run('sync', {}).catch(() => null);
    return await Promise.race([view, limit.promise]).finally(() => clearTimeout(timer));
  }

  return {
    preorderCount: {
      input: nothingSchema,
      serve: () => countPreordersInSession(session.createSharePreordersHost()),
    },
    listPreorders: {
      input: z.tuple([
        z.object({ cursor: idSchema.optional(), includeCompleted: z.literal(true).optional() }),
      ]),
      serve: (filter) => listPreordersInSession(session.createSharePreordersHost(), filter),
    },
    getPreorderDetail: {
      input: z.tuple([idSchema]),
      serve: (requestId) => getPreorderDetailInSession(session.createSharePreordersHost(), requestId),
    },
    cancelPreorder: {
      input: z.tuple([idSchema]),
      serve: (requestId) => cancelPreorderInSession(session.createSharePreordersHost(), requestId),
    },
    printPreorder: {
      input: z.tuple([idSchema]),
      async serve(requestId) {
        await printPreorder(await getPreorderDetailInSession(session.createSharePreordersHost(), requestId));
      },
    },
    preorderCatalog: {
      input: z.tuple([idsSchema]),
      serve: (ids) => catalog.run('preorderCatalog', { ids }),
    },
    savePreorder: {
      input: z.tuple([z.object({ body: manualPreorderCreateSchema as z.ZodType<PreorderBody> })]),
      serve: (input) => savePreorderInSession(session.createSharePreordersHost(), input),
    },
    confirmPreorderSale: {
      input: z.tuple([anySaleSchema, z.string(INCOMPLETE).trim().min(1, INCOMPLETE)]),
      async serve(saleInput, preorderId) {
        const input = checkedSale(normalizeSaleActionInput, saleInput);
        const sale = await session.confirmPreorderCheckout(JSON.stringify([preorderId, input]), async () => {
          const prepared = await catalog.run('preparePreorderCheckout', { input, preorderId });
          return prepared.input as PreorderCheckoutInput;
        });
        if (input.cash > 0 && isInCash(input)) openDrawer();
        return { catalog: await viewAfterSale(), sale };
      },
    },
  };
}
