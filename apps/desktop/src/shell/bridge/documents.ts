import {
  DOCUMENT_KINDS,
  type DocKind,
  type DocumentOperations,
  type DocumentTicket,
  type OperationLogOptions,
  type StatementShareInput,
  type TicketPrintContext,
  type TicketShareInput,
  type TimelineOptions,
} from '@marwinto/shared/bridge';
import { DOCUMENT_CENTER_CATEGORIES } from '@marwinto/shared/vocabulary';
import { z } from 'zod';
import {
  createCustomerStatementShareLinkInSession,
  createDocumentTicketShareLinkInSession,
} from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import { billNoSchema, countSchema, idSchema, keywordSchema, textSchema } from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

const prefillKindSchema = z.enum(['salesOrder', 'purchaseOrder']);
export const docKindSchema = z.enum(DOCUMENT_KINDS);

const timelineSchema = recordOf<TimelineOptions>({
  documentType: z.enum(DOCUMENT_CENTER_CATEGORIES.map(({ id }) => id)).optional(),
  keyword: keywordSchema,
  hideVoided: z.boolean(),
  offset: countSchema,
  limit: countSchema.optional(),
  startDay: textSchema.optional(),
  endDay: textSchema.optional(),
});

const logSchema = recordOf<OperationLogOptions>({
  module: textSchema.optional(),
  userId: idSchema.optional(),
  limit: countSchema.optional(),
});

const ticketShareSchema = recordOf<TicketShareInput>({
  table: z.literal('sales_orders', '目前只能分享销售单的电子小票'),
  billNo: billNoSchema,
});

const statementShareSchema = recordOf<StatementShareInput>({
  customerId: idSchema,
  periodStart: textSchema,
  periodEnd: textSchema,
  expiresInDays: countSchema.optional(),
});

/** Renders a document from the local data. The settings are those at hand: no ticket waits for the server. */
export function renderTicket(
  catalog: CatalogClient,
  getPrintContext: () => TicketPrintContext,
  docKind: DocKind,
  billNo: string,
): Promise<DocumentTicket> {
  return catalog.run('documentTicket', () => ({
    docKind,
    billNo,
    // Whoever doesn't know the setting prints no phone number.
    printContext: { showCustomerPhone: false, ...getPrintContext() },
  }));
}

export function documentOperations(
  catalog: CatalogClient,
  session: DesktopSession,
  getPrintContext: () => TicketPrintContext,
): Served<DocumentOperations> {
  return {
    listDocumentTimeline: {
      input: z.tuple([timelineSchema]),
      serve: (options) => catalog.run('listDocumentTimeline', { options }),
    },
    listOperationLogs: {
      input: z.tuple([logSchema]),
      serve: (options) => catalog.run('listOperationLogs', { options }),
    },
    readOrderPrefill: {
      input: z.tuple([prefillKindSchema, billNoSchema]),
      serve: (docKind, billNo) => catalog.run('readOrderPrefill', { docKind, billNo }),
    },
    voidForReopen: {
      input: z.tuple([prefillKindSchema, billNoSchema]),
      serve: (docKind, billNo) =>
        catalog.run(docKind === 'salesOrder' ? 'void' : 'voidPurchaseOrder', { billNo }),
    },
    documentTicket: {
      input: z.tuple([docKindSchema, billNoSchema]),
      serve: (docKind, billNo) => renderTicket(catalog, getPrintContext, docKind, billNo),
    },
    createDocumentTicketShareLink: {
      input: z.tuple([ticketShareSchema]),
      serve: (input) =>
        createDocumentTicketShareLinkInSession(session.createSharePreordersHost(), input, () =>
          catalog.run('prepareShare', { target: input.table, billNo: input.billNo }),
        ),
    },
    createCustomerStatementShareLink: {
      input: z.tuple([statementShareSchema]),
      serve: (input) =>
        createCustomerStatementShareLinkInSession(session.createSharePreordersHost(), input, () =>
          catalog.run('prepareShare', { target: 'statement', customerId: input.customerId }),
        ),
    },
  };
}
