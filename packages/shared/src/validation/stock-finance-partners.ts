/*
 * Judges stock transfers, inventory checks, receipts, payments, expenses, customers and suppliers
 * before they are stored. Transfers and checks have validators of their own, which combine line
 * schemas, header rules and comparisons between fields or lines. The others pair a schema with a
 * function that fills in defaults and maps alternative field names to those the schema knows. Each
 * validator has an assertion beside it for callers that want an error thrown instead of a result
 * to inspect.
 */
import { z } from 'zod';
import type { DateValue } from '../calendar/business-day.ts';
import { decimalQuantitySchema4, signedDecimalQuantitySchema4 } from '../fields/decimals.ts';
import { findDuplicateInventoryCheckSkuIds } from '../stock/check-integrity.ts';
import { validateInventoryTransferShopIds } from '../stock/transfer-shops.ts';
import { PAYMENT_METHODS } from '../vocabulary/codes.ts';
import {
  createInventoryCheckInputSchema,
  customerInputSchema,
  expenseInputSchema,
  paymentInputSchema,
  receiptInputSchema,
  supplierInputSchema,
} from './input-schemas.ts';
import {
  acceptUnless,
  assertValidationResult,
  buildValidationIssue,
  createPersistenceAssertion,
  createPersistenceValidator,
  findSchemaIssues,
  type PersistenceValidationResult,
} from './issues.ts';
import {
  type DraftLine,
  nonBlankStringSchema,
  nonNegativeNumberSchema,
  optionalTextSchema,
  packRatioSchema,
  uuidStringSchema,
  validateDraftResolvableSkuLines,
} from './line-schemas.ts';

type Text = string | null | undefined;

export interface InventoryTransferPersistenceInput {
  /** The shop in which the user works. */
  readonly shopId?: Text;
  /**
   * Has to equal shopId: goods can be sent only from the shop in which the user works.
   */
  readonly sourceShopId: string;
  readonly targetShopId: string;
  readonly billNo: string;
  readonly items: readonly DraftLine[];
}

export interface InventoryCheckPersistenceData {
  readonly shopId: string;
  readonly billNo: string;
  readonly checkDate?: DateValue;
}

/**
 * Names just the fields the code here reads or that a detail must have. The validator is generic
 * over it, so callers may pass details with more, such as a packRatio, and keep their type.
 */
export interface InventoryCheckPersistenceDetail {
  readonly skuBusinessId: string;
  readonly bookQuantity: number;
  readonly actualQuantity: number;
  readonly costPrice: number;
}

/**
 * Both ids may be missing as far as this schema goes, because a line can refer to either a product
 * or a SKU. Whether it refers to anything is settled afterwards by
 * validateDraftResolvableSkuLines.
 */
export const inventoryTransferDraftItemSchema = z.object({
  productBusinessId: optionalTextSchema,
  skuBusinessId: optionalTextSchema,
  quantity: decimalQuantitySchema4,
  unitPrice: nonNegativeNumberSchema.optional(),
});

/**
 * The shop in which the user works is not part of this schema; it matters only for the comparison
 * of shops.
 */
export const inventoryTransferHeaderSchema = z.object({
  sourceShopId: uuidStringSchema,
  targetShopId: uuidStringSchema,
  billNo: nonBlankStringSchema,
});

/**
 * Quantities are signed because the books can stand below zero, as with a book quantity of -2 and
 * an actual one of 3. A pack ratio, where given, must be a whole number of at least 2.
 */
export const inventoryCheckDetailDraftSchema = z.object({
  skuBusinessId: uuidStringSchema,
  bookQuantity: signedDecimalQuantitySchema4,
  actualQuantity: signedDecimalQuantitySchema4,
  costPrice: nonNegativeNumberSchema,
  lineBusinessId: uuidStringSchema.optional(),
  isPackPrice: z.boolean().optional(),
  packRatio: packRatioSchema,
  packUnitName: z.string().trim().nullish(),
});

/**
 * Applied to the bare array, so an empty list is reported with an empty path and a faulty line
 * under its index.
 */
