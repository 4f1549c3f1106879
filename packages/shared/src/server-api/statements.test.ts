/*
 * Pins the limits of the statement, ticket and customer goods schemas with values just inside and
 * just outside their bounds. Cases start from the valid statement sample or from a small record
 * built in place, then spread a changed field over it, so that a refusal can be traced to that
 * field. Where the parsed output matters the tests call parse, and elsewhere safeParse gives the
 * verdict.
 */
import { expect, it } from 'vitest';
import {
  customerGoodsDocumentsQuerySchema,
  customerGoodsProductItemSchema,
  customerGoodsProductsQuerySchema,
} from './customer-goods.ts';
import {
  buildDocumentTicketMiniProgramPath,
  createCustomerStatementBodySchema,
  createCustomerStatementResponseDataSchema,
  createDocumentTicketBodySchema,
  customerStatementMetaSchema,
  customerStatementSnapshotSchema,
  wechatMiniStatementQuerySchema,
} from './statements.ts';
import { ID, statement } from './testing/samples.ts';

it('ends no period before it starts', () => {
  const periodOf = (periodEnd: string) =>
    customerStatementMetaSchema.safeParse({ ...statement.meta, periodEnd });
  // A period of a single day, with equal start and end, is valid.
  expect(periodOf(statement.meta.periodStart).success).toBe(true);
  // One day before the sample's start of 2026-01-01. The issue must sit on periodEnd, not on the
  // whole object.
  expect(periodOf('2025-12-31').error?.issues).toMatchObject([
    { path: ['periodEnd'], message: 'period end must be >= period start' },
  ]);
  // With no start to compare against, an early end passes.
  expect(wechatMiniStatementQuerySchema.safeParse({ periodEnd: '2000-01-01' }).success).toBe(true);
});

it('bounds a statement', () => {
  const [document] = statement.documents;
  const [section] = statement.sections;
  const line = document?.lines?.[0];
  // The sample document has no description, so the empty text comes from the schema's default.
  expect(customerStatementSnapshotSchema.parse(statement).documents[0]?.description).toBe('');
  for (const fault of [
    { schemaVersion: 2 },
    { sections: Array(51).fill(section) },
    { sections: [{ ...section, moneyIn: -1 }] },
    { documents: Array(2001).fill(document) },
    { documents: [{ ...document, lines: Array(201).fill(line) }] },
  ]) {
    // The faults exceed 50 sections, 2000 documents and 200 lines by one each, besides a wrong
    // version and a negative sum.
    expect(customerStatementSnapshotSchema.safeParse({ ...statement, ...fault }).success).toBe(false);
  }
});

it('shares a statement for up to a year, behind a long token and a URL', () => {
  const body = {
    customerId: ID,
    shopId: ID,
    periodStart: '2026-01-01',
    periodEnd: '2026-01-31',
    snapshot: [1],
  };
  const accepts = (expiresInDays: number) =>
    createCustomerStatementBodySchema.safeParse({ ...body, expiresInDays }).success;
  // Both ends, 1 and 365, belong to the range.
  expect([0, 1, 365, 366].map(accepts)).toEqual([false, true, true, false]);
  const share = {
    id: ID,
    token: 'x'.repeat(16),
    shareUrl: 'https://s.example/1',
    expiresAt: '2026-01-01T00:00:00+08:00',
  };
  // Sixteen characters is the shortest token accepted, and a time with an offset is kept as
  // written.
  expect(createCustomerStatementResponseDataSchema.parse(share)).toEqual(share);
  for (const fault of [
    { token: 'x'.repeat(15) },
    { shareUrl: 's/1' },
    { expiresAt: '2026-01-01T00:00:00' },
  ]) {
    // A time without an offset is refused, since it would name no definite moment.
    expect(createCustomerStatementResponseDataSchema.safeParse({ ...share, ...fault }).success).toBe(false);
  }
});

it('opens tickets of sales alone', () => {
  expect(
    createDocumentTicketBodySchema.safeParse({ table: 'sales_orders', billNo: 'x'.repeat(64) }).success,
  ).toBe(true);
  expect(
    createDocumentTicketBodySchema.safeParse({ table: 'sales_orders', billNo: 'x'.repeat(65) }).success,
  ).toBe(false);
  expect(createDocumentTicketBodySchema.safeParse({ table: 'receipts', billNo: '1' }).success).toBe(false);
  // encodeURIComponent escapes the space and the slash but leaves -_.!~*'() as they are.
  expect(buildDocumentTicketMiniProgramPath("a /b-_.!~*'()")).toBe(
    "pages/order/detail?ticket=a%20%2Fb-_.!~*'()",
  );
});

it('lists the goods of a customer', () => {
  // The limit arrives as text, as in a query string, and is turned into a number; the sort order
  // is filled in.
  expect(customerGoodsProductsQuerySchema.parse({ limit: '100' })).toEqual({ sort: 'most', limit: 100 });
  expect(customerGoodsProductsQuerySchema.safeParse({ limit: 101 }).success).toBe(false);
  expect(customerGoodsDocumentsQuerySchema.safeParse({}).success).toBe(false);
  const item = {
    primaryQuantity: 1,
    returnQuantity: 0,
    netQuantity: 1,
    primaryAmount: 5,
    returnAmount: 0,
    netAmount: 5,
    productBusinessId: 'p1',
    productCode: 'A',
    documentCount: 1,
    imageUrl: null,
    measureUnit: 'jin',
  };
  expect(customerGoodsProductItemSchema.parse(item)).toEqual(item);
  // The unit is an id such as 'jin', not the character shown to people.
  expect(customerGoodsProductItemSchema.safeParse({ ...item, measureUnit: '斤' }).success).toBe(false);
});
