/*
 * Judges a sale or an exchange before it is stored, gathering problems as issues instead of
 * stopping at the first. Both validators run schemas over lines and header, and the checks that
 * compute with lines work on what passed its schema or what readableLines let through. The order
 * of the steps is the order of the issues, and it matters because the assertion for a sale takes
 * its message from the first. An input without issues is handed back itself, without the defaults
 * used for computing.
 */
import { z } from 'zod';
import {
  assertDocumentTotalMatchesLineSum,
  validateCustomerSelected,
  validateDiscount,
  validatePayment,
} from '../checks/business-checks.ts';
import { validateSalesExchangeAmounts } from '../checks/exchange-checks.ts';
import { sumSubmitCartLineAmounts, validateSubmitCartLinesForSubmit } from '../checks/submit-lines.ts';
import { nonNegativeDecimalQuantitySchema4, signedDecimalAmountSchema } from '../fields/decimals.ts';
import { safeSubtract } from '../money/amount.ts';
import { SALES_SETTLEMENT_METHODS } from '../retail/settlement.ts';
import {
  acceptUnless,
  buildValidationIssue,
  collectBusinessIssue,
  createPersistenceAssertion,
  findSchemaIssues,
  type PersistenceValidationResult,
  type ValidationIssue,
} from './issues.ts';
import {
  type DraftLine,
  nonBlankStringSchema,
  nonNegativeNumberSchema,
  optionalTextSchema,
  readableLines,
  salesDraftItemSchema,
  uuidStringSchema,
  validateDraftResolvableSkuLines,
} from './line-schemas.ts';

/** The fields that the checks compute with; the header's others are judged by its schema. */
export interface SalesOrderPersistenceInput {
  /**
   * Null and undefined are allowed by the type so that a missing customer reaches the validator
   * and becomes an issue there.
   */
  readonly customerId?: string | null | undefined;
  readonly items: readonly DraftLine[];
  readonly discountAmount?: number | null | undefined;
  readonly paidAmount?: number | null | undefined;
}

export interface SalesExchangePersistenceInput {
  readonly returnItems: readonly DraftLine[];
  readonly exchangeItems?: readonly DraftLine[] | undefined;
  readonly returnTotalAmount: number;
  readonly outTotalAmount: number;
  readonly discountAmount?: number | null | undefined;
  /**
   * Goods out less goods returned, so it is negative when the shop owes the customer: nothing out
   * and 20 returned gives -20.
   */
  readonly netAmount: number;
  readonly paidAmount?: number | null | undefined;
  readonly totalQuantity?: number | null | undefined;
}

/**
 * The final amount is the total of the lines less the discount: 20 less 5 gives 15, the most that
 * may be paid.
 */
export interface SalesOrderAmounts {
  readonly totalAmount: number;
  readonly discountAmount: number;
  readonly finalAmount: number;
  readonly paidAmount: number;
}

/**
 * An object schema ignores keys it doesn't name, so the whole input can be passed and the items
 * are left to their own schema. A remark may be missing but not null.
 */
export const salesOrderHeaderSchema = z.object({
  tenantId: uuidStringSchema,
  shopId: uuidStringSchema,
  customerId: uuidStringSchema,
  billNo: nonBlankStringSchema,
  operatedBy: uuidStringSchema,
  discountAmount: nonNegativeNumberSchema.optional(),
  paidAmount: nonNegativeNumberSchema.optional(),
  paymentMethod: optionalTextSchema,
  remark: z.string().optional(),
});

/**
 * The paid amount has no lower bound because a refund is negative. The order of the keys is the
 * order in which their issues are listed.
 */
export const salesExchangeHeaderSchema = z.object({
  paymentMethod: z.enum(SALES_SETTLEMENT_METHODS).nullish(),
  tenantId: uuidStringSchema,
  shopId: uuidStringSchema,
  customerId: uuidStringSchema,
  billNo: nonBlankStringSchema,
  returnTotalAmount: nonNegativeNumberSchema,
  outTotalAmount: nonNegativeNumberSchema,
  netAmount: signedDecimalAmountSchema,
  totalQuantity: nonNegativeDecimalQuantitySchema4,
  paidAmount: z.number().optional(),
  operatedBy: uuidStringSchema,
});

/**
 * These schemas take the bare array, so the paths of their issues begin with the index of the
 * line, as in "0.quantity", and an empty list is reported with an empty path.
 */
const salesLinesSchema = z.array(salesDraftItemSchema);
const orderLinesSchema = salesLinesSchema.min(1, '明细列表不能为空');
const returnLinesSchema = salesLinesSchema.min(1, '请至少填写一个退回商品的数量');

export function buildSalesOrderPersistenceInput(input: SalesOrderPersistenceInput): SalesOrderAmounts {
  const totalAmount = sumSubmitCartLineAmounts(input.items, 'retail');
  // A missing or null discount counts as 0, and so does a missing payment below; neither default
  // is written back to the input.
  const discountAmount = input.discountAmount ?? 0;
  return {
    totalAmount,
    discountAmount,
    finalAmount: safeSubtract(totalAmount, discountAmount),
    paidAmount: input.paidAmount ?? 0,
  };
}

