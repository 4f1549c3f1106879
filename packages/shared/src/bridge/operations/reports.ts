import { z } from 'zod';
import type { FlowDocument, FlowDocumentRequest } from '../finance.ts';
import type {
  AccountFlowCursor,
  AccountFlowPage,
  AccountFlowRequest,
  BusinessReportFilter,
  BusinessReports,
  FigureDocumentPage,
  FigureDocumentRequest,
  ProductDocument,
  ProductDocumentRequest,
  PurchaseBreakdown,
  ReportFilter,
  ReportRange,
  SellerRankingReport,
  SlowSellerDocument,
  SlowSellerDocumentRequest,
  StaffDocument,
  StaffDocumentRequest,
  TodayDashboard,
} from '../reports.ts';
import { countSchema, idSchema } from './inputs.ts';
import { recordOf } from './record.ts';
import { longRead, read } from './row.ts';

const daySchema = z.iso.date('日期无效');

const range = { startDay: daySchema, endDay: daySchema, allShops: z.boolean().optional() };

const reportFilterSchema = recordOf<ReportFilter>({
  ...range,
  sortBy: z.enum(['quantity', 'amount', 'profit']).optional(),
  arrivalDaysMin: countSchema.optional(),
  arrivalDaysMax: countSchema.optional(),
});

const businessReportSchema = recordOf<BusinessReportFilter>({
  ...range,
  part: z.enum(['money', 'sales', 'purchases', 'stock']).optional(),
});

const figureSchema = recordOf<FigureDocumentRequest>({
  ...range,
  figure: z.enum(['sold', 'discounts', 'returned', 'purchased', 'sentBack']),
  offset: countSchema.optional(),
  limit: countSchema.optional(),
});

const slowSellerSchema = recordOf<SlowSellerDocumentRequest>({
  productBusinessId: idSchema,
  arrivalDaysMin: countSchema,
  arrivalDaysMax: countSchema,
});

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

export const REPORT_OPERATIONS = {
  readTodayDashboard: read<(day: string) => TodayDashboard>(z.tuple([daySchema])),
  readBusinessReports: longRead<(filter: BusinessReportFilter) => BusinessReports>(
    z.tuple([businessReportSchema]),
  ),
  readSellerRanking: longRead<(filter: ReportFilter) => SellerRankingReport>(z.tuple([reportFilterSchema])),
  figureDocuments: longRead<(request: FigureDocumentRequest) => FigureDocumentPage>(z.tuple([figureSchema])),
  purchaseBreakdown: longRead<(range: ReportRange) => PurchaseBreakdown>(
    z.tuple([recordOf<ReportRange>(range)]),
  ),
  accountFlows: longRead<(request: AccountFlowRequest) => AccountFlowPage>(
    z.tuple([recordOf<AccountFlowRequest>({ ...range, cursor: cursorSchema.optional() })]),
  ),
  flowDocument: read<(request: FlowDocumentRequest) => FlowDocument>(z.tuple([flowDocumentSchema])),
  staffDocuments: longRead<(request: StaffDocumentRequest) => readonly StaffDocument[]>(
    z.tuple([recordOf<StaffDocumentRequest>({ ...range, staffId: idSchema })]),
  ),
  productDocuments: longRead<(request: ProductDocumentRequest) => readonly ProductDocument[]>(
    z.tuple([recordOf<ProductDocumentRequest>({ ...range, productBusinessId: idSchema })]),
  ),
  slowSellerDocuments: longRead<(request: SlowSellerDocumentRequest) => readonly SlowSellerDocument[]>(
    z.tuple([slowSellerSchema]),
  ),
};