const transferLinesSchema = z.array(inventoryTransferDraftItemSchema).min(1, '调拨明细不能为空');
const checkDetailsSchema = z.array(inventoryCheckDetailDraftSchema).min(1, '盘点明细不能为空');

export function validateInventoryTransferForPersistence<Input extends InventoryTransferPersistenceInput>(
  input: Input,
): PersistenceValidationResult<Input> {
  const { shopId, sourceShopId, targetShopId, billNo, items } = input;
  const issues = findSchemaIssues(transferLinesSchema, items);
  // References are resolved only for lines that fit the schema, since the lookup relies on their
  // shape.
  if (issues.length === 0) issues.push(...validateDraftResolvableSkuLines(items, 'items'));
  issues.push(...findSchemaIssues(inventoryTransferHeaderSchema, { sourceShopId, targetShopId, billNo }));

  // Runs whatever the schemas found, so a wrong route is reported together with missing lines. The
  // result names the field at fault, which becomes the path: sourceShopId if the goods leave from
  // another shop, targetShopId if both shops are the same.
  const route = validateInventoryTransferShopIds({ currentShopId: shopId, sourceShopId, targetShopId });
  if (!route.ok) issues.push(buildValidationIssue(route.message, [route.field]));
  return acceptUnless(issues, input);
}

export const assertInventoryTransferForPersistence =
  createPersistenceAssertion<InventoryTransferPersistenceInput>(validateInventoryTransferForPersistence);

export function validateInventoryCheckForPersistence<
  Data extends InventoryCheckPersistenceData,
  Detail extends InventoryCheckPersistenceDetail,
>(
  data: Data,
  details: readonly Detail[],
): PersistenceValidationResult<{ readonly data: Data; readonly details: readonly Detail[] }> {
  // Two schemas judge the details: this one sees them in full, including cost price and pack
  // fields, while the one further down sees just the reduced lines.
  const issues = findSchemaIssues(checkDetailsSchema, details);
  const areDetailsValid = issues.length === 0;
  // Duplicates are sought only among valid details, and however many there are, they make one
  // issue: the same SKU three times is reported once.
  if (areDetailsValid && findDuplicateInventoryCheckSkuIds(details.map(withoutShop)).length > 0) {
    issues.push(buildValidationIssue('盘点单不能包含重复规格，请合并后再提交', ['details']));
  }
  const input = {
    shopId: data.shopId,
    billNo: data.billNo,
    checkDate: data.checkDate ?? new Date(),
    details: areDetailsValid ? details.map(toCheckInputDetail) : [],
  };
  issues.push(...findSchemaIssues(createInventoryCheckInputSchema, input));
  // The wrapper is new, but data and details in it are the caller's own, with all their additional
  // fields.
  return acceptUnless(issues, { data, details });
}

/** A check covers one shop, so two lines with the same SKU id repeat each other, whatever shop they name. */
function withoutShop({ skuBusinessId }: InventoryCheckPersistenceDetail) {
  return { skuBusinessId };
}

function toCheckInputDetail({
  skuBusinessId,
  bookQuantity,
  actualQuantity,
}: InventoryCheckPersistenceDetail) {
  // The input schema calls the SKU's id skuId, hence the renaming. Fields left out here have been
  // judged by the detail schema already.
  return { skuId: skuBusinessId, bookQuantity, actualQuantity };
}

export function assertInventoryCheckForPersistence<
  Data extends InventoryCheckPersistenceData,
  Detail extends InventoryCheckPersistenceDetail,
>(data: Data, details: readonly Detail[]): { readonly data: Data; readonly details: readonly Detail[] } {
  // A check comes in two arguments, so its result is asserted directly instead of through
  // createPersistenceAssertion, which serves the validators of a single input.
  return assertValidationResult(validateInventoryCheckForPersistence(data, details));
}

/**
 * Everything is optional and unknown because the values are unproven until the schema has seen
 * them. Even a missing shop or an amount given as text has to reach it and be reported.
 */
interface MoneyPersistenceInput {
  readonly shopId?: unknown;
  readonly amount?: unknown;
  readonly billDate?: unknown;
  readonly paymentMethod?: unknown;
  readonly remark?: unknown;
}

