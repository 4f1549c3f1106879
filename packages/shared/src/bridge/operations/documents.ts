import { z } from 'zod';
import { DOCUMENT_CENTER_CATEGORIES } from '../../vocabulary/document-categories.ts';
import {
  DOCUMENT_KINDS,
  type DocKind,
  type DocumentDeal,
  type DocumentPrefill,
  type DocumentTicket,
  type OperationLogEntry,
  type OperationLogOptions,
  type OperatorName,
  type PrefillDocKind,
  type StatementShareInput,
  type StatementShareLink,
  type TicketShareInput,
  type TicketShareLink,
  type TimelineOptions,
  type TimelinePage,
} from '../documents.ts';
import { billNoSchema, countSchema, idSchema, keywordSchema, nothingSchema, textSchema } from './inputs.ts';
import { recordOf } from './record.ts';
import { byShell, longRead, read } from './row.ts';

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

export const DOCUMENT_OPERATIONS = {
  listDocumentTimeline: longRead<(options: TimelineOptions) => TimelinePage>(z.tuple([timelineSchema])),
  listOperationLogs: longRead<(options: OperationLogOptions) => readonly OperationLogEntry[]>(
    z.tuple([logSchema]),
  ),
  listOperatorNames: longRead<() => readonly OperatorName[]>(nothingSchema),
  readOrderPrefill: read<(docKind: PrefillDocKind, billNo: string) => DocumentPrefill>(
    z.tuple([prefillKindSchema, billNoSchema]),
  ),
  /** Reads the voided sale that a preorder replaces. */
  readSaleDeal: read<(billNo: string) => DocumentDeal>(z.tuple([billNoSchema])),
  voidForReopen: byShell<(docKind: PrefillDocKind, billNo: string) => void>(
    z.tuple([prefillKindSchema, billNoSchema]),
  ),
  documentTicket: byShell<(docKind: DocKind, billNo: string) => DocumentTicket>(
    z.tuple([docKindSchema, billNoSchema]),
  ),
  createDocumentTicketShareLink: byShell<(input: TicketShareInput) => TicketShareLink>(
    z.tuple([ticketShareSchema]),
  ),
  createCustomerStatementShareLink: byShell<(input: StatementShareInput) => StatementShareLink>(
    z.tuple([statementShareSchema]),
  ),
};