export function validateSalesOrderForPersistence<Input extends SalesOrderPersistenceInput>(
  input: Input,
): PersistenceValidationResult<Input> {
  const { items } = input;
  const issues: ValidationIssue[] = [];
  // The header schema refuses an empty customer as well. This check comes first so that the
  // request to choose a customer leads the list, ahead of the complaint about the id's format.
  collectBusinessIssue(issues, ['customerId'], () => validateCustomerSelected(input.customerId));

  const lineIssues = findSchemaIssues(orderLinesSchema, items);
  issues.push(...lineIssues);
  // The reference and submit checks rely on well-formed lines, so one broken line holds them back
  // for the whole list.
  if (lineIssues.length === 0) {
    issues.push(...validateDraftResolvableSkuLines(items, 'items'));
    collectBusinessIssue(issues, ['items'], () => validateSalesLines(items));
  }

  // Computed even when lines were refused, hence from the readable ones: a null among the items
  // must not make the sum throw.
  const amounts = buildSalesOrderPersistenceInput({ ...input, items: readableLines(items) });
  const headerIssues = findSchemaIssues(salesOrderHeaderSchema, input);
  issues.push(...headerIssues);
  // Amounts are compared only under a sound header. A payment of 99 with a malformed customer id
  // therefore yields the id's issue alone.
  if (headerIssues.length === 0) {
    collectBusinessIssue(issues, ['paidAmount'], () => {
      // The discount is checked before the payment, so a discount of 21 on lines worth 20 is
      // reported as such and not as an overpayment. Either failure is filed under paidAmount.
      validateDiscount(amounts.discountAmount, amounts.totalAmount);
      validatePayment(amounts.paidAmount, amounts.finalAmount, false, {
        overpayMessage: '实收金额不能大于应收金额',
      });
    });
  }
  return acceptUnless(issues, input);
}

export const assertSalesOrderForPersistence = createPersistenceAssertion<SalesOrderPersistenceInput>(
  validateSalesOrderForPersistence,
);

function validateSalesLines(lines: readonly DraftLine[]): void {
  // Fractional quantities and a price of 0 are allowed, but a price that is missing altogether is
  // still refused.
  validateSubmitCartLinesForSubmit(lines, 'retail', { requireIntegerQuantity: false, allowZeroPrice: true });
}

export function validateSalesExchangeForPersistence<Input extends SalesExchangePersistenceInput>(
  input: Input,
): PersistenceValidationResult<Input> {
  // The business checks below use these filtered lists, while the schemas judge the raw ones, so
  // that a dropped line is still reported.
  const returnItems = readableLines(input.returnItems);
  const exchangeItems = readableLines(input.exchangeItems);
  const headerIssues = findSchemaIssues(salesExchangeHeaderSchema, {
    ...input,
    totalQuantity: input.totalQuantity ?? 0,
  });
  // The header was judged first, but its issues are placed behind those of the lines.
  const issues = [
    ...findExchangeLineIssues(returnLinesSchema, input.returnItems, 'returnItems'),
    ...findExchangeLineIssues(salesLinesSchema, input.exchangeItems ?? [], 'exchangeItems'),
    ...headerIssues,
  ];
  if (headerIssues.length === 0) {
    // Both lists share one callback, so a fault in the goods that go out is filed under
    // returnItems too.
    collectBusinessIssue(issues, ['returnItems'], () => {
      validateSalesLines(returnItems);
      // An empty list would be refused by the submit check, yet a pure return without goods out is
      // valid.
      if (exchangeItems.length > 0) validateSalesLines(exchangeItems);
    });
    collectBusinessIssue(issues, ['paidAmount'], () =>
      validateExchangeTotals({ ...input, returnItems, exchangeItems }),
    );
  }
  // Stands outside the header's condition, so an exchange without readable lines is told so even
  // when its header is broken.
  if (returnItems.length === 0 && exchangeItems.length === 0) {
    issues.push(buildValidationIssue('退换货至少要有一条明细', ['returnItems']));
  }
  return acceptUnless(issues, input);
}

function findExchangeLineIssues(
  schema: z.ZodType,
  lines: readonly DraftLine[],
  field: string,
): ValidationIssue[] {
  // References are looked up only once the entire list fits its schema. The field name is used for
  // the paths of that second step.
  const issues = findSchemaIssues(schema, lines);
  return issues.length > 0 ? issues : validateDraftResolvableSkuLines(lines, field);
}

/**
 * Each header total must match its lines before net and paid amounts are judged. Totals of 20 and
 * 31 with a net of 11 agree among themselves, but fail here if the lines out are worth 30.
 */
function validateExchangeTotals(input: SalesExchangePersistenceInput): void {
  assertDocumentTotalMatchesLineSum({
    headerTotal: input.returnTotalAmount,
    lineTotal: sumSubmitCartLineAmounts(input.returnItems, 'retail'),
    message: '退货总额与退货明细合计不一致',
  });
  assertDocumentTotalMatchesLineSum({
    headerTotal: input.outTotalAmount,
    lineTotal: sumSubmitCartLineAmounts(input.exchangeItems ?? [], 'retail'),
    message: '换出总额与换出明细合计不一致',
  });
  validateSalesExchangeAmounts(input);
}

export const assertSalesExchangeForPersistence = createPersistenceAssertion<SalesExchangePersistenceInput>(
  validateSalesExchangeForPersistence,
);
