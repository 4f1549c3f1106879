/*
 * Checks the requests for reports, purchase breakdowns, account flows, single flow documents and
 * the documents of a staff member, and reads the answers from the catalog. The requests that cover
 * a period share the same range fields, so they treat days and the choice of all shops alike.
 */
import type {
  AccountFlowCursor,
  AccountFlowRequest,
  FlowDocumentRequest,
  ReportFilter,
  ReportOperations,
  ReportRange,
  StaffDocumentRequest,
} from '@marwinto/shared/bridge';
import { z } from 'zod';
import type { CatalogClient } from './catalog-client.ts';
import { countSchema, idSchema } from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

/**
 * Takes a real calendar day as YYYY-MM-DD: 2024-02-29 passes, 2023-02-29 and a day with a time do
 * not.
 */
const daySchema = z.iso.date('日期无效');

const range = { startDay: daySchema, endDay: daySchema, allShops: z.boolean().optional() };

const reportFilterSchema = recordOf<ReportFilter>({
  ...range,
  sortBy: z.enum(['quantity', 'amount', 'profit']).optional(),
  arrivalDaysMin: countSchema.optional(),
  arrivalDaysMax: countSchema.optional(),
  todayOnly: z.boolean().optional(),
});

/**
 * Holds a position for each of the three kinds of document. A request may leave the cursor out,
 * but one that is given needs all three.
 */
const cursorSchema = recordOf<AccountFlowCursor>({
  receipt: countSchema,
  payment: countSchema,
  expense: countSchema,
});

const flowDocumentSchema = recordOf<FlowDocumentRequest>({
  documentKind: z.enum(['receipt', 'payment', 'expense']),
  id: idSchema,
  allShops: z.boolean().optional(),
});

export function reportOperations(catalog: CatalogClient): Served<ReportOperations> {
  return {
    readReports: {
      input: z.tuple([reportFilterSchema]),
      // The filter is wrapped in an object of its own here, while the operations below pass their
      // record as it is.
      serve: (filter) => catalog.run('readReports', { filter }),
    },
    purchaseBreakdown: {
      input: z.tuple([recordOf<ReportRange>(range)]),
      serve: (input) => catalog.run('purchaseBreakdown', input),
    },
    accountFlows: {
      input: z.tuple([recordOf<AccountFlowRequest>({ ...range, cursor: cursorSchema.optional() })]),
      serve: (input) => catalog.run('accountFlows', input),
    },
    flowDocument: {
      input: z.tuple([flowDocumentSchema]),
      serve: (input) => catalog.run('flowDocument', input),
    },
    staffDocuments: {
      input: z.tuple([recordOf<StaffDocumentRequest>({ ...range, staffId: idSchema })]),
      serve: (input) => catalog.run('staffDocuments', input),
    },
  };
}
