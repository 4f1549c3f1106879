/*
 * Checks the template schema and two of the ready-made templates, comparing whole objects so that
 * a changed default for any switch shows up here.
 */
import { expect, it } from 'vitest';
import {
  DEFAULT_TEMPLATE_CONTENT_58MM,
  DEFAULT_TEMPLATE_CONTENT_110MM,
  stringifyTemplateContent,
  templateContentSchema,
} from './print-templates.ts';

it('fills in the switches of the sections that are there', () => {
  // `header` and the other sections left out must stay absent; an empty `footer` is enough to get
  // its switches.
  expect(templateContentSchema.parse({ paperSize: '80mm', footer: {} })).toEqual({
    paperSize: '80mm',
    footer: {
      showPrintTime: true,
      showPrinter: true,
      showCompanyInfo: false,
      showGreeting: false,
      showSignatureLine: false,
    },
  });
});

it.each([{}, { paperSize: '76mm' }, { paperSize: '80mm', header: { customLines: ['a', 1] } }])(
  'refuses %j',
  (content) => {
    // The paper size has no default, so even an empty object fails, and one number among the
    // custom lines spoils the content.
    expect(templateContentSchema.safeParse(content).success).toBe(false);
  },
);

it('prints for the counter on narrow paper and for the books on wide paper', () => {
  // The greeting and the payment detail are the two switches that this template turns on itself;
  // the rest are schema defaults.
  expect(DEFAULT_TEMPLATE_CONTENT_58MM).toEqual({
    paperSize: '58mm',
    header: { showShopName: true, showCustomerInfo: false, showSalesperson: false, showOperator: false },
    footer: {
      showPrintTime: true,
      showPrinter: true,
      showCompanyInfo: false,
      showGreeting: true,
      showSignatureLine: false,
    },
    lineItems: { showColorSize: true, showUnitPrice: true },
    summary: { showDebt: false, showPaymentDetail: true, showPreviousDebt: false },
    inventoryCheck: { diffOnly: true },
  });
  expect(DEFAULT_TEMPLATE_CONTENT_110MM).toEqual({
    paperSize: '110mm',
    header: { showShopName: true, showCustomerInfo: true, showSalesperson: true, showOperator: true },
    footer: {
      showPrintTime: true,
      showPrinter: true,
      showCompanyInfo: true,
      showGreeting: false,
      showSignatureLine: true,
    },
    lineItems: { showColorSize: true, showUnitPrice: true },
    summary: { showDebt: true, showPaymentDetail: false, showPreviousDebt: true },
    inventoryCheck: { diffOnly: true },
  });
  // Stored text must read back as the same content, so parsing may neither add nor drop a switch.
  const text = stringifyTemplateContent(DEFAULT_TEMPLATE_CONTENT_110MM);
  expect(templateContentSchema.parse(JSON.parse(text))).toEqual(DEFAULT_TEMPLATE_CONTENT_110MM);
});