export interface ReceiptPersistenceInput extends MoneyPersistenceInput {
  readonly customerId?: unknown;
  /**
   * Used only if billDate is missing or null; the date of a payment or an expense ranks behind
   * billDate in the same way.
   */
  readonly receiptDate?: unknown;
}

export interface PaymentPersistenceInput extends MoneyPersistenceInput {
  readonly supplierId?: unknown;
  readonly paymentDate?: unknown;
}

export interface ExpensePersistenceInput extends MoneyPersistenceInput {
  readonly expenseType?: unknown;
  readonly expenseDate?: unknown;
  /**
   * Stands in for a missing remark, and is then checked as the remark.
   */
  readonly description?: unknown;
}

export interface SupplierPersistenceInput {
  readonly name?: unknown;
  readonly phone?: unknown;
  readonly contact?: unknown;
  readonly mobile?: unknown;
  readonly address?: unknown;
  readonly remark?: unknown;
}

export interface CustomerPersistenceInput extends Omit<SupplierPersistenceInput, 'contact'> {
  readonly memberLevelId?: unknown;
}

/** An empty text is a value: only what is missing is replaced. */
function withMoneyDefaults<Input extends MoneyPersistenceInput>(input: Input) {
  // The defaults replace null and undefined alone. An empty payment method therefore stays empty
  // and is refused by the schema, while a null remark turns into a missing one and passes.
  return {
    ...input,
    paymentMethod: input.paymentMethod ?? PAYMENT_METHODS.CASH,
    remark: input.remark ?? undefined,
  };
}

/**
 * The date is taken from billDate, then receiptDate, then the clock, and is checked as receiptDate
 * whichever it came from. The clock is read inside the function, so each validation gets its own
 * moment rather than the time at which the module was loaded.
 */
export const validateReceiptForPersistence = createPersistenceValidator<ReceiptPersistenceInput>(
  receiptInputSchema,
  (input) => ({
    ...withMoneyDefaults(input),
    receiptDate: input.billDate ?? input.receiptDate ?? new Date(),
  }),
);
export const assertReceiptForPersistence = createPersistenceAssertion<ReceiptPersistenceInput>(
  validateReceiptForPersistence,
);

/**
 * Works like the receipt's validator, with paymentDate as the fallback and as the name under which
 * a bad date is reported.
 */
export const validatePaymentForPersistence = createPersistenceValidator<PaymentPersistenceInput>(
  paymentInputSchema,
  (input) => ({
    ...withMoneyDefaults(input),
    paymentDate: input.billDate ?? input.paymentDate ?? new Date(),
  }),
);
export const assertPaymentForPersistence = createPersistenceAssertion<PaymentPersistenceInput>(
  validatePaymentForPersistence,
);

export const validateExpenseForPersistence = createPersistenceValidator<ExpensePersistenceInput>(
  expenseInputSchema,
  (input) => ({
    ...withMoneyDefaults({ ...input, remark: input.remark ?? input.description }),
    expenseDate: input.billDate ?? input.expenseDate ?? new Date(),
  }),
);
export const assertExpenseForPersistence = createPersistenceAssertion<ExpensePersistenceInput>(
  validateExpenseForPersistence,
);

/**
 * The mobile number is used as the phone when no phone was given, and then satisfies the rule that
 * a customer needs one. An empty phone is kept and refused, even beside a mobile number.
 */
export const validateCustomerForPersistence = createPersistenceValidator<CustomerPersistenceInput>(
  customerInputSchema,
  (input) => ({ ...input, phone: input.phone ?? input.mobile, remark: input.remark ?? undefined }),
);
export const assertCustomerForPersistence = createPersistenceAssertion<CustomerPersistenceInput>(
  validateCustomerForPersistence,
);

/**
 * A supplier may lack a phone, so the mobile number is not moved into its place as it is for
 * customers.
 */
export const validateSupplierForPersistence = createPersistenceValidator<SupplierPersistenceInput>(
  supplierInputSchema,
  (input) => ({ ...input, remark: input.remark ?? undefined }),
);
export const assertSupplierForPersistence = createPersistenceAssertion<SupplierPersistenceInput>(
  validateSupplierForPersistence,
);
