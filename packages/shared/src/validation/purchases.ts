/*
 * Checks purchase orders and purchase returns before they are stored. Both validators run in
 * stages: first the shape of the lines, then, if that holds, the rules that compute with them, and
 * last the header, whatever came before. Issues gather in one list, whose order matters because
 * callers show the first. Business checks throw at their first failure, and collectBusinessIssue
 * turns that into an issue; other errors pass through. An accepted document is handed back as it
 * came.
 */
import { z } from 'zod';
import { assertDocumentTotalMatchesLineSum, validateSupplierSelected } from '../checks/business-checks.ts';
import {
  type SubmitCartLine,
  sumSubmitCartLineAmounts,
  validatePurchaseCartLinesForSubmit,
  validatePurchaseOrderCheckout,
  validateSubmitCartLinesForSubmit,
} from '../checks/submit-lines.ts';
import { decimalQuantitySchema4 } from '../fields/decimals.ts';
import { amountsEqual, safeSubtract } from '../money/amount.ts';
import {
  acceptUnless,
  buildValidationIssue,
  collectBusinessIssue,
  createPersistenceAssertion,
  findSchemaIssues,
  type IssuePath,
  type PersistenceValidationResult,
  type ValidationIssue,
} from './issues.ts';
import {
  type DraftLine,
  draftLineGoodsFields,
  lineCellFields,
  nonBlankStringSchema,
  nonNegativeNumberSchema,
  optionalTextSchema,
  purchaseDraftIdentifierFieldsSchema,
  specModeSchema,
  UNRESOLVABLE_LINE_MESSAGE,
  uuidStringSchema,
  validateDraftResolvableSkuLine,
} from './line-schemas.ts';

export interface PurchaseDraftLine extends DraftLine {
  /** The fields that identify a product created by the purchase. */
  readonly identifierFields?: readonly unknown[] | undefined;
}

/** The fields that the checks compute with; the header's others are judged by its schema. */
export interface PurchaseOrderPersistenceInput {
  readonly supplierId?: string | null | undefined;
  readonly items: readonly PurchaseDraftLine[];
  /**
   * Counts as 0 when missing.
   */
  readonly discountAmount?: number | null | undefined;
  /**
   * When missing, the line sum less the discount takes its place.
   */
  readonly finalAmount?: number | null | undefined;
  readonly paidAmount?: number | null | undefined;
}

export interface PurchaseReturnPersistenceInput {
  readonly items: readonly SubmitCartLine[];
  readonly totalAmount: number;
}

export const purchaseDraftItemSchema = z.object({
  ...draftLineGoodsFields,
  identifierFields: purchaseDraftIdentifierFieldsSchema.optional(),
  quantity: decimalQuantitySchema4,
  unitPrice: nonNegativeNumberSchema,
});

export const purchaseOrderHeaderSchema = z.object({
  tenantId: uuidStringSchema,
  shopId: uuidStringSchema,
  supplierId: uuidStringSchema,
  supplierName: nonBlankStringSchema,
  billNo: nonBlankStringSchema,
  operatedBy: uuidStringSchema,
  finalAmount: nonNegativeNumberSchema.optional(),
  discountAmount: nonNegativeNumberSchema.optional(),
  paidAmount: nonNegativeNumberSchema.optional(),
  paymentMethod: optionalTextSchema,
  remark: z.string().optional(),
});

/** Only existing goods can be returned, so there are no fields for new products. */
export const purchaseReturnItemSchema = z.object({
  ...lineCellFields,
  productBusinessId: uuidStringSchema,
  productCode: nonBlankStringSchema,
  quantity: decimalQuantitySchema4,
  unitPrice: nonNegativeNumberSchema.optional(),
  specMode: specModeSchema.optional(),
});

export const purchaseReturnHeaderSchema = z.object({
  tenantId: uuidStringSchema,
  shopId: uuidStringSchema,
  supplierId: uuidStringSchema,
  supplierName: nonBlankStringSchema,
  billNo: nonBlankStringSchema,
  totalAmount: nonNegativeNumberSchema,
  operatedBy: uuidStringSchema,
});

/**
 * Applied to the items alone, so its paths start with the line's index, and an empty list is
 * reported under an empty path.
 */
const orderLinesSchema = z.array(purchaseDraftItemSchema).min(1, '明细列表不能为空');
const returnLinesSchema = z.array(purchaseReturnItemSchema).min(1, '退货明细不能为空');

