import type { ExchangeInput, ExchangeOperations } from '@marwinto/shared/bridge';
import { z } from 'zod';
import type { CatalogClient } from './catalog-client.ts';
import { isInCash } from './counter.ts';
import { documentListSchema } from './document-list.ts';
import {
  amountSchema,
  billNoSchema,
  clientRequestIdSchema,
  idSchema,
  paymentMethodSchema,
  saleItemSchema,
  textSchema,
} from './inputs.ts';
import { recordOf, type Served } from './operation.ts';
import type { TicketPrinters } from './printing.ts';

const exchangeSchema = recordOf<ExchangeInput>({
  customerId: idSchema,
  returnItems: z.array(saleItemSchema),
  exchangeItems: z.array(saleItemSchema).optional(),
  paidAmount: amountSchema.optional(),
  paymentMethod: paymentMethodSchema.optional(),
  clientRequestId: clientRequestIdSchema,
  remark: textSchema.optional(),
  originalOrderId: idSchema.optional(),
  discountAmount: amountSchema.optional(),
});

export function exchangeOperations(
  catalog: CatalogClient,
  { openDrawer }: Pick<TicketPrinters, 'openDrawer'>,
): Served<ExchangeOperations> {
  return {
    createSalesExchange: {
      input: z.tuple([exchangeSchema]),
      async serve(input) {
        const view = await catalog.run('createSalesExchange', { input });
        if (isInCash(input)) openDrawer();
        return view;
      },
    },
    voidSalesExchange: {
      input: z.tuple([billNoSchema]),
      serve: (billNo) => catalog.run('voidSalesExchange', { billNo }),
    },
    listSalesExchanges: {
      input: documentListSchema('退换货单搜索内容无效'),
      serve: (keyword, options) => catalog.run('listSalesExchanges', { keyword, options }),
    },
  };
}
