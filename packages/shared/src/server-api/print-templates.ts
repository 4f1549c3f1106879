/*
 * Describes which parts of a ticket are printed and builds a default template for each of several
 * papers. The templates other than the 110mm one go through `templateContentSchema.parse`, which
 * fills in the switches they don't name; the 110mm one is derived from a finished result.
 */
import { z } from 'zod';
import { DEFAULT_PAPER_SIZE, PAPER_SIZES } from '../vocabulary/print-templates.ts';

/**
 * The default applies when the key is absent; a null is refused.
 */
const shown = z.boolean().default(true);
const hidden = z.boolean().default(false);
const customLinesSchema = z.array(z.string()).optional();

/** The content of a printed ticket. The formatter decides about a section that is missing. */
export const templateContentSchema = z.object({
  paperSize: z.enum(PAPER_SIZES),
  header: z
    .object({
      showShopName: shown,
      showCustomerInfo: hidden,
      showSalesperson: hidden,
      showOperator: hidden,
      customLines: customLinesSchema,
    })
    .optional(),
  footer: z
    .object({
      showPrintTime: shown,
      showPrinter: shown,
      showCompanyInfo: hidden,
      showGreeting: hidden,
      showSignatureLine: hidden,
      customLines: customLinesSchema,
    })
    .optional(),
  lineItems: z.object({ showColorSize: shown, showUnitPrice: shown }).optional(),
  summary: z.object({ showDebt: hidden, showPaymentDetail: hidden, showPreviousDebt: hidden }).optional(),
  /** `diffOnly` prints only the lines whose counted quantity differs from the books. */
  inventoryCheck: z.object({ diffOnly: shown }).optional(),
});
export type PrintTemplateContent = z.infer<typeof templateContentSchema>;

/**
 * Each section is optional, so parsing leaves a missing one out. An empty object makes it present,
 * and its switches then get their defaults.
 */
const ALL_SECTIONS = { header: {}, footer: {}, lineItems: {}, summary: {}, inventoryCheck: {} };

export const DEFAULT_TEMPLATE_CONTENT: PrintTemplateContent = templateContentSchema.parse({
  paperSize: DEFAULT_PAPER_SIZE,
  ...ALL_SECTIONS,
});

/**
 * A section named after the spread replaces the empty one, so the order must stay. `footer` ends
 * up with its greeting on and the other switches at their defaults.
 */
export const DEFAULT_TEMPLATE_CONTENT_58MM: PrintTemplateContent = templateContentSchema.parse({
  paperSize: '58mm',
  ...ALL_SECTIONS,
  footer: { showGreeting: true },
  summary: { showPaymentDetail: true },
});

export const DEFAULT_TEMPLATE_CONTENT_80MM: PrintTemplateContent = templateContentSchema.parse({
  paperSize: '80mm',
  ...ALL_SECTIONS,
  header: { showCustomerInfo: true, showSalesperson: true, showOperator: true },
  footer: { showCompanyInfo: true, showSignatureLine: true },
  summary: { showDebt: true, showPreviousDebt: true },
});

/**
 * A shallow copy: the sections are the same objects as in the 80mm template, so changing one in
 * place would change both.
 */
export const DEFAULT_TEMPLATE_CONTENT_110MM: PrintTemplateContent = {
  ...DEFAULT_TEMPLATE_CONTENT_80MM,
  paperSize: '110mm',
};

export function stringifyTemplateContent(content: PrintTemplateContent): string {
  return JSON.stringify(content);
}
