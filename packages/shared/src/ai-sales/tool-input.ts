/*
 * Defines and checks the input that the model gives the sales tool. Two schemas share their common
 * parts: one for goods sold in measured units, one for goods sold by the piece. The guard picks
 * one of them and only answers yes or no, so texts are not trimmed and unknown keys stay in place.
 * The types come from the measured schema in both cases.
 */
import { z } from 'zod';
import { fitsDecimalBounds } from '../money/decimal-bounds.ts';
import { isWritableUnitPrice } from '../pricing/unit-price.ts';
import { RETAIL_TOP_UP_PAYMENT_METHODS } from '../retail/settlement.ts';

/** The tool that the model calls when it has understood a sale. */
export const RESOLVE_SALES_ITEMS_TOOL_NAME = 'resolveSalesItems';

/**
 * Fifteen digits with four decimals leave eleven before the point, so 100,000,000,000 is refused,
 * as are zero and negative numbers.
 */
export function isPositiveSpokenQuantity(value: unknown): value is number {
  return typeof value === 'number' && value > 0 && fitsDecimalBounds(value, 15, 4);
}

/**
 * Blank text is refused but the value itself is not trimmed, so readers may still meet spaces
 * around it.
 */
const filledText = z.string().refine((text) => text.trim() !== '');
const optionalText = z.string().nullish();
const quantity = z.number().refine(isPositiveSpokenQuantity);
const moneyAmount = z.number().refine((value) => value >= 0 && fitsDecimalBounds(value, 15, 2));
const unitPrice = z.number().refine(isWritableUnitPrice);
/**
 * Accepts a missing key or null and refuses any real value; by the piece this is what rules out a
 * price unit.
 */
const absent = z.null().optional();

const line = { itemId: filledText, keyword: filledText, color: optionalText, size: optionalText };
const reply = {
  itemId: filledText,
  selectedOptionId: filledText,
  selectedLabel: optionalText,
  color: optionalText,
  size: optionalText,
};

const measuredAmounts = {
  unit: filledText.nullish(),
  priceUnit: filledText.nullish(),
  unitPrice: unitPrice.nullish(),
};
const wholeAmounts = { unit: filledText.nullish(), priceUnit: absent };

const measuredLineSchema = z.looseObject({ ...line, ...measuredAmounts, quantity: quantity.nullish() });
/**
 * Quantities must be whole here, and the price follows the bounds of a money amount instead of the
 * unit price rule used for measured goods.
 */
const wholeLineSchema = z.looseObject({
  ...line,
  ...wholeAmounts,
  quantity: quantity.refine(Number.isInteger).nullish(),
  unitPrice: moneyAmount.nullish(),
});

const measuredReplySchema = z.looseObject({ ...reply, ...measuredAmounts, quantity });
/**
 * Looser than the measured reply: any number passes as quantity or price, zero included, so code
 * that needs a positive quantity must check it itself.
 */
const wholeReplySchema = z.looseObject({
  ...reply,
  ...wholeAmounts,
  quantity: z.number(),
  unitPrice: z.number().nullish(),
});

/**
 * These rules hold in both modes. The match limit reuses the quantity rule and must also be whole,
 * so 2.5 fails.
 */
const commonFields = {
  buyer: z
    .looseObject({ keyword: optionalText, selectedId: optionalText, selectedLabel: optionalText })
    .nullish(),
  matchLimit: quantity.refine(Number.isInteger).nullish(),
  settlement: z
    .looseObject({
      paymentMethod: z.enum(RETAIL_TOP_UP_PAYMENT_METHODS).nullish(),
      remark: optionalText,
      discount: moneyAmount.nullish(),
      paidAmount: moneyAmount.nullish(),
    })
    .nullish(),
  followUp: filledText.nullish(),
};

const measuredInputSchema = z.looseObject({
  ...commonFields,
  lines: z.array(measuredLineSchema).nullish(),
  resolutionReplies: z.array(measuredReplySchema).nullish(),
});
const wholeInputSchema = z.looseObject({
  ...commonFields,
  lines: z.array(wholeLineSchema).nullish(),
  resolutionReplies: z.array(wholeReplySchema).nullish(),
});

/** The sale as the model understood it, in the words that were spoken. */
export type SalesResolveToolInput = z.infer<typeof measuredInputSchema>;
export type SalesResolveSettlement = NonNullable<SalesResolveToolInput['settlement']>;
/** The user's answer for one line on the card that asks which product is meant. */
export type SalesResolveReply = z.infer<typeof measuredReplySchema>;

/** Without measured units, goods are sold by the piece and a price needs no unit. */
export function isSalesResolveToolInput(
  value: unknown,
  measuredUnits = true,
): value is SalesResolveToolInput {
  // The narrowed type is the measured one even when the by-piece schema did the checking, so the
  // type does not prove that a reply's quantity is positive.
  return (measuredUnits ? measuredInputSchema : wholeInputSchema).safeParse(value).success;
}

/**
 * Copies the containers that later steps change, one level deep. Null lists and sections stay null
 * through the first spread, and values nested in unknown keys are still shared with the original.
 */
export function cloneSalesResolveToolInput(input: SalesResolveToolInput): SalesResolveToolInput {
  const { lines, resolutionReplies, buyer, settlement } = input;
  return {
    ...input,
    ...(lines && { lines: lines.map((each) => ({ ...each })) }),
    ...(resolutionReplies && { resolutionReplies: resolutionReplies.map((each) => ({ ...each })) }),
    ...(buyer && { buyer: { ...buyer } }),
    ...(settlement && { settlement: { ...settlement } }),
  };
}
