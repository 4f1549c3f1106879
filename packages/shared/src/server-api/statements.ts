/*
 * Defines what a shared customer statement and a document ticket look like on the wire, and builds
 * the mini program path that opens a ticket. Small schemas for money, labels and impacts nest into
 * sections and documents, which meet in the snapshot schema together with the balances. The public
 * answer wraps that snapshot with its expiry. The statement's meta and the mini program query
 * share one check on the order of the period, so both report the same issue.
 */
import { z } from 'zod';
import { createApiSuccessSchema, isoDateOnlySchema, isoTimeSchema, limitedText } from '../fields/fields.ts';
import { limitReached } from '../text/limits.ts';
import { specAxisLabelsDtoSchema } from './settings.ts';

/**
 * Carries no sign. Where a sum can go either way, a plain number is used instead, or a separate
 * direction field tells which way it went.
 */
const moneySchema = z.number().min(0);
/**
 * Shared by statement links and document tickets, so a change of the minimum length reaches both.
 */
const shareTokenSchema = z.string().min(16);
const labelSchema = limitedText(50).min(1);

/** Days as YYYY-MM-DD texts sort by date. */
const endsAfterStart = (period: {
  readonly periodStart?: string | undefined;
  readonly periodEnd?: string | undefined;
}) => !period.periodStart || !period.periodEnd || period.periodEnd >= period.periodStart;
/**
 * The path ties the failure to one field; without it zod would report the issue on the object
 * itself.
 */
const periodIssue = { path: ['periodEnd'], message: 'period end must be >= period start' };

export const customerStatementEventTypeSchema = z.enum([
  'sales_order',
  'sales_exchange',
  'receipt',
  'balance_adjustment',
]);

/**
 * Both dates are required here, so the order is really compared: 2026-01-01 to 2025-12-31 fails on
 * periodEnd, while two equal dates pass.
 */
export const customerStatementMetaSchema = z
  .object({
    customerName: limitedText(200).min(1),
    shopName: limitedText(200).min(1),
    tenantName: limitedText(200).optional(),
    periodStart: isoDateOnlySchema,
    periodEnd: isoDateOnlySchema,
    generatedAt: isoTimeSchema,
    specAxisLabels: specAxisLabelsDtoSchema.optional(),
  })
  .refine(endsAfterStart, periodIssue);

/** The balances of a customer's debt, or of a customer's stored value. */
export const customerStatementBalancesSchema = z.object({
  openingBalance: z.number(),
  periodIncrease: moneySchema,
  periodDecrease: moneySchema,
  closingBalance: z.number(),
});

/** All documents of one kind in the period. */
export const customerStatementSectionSchema = z.object({
  eventType: customerStatementEventTypeSchema,
  label: labelSchema,
  count: z.int().min(0),
  accountIncrease: moneySchema,
  accountDecrease: moneySchema,
  moneyIn: moneySchema,
  moneyOut: moneySchema,
  arDelta: z.number(),
  returnAmount: moneySchema.optional(),
  outAmount: moneySchema.optional(),
});

/**
 * The amount is zero or more, so a reader must take the sign from the direction.
 */
export const customerStatementAmountImpactSchema = z.object({
  label: labelSchema,
  amount: moneySchema,
  direction: z.enum(['increase', 'decrease', 'in', 'out']),
});

export const customerStatementGoodsImpactSchema = z.object({
  label: labelSchema,
  quantity: z.number().optional(),
  weighedQuantityText: z.string().optional(),
  direction: z.enum(['in', 'out', 'both', 'none']),
});

/**
 * Quantity and amount may be negative, but the unit price may not. Fields marked nullish accept
 * null as well as absence, whereas those marked optional refuse null.
 */
export const customerStatementDocumentLineSchema = z.object({
  productCode: limitedText(100).min(1),
  productName: limitedText(200).optional(),
  colorName: limitedText(50).nullish(),
  sizeName: limitedText(50).nullish(),
  quantity: z.number(),
  unitPrice: z.number().min(0),
  amount: z.number(),
  isPackPrice: z.boolean().optional(),
  packRatio: z.int().nullish(),
  packUnitName: limitedText(50).nullish(),
  baseUnitName: z.string().optional(),
  showBaseUnitPriceSuffix: z.boolean().optional(),
  quantityText: z.string().optional(),
  unitPriceText: z.string().optional(),
  lineText: z.string().optional(),
  /** Present on the lines of an exchange. */
  side: z.enum(['return', 'out']).optional(),
});

export const customerStatementLinkedDocumentSchema = z.object({
  billNo: limitedText(100).min(1),
  label: limitedText(20).min(1),
  amount: moneySchema.optional(),
});

