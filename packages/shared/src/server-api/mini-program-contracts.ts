/*
 * Declares the queries and commands that the mini-program may call, from login through documents,
 * statements and goods to orders. Each contract joins a name, one of two sets of access terms, and
 * the schemas of its input and output. Lists are paged by a cursor that goes out as `nextCursor`,
 * where null is allowed, and comes in as the optional `cursor`.
 */
import { z } from 'zod';
import { createPageLimitSchema, limitedText, uuidSchema } from '../fields/fields.ts';
import {
  customerGoodsDocumentsDataSchema,
  customerGoodsDocumentsQuerySchema,
  customerGoodsProductsDataSchema,
  customerGoodsProductsQuerySchema,
  customerGoodsSkusDataSchema,
  customerGoodsSkusQuerySchema,
} from './customer-goods.ts';
import { defineV2Command, defineV2Query } from './envelopes.ts';
import { customerOrderRequestDetailDataSchema, preorderCreateLineSchema } from './preorders.ts';
import {
  customerStatementDocumentSchema,
  customerStatementSnapshotSchema,
  DOCUMENT_TICKET_QUERY_KEY,
  wechatMiniStatementQuerySchema,
} from './statements.ts';

/**
 * Customers need a session but no staff permission. As these calls are not shop-scoped, a contract
 * that concerns one shop asks for `shopId` in its input.
 */
const customer = { auth: 'session', shopScoped: false, permission: null } as const;
/**
 * `auth` must follow the spread, or the customer's 'session' would win.
 */
const guest = { ...customer, auth: 'public' } as const;

const pageSchema = z.object({ cursor: z.string().optional(), limit: createPageLimitSchema(20) });
const documentPageSchema = z.object({
  list: z.array(customerStatementDocumentSchema),
  nextCursor: z.string().nullable(),
});
const requestIdSchema = z.object({ requestId: uuidSchema });

/**
 * Open to callers without a session, since it is this answer that brings the token.
 */
export const miniLoginContract = defineV2Command({
  name: 'mini.login',
  ...guest,
  rateLimit: 'auth',
  idempotency: 'none',
  transactional: false,
  input: z.object({ code: z.string().min(1) }),
  output: z.object({ token: z.string().min(1) }),
});

export const miniListMerchantsContract = defineV2Query({
  name: 'mini.listMerchants',
  ...customer,
  input: z.object({}),
  output: z.object({ list: z.array(z.object({ shopId: z.guid(), shopName: z.string().min(1) })) }),
});

export const miniListMeDocumentsContract = defineV2Query({
  name: 'mini.listMeDocuments',
  ...customer,
  input: pageSchema,
  output: documentPageSchema,
});

/**
 * Differs from the list above in its required `shopId`, which narrows the documents to one shop.
 */
export const miniListDocumentsContract = defineV2Query({
  name: 'mini.listDocuments',
  ...customer,
  input: pageSchema.extend({ shopId: z.guid() }),
  output: documentPageSchema,
});

export const miniGetDocumentDetailContract = defineV2Query({
  name: 'mini.getDocumentDetail',
  ...customer,
  input: z.object({ shopId: z.guid(), billNo: z.string().min(1) }),
  output: customerStatementDocumentSchema,
});

/**
 * The ticket takes the place of session, shop and bill number. Its field name is computed from the
 * shared constant, so renaming the key there changes this input as well.
 */
export const miniGetDocumentDetailByTicketContract = defineV2Query({
  name: 'mini.getDocumentDetailByTicket',
  ...guest,
  input: z.object({ [DOCUMENT_TICKET_QUERY_KEY]: z.string().min(1) }),
  output: customerStatementDocumentSchema,
});

export const miniGetStatementContract = defineV2Query({
  name: 'mini.getStatement',
  ...customer,
  input: wechatMiniStatementQuerySchema,
  output: customerStatementSnapshotSchema,
});

export const miniListGoodsProductsContract = defineV2Query({
  name: 'mini.listGoodsProducts',
  ...customer,
  input: customerGoodsProductsQuerySchema,
  output: customerGoodsProductsDataSchema,
});

export const miniListGoodsProductSkusContract = defineV2Query({
  name: 'mini.listGoodsProductSkus',
  ...customer,
  input: customerGoodsSkusQuerySchema.extend({ productBusinessId: z.string().min(1) }),
  output: customerGoodsSkusDataSchema,
});

export const miniListGoodsDocumentsContract = defineV2Query({
  name: 'mini.listGoodsDocuments',
  ...customer,
  input: customerGoodsDocumentsQuerySchema,
  output: customerGoodsDocumentsDataSchema,
});

/**
 * The catalog entries are not checked here; whoever reads them has to narrow them from unknown.
 */
export const miniGetOrderCatalogContract = defineV2Query({
  name: 'mini.getOrderCatalog',
  ...customer,
  input: pageSchema.extend({ shopId: z.guid(), search: z.string().optional() }),
  output: z.object({ list: z.array(z.unknown()), nextCursor: z.string().nullable() }),
});

export const miniGetOrderSubmissionContract = defineV2Query({
  name: 'mini.getOrderSubmission',
  ...customer,
  input: requestIdSchema,
  output: customerOrderRequestDetailDataSchema,
});

/**
 * The client chooses `requestId`; it is also the whole answer, and
 * `miniGetOrderSubmissionContract` takes the same field to fetch the request. An order needs 1 to
 * 200 lines.
 */
export const miniSubmitOrderContract = defineV2Command({
  name: 'mini.submitOrder',
  ...customer,
  idempotency: 'required',
  transactional: true,
  input: requestIdSchema.extend({
    shopId: z.guid(),
    remark: limitedText(500).optional(),
    items: z.array(preorderCreateLineSchema).min(1).max(200),
  }),
  output: requestIdSchema,
});