/** A new product needs no reference: its identifier fields stand for it. */
export function validateDraftResolvablePurchaseLine(
  line: PurchaseDraftLine,
  path: IssuePath,
): ValidationIssue[] {
  // Format issues survive the filter below: a malformed reference is refused even on a line with
  // identifier fields. An empty list of such fields excuses nothing.
  const issues = validateDraftResolvableSkuLine(line, path);
  return line.identifierFields?.length
    ? issues.filter(({ message }) => message !== UNRESOLVABLE_LINE_MESSAGE)
    : issues;
}

export function validatePurchaseOrderForPersistence<Input extends PurchaseOrderPersistenceInput>(
  input: Input,
): PersistenceValidationResult<Input> {
  const issues: ValidationIssue[] = [];
  // Runs before the header schema, so that an empty supplier is first reported as not chosen and
  // then as a malformed ID.
  collectBusinessIssue(issues, ['supplierId'], () => validateSupplierSelected(input.supplierId));

  const lineIssues = findSchemaIssues(orderLinesSchema, input.items);
  issues.push(...lineIssues);
  // The checks inside read quantities, prices and cells, so they run only once every line has its
  // proper shape.
  if (lineIssues.length === 0) {
    issues.push(...input.items.flatMap(findReferenceIssues));
    // The list is handed over as well: a differing final amount is pushed inside, while a thrown
    // failure is noted under 'items'.
    collectBusinessIssue(issues, ['items'], () => validateOrderAmounts(input, issues));
  }
  // The header schema ignores the items, which it doesn't name.
  issues.push(...findSchemaIssues(purchaseOrderHeaderSchema, input));
  return acceptUnless(issues, input);
}

/**
 * Rewords the missing reference for purchases, where identifier fields would do as well, and
 * leaves other issues as they are.
 */
function findReferenceIssues(line: PurchaseDraftLine, index: number): ValidationIssue[] {
  return validateDraftResolvablePurchaseLine(line, ['items', String(index)]).map((issue) =>
    issue.message === UNRESOLVABLE_LINE_MESSAGE
      ? buildValidationIssue('明细必须包含商品引用或新品识别字段', issue.path)
      : issue,
  );
}

function validateOrderAmounts(input: PurchaseOrderPersistenceInput, issues: ValidationIssue[]): void {
  const { items } = input;
  // Throws at the first bad line, so no sum is formed from quantities that were refused.
  validatePurchaseCartLinesForSubmit(items);
  const totalAmount = sumSubmitCartLineAmounts(items, 'cost');
  const discountAmount = input.discountAmount ?? 0;
  const expectedAmount = safeSubtract(totalAmount, discountAmount);
  const payableAmount = input.finalAmount ?? expectedAmount;
  // Pushed rather than thrown, so that the payment is still checked. With 15 expected, 15.01
  // payable and 15.02 paid, both the differing amount and the excess payment are reported.
  if (!amountsEqual(payableAmount, expectedAmount)) {
    issues.push(buildValidationIssue('应付金额与明细合计减优惠不一致', ['finalAmount']));
  }
  // Gets the final amount as entered, not the expected one: the payment is held to what the
  // document says.
  validatePurchaseOrderCheckout({
    items,
    totalAmountBeforeDiscount: totalAmount,
    discountAmount,
    payableAmount,
    paidAmount: input.paidAmount ?? 0,
  });
}

export const assertPurchaseOrderForPersistence = createPersistenceAssertion<PurchaseOrderPersistenceInput>(
  validatePurchaseOrderForPersistence,
);

export function validatePurchaseReturnForPersistence<Input extends PurchaseReturnPersistenceInput>(
  input: Input,
): PersistenceValidationResult<Input> {
  const { items, totalAmount } = input;
  const issues = findSchemaIssues(returnLinesSchema, items);
  if (issues.length === 0) {
    collectBusinessIssue(issues, ['totalAmount'], () => {
      // Returns are looser than orders: fractions of a piece and a price of zero are allowed.
      validateSubmitCartLinesForSubmit(items, 'cost', {
        requireIntegerQuantity: false,
        allowZeroPrice: true,
      });
      // Reached only if every line passed. Two pieces at 10 sum to 20, so a total of 20.01 is
      // refused. Failures of the line checks above are noted under 'totalAmount' too.
      assertDocumentTotalMatchesLineSum({
        headerTotal: totalAmount,
        lineTotal: sumSubmitCartLineAmounts(items, 'cost'),
        message: '退货总额与明细合计不一致',
      });
    });
  }
  issues.push(...findSchemaIssues(purchaseReturnHeaderSchema, input));
  return acceptUnless(issues, input);
}

/**
 * Returns the same input when it is accepted, so a call can stand directly in front of the write.
 */
export const assertPurchaseReturnForPersistence = createPersistenceAssertion<PurchaseReturnPersistenceInput>(
  validatePurchaseReturnForPersistence,
);
