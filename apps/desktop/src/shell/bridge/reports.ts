import type { ReportFilter, ReportOperations } from '@marwinto/shared/bridge';
import { z } from 'zod';
import type { CatalogClient } from './catalog-client.ts';
import { countSchema } from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

const daySchema = z.iso.date('日期无效');

const reportFilterSchema = recordOf<ReportFilter>({
  startDay: daySchema,
  endDay: daySchema,
  allShops: z.boolean().optional(),
  sortBy: z.enum(['quantity', 'amount', 'profit']).optional(),
  arrivalDaysMin: countSchema.optional(),
  arrivalDaysMax: countSchema.optional(),
  todayOnly: z.boolean().optional(),
});

export function reportOperations(catalog: CatalogClient): Served<ReportOperations> {
  return {
    readReports: {
      input: z.tuple([reportFilterSchema]),
      serve: (filter) => catalog.run('readReports', { filter }),
    },
  };
}
