import type {
  CashSaleInput,
  CounterOperations,
  PointsAdjustmentInput,
  SaleInput,
  SalesBrowseFilter,
} from '@marwinto/shared/bridge';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import { z } from 'zod';
import type { CatalogClient } from './catalog-client.ts';
import {
  clientRequestIdSchema,
  countSchema,
  idSchema,
  idsSchema,
  keywordSchema,
  nothingSchema,
  partnerTypeSchema,
  textSchema,
} from './inputs.ts';
import { INVALID_OPERATION, recordOf, type Served } from './operation.ts';
import type { TicketPrinters } from './printing.ts';

export type SaleAction =
  | { readonly kind: 'next'; readonly requestId: string }
  | { readonly kind: 'submit'; readonly input: CashSaleInput };

/** Checks what the counter sends, sum by sum, before the worker sees it. */
export type NormalizeSaleActionInput = (action: 'submit' | 'next', input: unknown) => SaleAction;

const browseSchema = recordOf<SalesBrowseFilter>({
  day: textSchema,
  endDay: textSchema.optional(),
  customerName: textSchema,
  offset: countSchema,
  dayClose: z.boolean(),
  hideVoided: z.boolean(),
});

const adjustmentSchema = recordOf<PointsAdjustmentInput>({
  customerId: idSchema,
  delta: countSchema,
  remark: textSchema,
  clientRequestId: clientRequestIdSchema,
});

/** The sale's own check follows, with a sentence for each mistake. */
export const anySaleSchema = z.custom<SaleInput>((input) => typeof input === 'object' && input !== null);

export function checkedSale(normalize: NormalizeSaleActionInput, sale: SaleInput): CashSaleInput {
  const action = normalize('submit', sale);
  if (action.kind !== 'submit') throw new Error(INVALID_OPERATION);
  return action.input;
}

export function isInCash({ paymentMethod }: { readonly paymentMethod?: string | undefined }): boolean {
  return (paymentMethod || DEFAULT_PAYMENT_METHOD) === 'cash';
}

export function counterOperations(
  catalog: CatalogClient,
  normalizeSaleActionInput: NormalizeSaleActionInput,
  scheduleSync: () => void,
  { openDrawer }: Pick<TicketPrinters, 'openDrawer'>,
): Served<CounterOperations> {
  return {
    catalog: {
      input: z.tuple([keywordSchema]),
      serve: (keyword) => catalog.view(keyword),
    },
    submit: {
      input: z.tuple([anySaleSchema]),
      async serve(sale) {
        const input = checkedSale(normalizeSaleActionInput, sale);
        // The run itself doesn't wait for a synchronisation.
        const view = await catalog.run('submit', { input }).finally(scheduleSync);
        if (input.cash > 0 && isInCash(input)) openDrawer();
        return view;
      },
    },
    next: {
      input: z.tuple([textSchema]),
      async serve(requestId) {
        normalizeSaleActionInput('next', { requestId });
        return await catalog.run('next', { requestId });
      },
    },
    quote: {
      input: z.tuple([idSchema, idSchema, partnerTypeSchema.optional()]),
      serve: (customerId, productId, partnerType) =>
        catalog.run('quote', { customerId, productId, partnerType }),
    },
    quoteBatch: {
      input: z.tuple([idSchema, idsSchema, partnerTypeSchema.optional()]),
      serve: (customerId, productIds, partnerType) =>
        catalog.run('quoteBatch', { customerId, productIds, partnerType }),
    },
    searchProducts: {
      input: z.tuple([
        keywordSchema,
        z.object({ limit: countSchema.optional(), onlyWithStock: z.boolean().optional() }).optional(),
      ]),
      serve: (keyword, options) => catalog.run('searchProducts', { keyword, ...options }),
    },
    lookupBarcode: {
      input: z.tuple([textSchema, textSchema.optional()]),
      serve: (rawCode, prefix) => catalog.run('lookupBarcode', { rawCode, prefix }),
    },
    searchPartners: {
      input: z.tuple([
        partnerTypeSchema,
        keywordSchema,
        z.object({ limit: countSchema.optional() }).optional(),
      ]),
      serve: (partnerType, keyword, options) =>
        catalog.run('searchPartners', { partnerType, keyword, ...options }),
    },
    browse: {
      input: z.tuple([browseSchema]),
      serve: (filter) => catalog.run('browse', { filter }),
    },
    recoverRetailPending: {
      input: nothingSchema,
      serve: () => catalog.run('recoverRetailPending', {}),
    },
    acknowledgeRetailPending: {
      input: z.tuple([idSchema]),
      serve: (operationId) => catalog.run('acknowledgeRetailPending', { operationId }),
    },
    upload: {
      input: nothingSchema,
      serve: () => catalog.run('upload', {}),
    },
    acknowledgeSyncNotices: {
      input: z.tuple([z.object({ ids: z.array(textSchema) })]),
      serve: (input) => catalog.run('acknowledgeSyncNotices', input),
    },
    customerPoints: {
      input: z.tuple([z.object({ customerId: idSchema, limit: countSchema.optional() })]),
      serve: (input) => catalog.run('customerPoints', input),
    },
    adjustCustomerPoints: {
      input: z.tuple([adjustmentSchema]),
      serve: (input) => catalog.run('adjustCustomerPoints', input),
    },
  };
}