/**
 * A missing description becomes an empty text in the output, so readers need no fallback. The
 * impacts, lines and linked documents may be absent altogether, which differs from an empty list.
 */
export const customerStatementDocumentSchema = z.object({
  id: limitedText(100).min(1),
  eventType: customerStatementEventTypeSchema,
  eventNo: limitedText(100).min(1),
  eventDate: isoDateOnlySchema,
  title: limitedText(100).min(1),
  description: limitedText(500).default(''),
  accountImpact: customerStatementAmountImpactSchema.optional(),
  moneyImpact: customerStatementAmountImpactSchema.optional(),
  goodsImpact: customerStatementGoodsImpactSchema.optional(),
  arDelta: z.number(),
  balanceSettled: z.number().optional(),
  storedValueDelta: z.number().optional(),
  receiptKind: limitedText(50).optional(),
  remark: limitedText(500).nullish(),
  lines: z.array(customerStatementDocumentLineSchema).max(200).optional(),
  linkedDocuments: z.array(customerStatementLinkedDocumentSchema).max(500).optional(),
});

/**
 * Feeds both the limit and the message about it, so the two cannot drift apart.
 */
const MOST_DOCUMENTS = 2000;

/** A customer's account over a period, frozen when it was shared. */
export const customerStatementSnapshotSchema = z.object({
  schemaVersion: z.literal(1),
  meta: customerStatementMetaSchema,
  balances: customerStatementBalancesSchema,
  storedValueSummary: customerStatementBalancesSchema.optional(),
  sections: z.array(customerStatementSectionSchema).max(50),
  documents: z
    .array(customerStatementDocumentSchema)
    .max(MOST_DOCUMENTS, limitReached('一份对账单', MOST_DOCUMENTS, '笔往来', '请缩短日期')),
});
/**
 * Inferred from the output side: here a document's description is always a string, though the
 * input may omit it.
 */
export type CustomerStatementSnapshot = z.infer<typeof customerStatementSnapshotSchema>;

/**
 * The snapshot is accepted here in any form; customerStatementSnapshotSchema is what describes its
 * structure. The lifetime is a whole number of days from 1 to 365 and may be left out.
 */
export const createCustomerStatementBodySchema = z.object({
  customerId: z.guid(),
  shopId: z.guid(),
  periodStart: isoDateOnlySchema,
  periodEnd: isoDateOnlySchema,
  snapshot: z.unknown().optional(),
  expiresInDays: z.int().min(1).max(365).optional(),
});

export const createCustomerStatementResponseDataSchema = z.object({
  id: z.guid(),
  token: shareTokenSchema,
  shareUrl: z.url(),
  expiresAt: isoTimeSchema,
});
export const createCustomerStatementResponseSchema = createApiSuccessSchema(
  createCustomerStatementResponseDataSchema,
);

export const publicCustomerStatementDataSchema = z.object({
  snapshot: customerStatementSnapshotSchema,
  expiresAt: isoTimeSchema,
});

/**
 * Either bound may be missing, and the order is checked only when both are given. A lone periodEnd
 * of 2000-01-01 is valid.
 */
export const wechatMiniStatementQuerySchema = z
  .object({ periodStart: isoDateOnlySchema.optional(), periodEnd: isoDateOnlySchema.optional() })
  .refine(endsAfterStart, periodIssue);

export const DOCUMENT_TICKET_QUERY_KEY = 'ticket';
export const DOCUMENT_TICKET_MINI_PROGRAM_PAGE = 'pages/order/detail';
/** Five years, a leap day among them. */
export const DOCUMENT_TICKET_DEFAULT_EXPIRES_DAYS = 5 * 365 + 1;

/**
 * A literal, so tickets for another table are refused until it is widened.
 */
export const documentTicketTableSchema = z.literal('sales_orders');

export const createDocumentTicketBodySchema = z.object({
  table: documentTicketTableSchema,
  billNo: limitedText(64).min(1),
});

/**
 * The path is any text that is not empty; its form is not checked against the builder below.
 */
export const createDocumentTicketResponseDataSchema = z.object({
  token: shareTokenSchema,
  path: z.string().min(1),
  expiresAt: isoTimeSchema,
});
export const createDocumentTicketResponseSchema = createApiSuccessSchema(
  createDocumentTicketResponseDataSchema,
);

/**
 * Encodes the token so that characters such as & or = cannot end the parameter early. The token "a
 * /b" gives "pages/order/detail?ticket=a%20%2Fb".
 */
export function buildDocumentTicketMiniProgramPath(token: string): string {
  return `${DOCUMENT_TICKET_MINI_PROGRAM_PAGE}?${DOCUMENT_TICKET_QUERY_KEY}=${encodeURIComponent(token)}`;
}
