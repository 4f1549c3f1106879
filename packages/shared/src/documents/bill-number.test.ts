import { describe, expect, it } from 'vitest';
import {
  BillNumberGenerator,
  buildExpenseReverseBillNo,
  buildPaymentBillNo,
  buildReceiptBillNo,
  buildReverseFlowBillNo,
  financeDocumentBillNoAliases,
  generateBillNo,
  isDeterministicReverseBillNo,
  isReceiptSelfLink,
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
  parseCommaSeparatedBillNos,
  receiptBillNoAliases,
  referenceNoCommaListContainsBillNo,
  replaceBillNoInCommaSeparatedReference,
  replaceBillNoInLinkedFinanceDocumentRemark,
  resolvePaymentLinkedBillNos,
  resolveReceiptLinkedBillNos,
  tryBuildPaymentBillNo,
  tryBuildReceiptBillNo,
} from './bill-number.ts';

describe('a new number', () => {
  it('holds its type, the local time and a suffix', () => {
    const now = new Date(2025, 2, 3, 9, 5, 7);
    expect(BillNumberGenerator.generate('PO', now, () => 0)).toBe('PO-20250303-090507-000');
    expect(generateBillNo()).toMatch(/^SO-\d{8}-\d{6}-[0-9a-hjkmnp-tv-z]{3}$/);
  });

  it('spreads its suffix over the whole alphabet', () => {
    const suffixOf = (n: number) => BillNumberGenerator.generateSuffix(() => n / 32_768);
    expect([0, 1, 32, 1024, 32_767].map(suffixOf)).toEqual(['000', '001', '010', '100', 'zzz']);
  });

  it.each([
    ['SO-20250101-000000-ilo', true],
    ['so-20250101-000000-abc', false],
    ['RCT-SO-20250101-000000-abc', false],
    ['SO-20250101-000000-abcd', false],
    ['SO-2025011-000000-abc', false],
    ['SO-20250101-000000-abc\n', false],
  ])('%j is valid: %s', (billNo, valid) => {
    expect(BillNumberGenerator.validate(billNo)).toBe(valid);
  });

  it('tells its date', () => {
    const dateOf = BillNumberGenerator.extractDate;
    expect(dateOf('SO-20240229-235959-abc')).toEqual(new Date(2024, 1, 29));
    expect(dateOf('SO-20241301-000000-abc')).toEqual(new Date(2025, 0, 1));
    expect(dateOf('RCT-SO-20240229-235959-abc')).toBeUndefined();
  });
});

describe('derived numbers', () => {
  it('fill the stored column and no more', () => {
    for (const [action, longest] of [
      ['create', 46],
      ['cancel', 42],
    ] as const) {
      const source = 'x'.repeat(longest);
      expect(buildReceiptBillNo(source, action)).toHaveLength(50);
      expect(tryBuildPaymentBillNo(source, action)).toBe(buildPaymentBillNo(source, action));
      const message = 'bill number exceeds the 50-char storage limit (got 51)';
      expect(() => buildReceiptBillNo(`${source}x`, action)).toThrow(message);
      expect(() => buildPaymentBillNo(`${source}x`, action)).toThrow(message);
      expect(tryBuildReceiptBillNo(`${source}x`, action)).toBeUndefined();
    }
    expect(() => buildExpenseReverseBillNo('x'.repeat(47))).toThrow('(got 51)');
  });

  it('lead back to their source by one prefix', () => {
    const sources = ['RCT-CAN-SO-1', 'RCT-SO-1', 'SO-1', 'RCT-RCT-SO-1', undefined].map(
      normalizeReceiptSourceBillNo,
    );
    expect(sources).toEqual(['SO-1', 'SO-1', 'SO-1', 'RCT-SO-1', '']);
    expect(normalizePaymentSourceBillNo('PMT-CAN-PO-1')).toBe('PO-1');
    expect(normalizePaymentSourceBillNo('RCT-PO-1')).toBe('RCT-PO-1');
  });

  it('are aliases of each other', () => {
    expect(receiptBillNoAliases('SO-1')).toEqual(['SO-1', 'RCT-SO-1', 'RCT-CAN-SO-1']);
    expect(receiptBillNoAliases('RCT-CAN-SO-1')).toEqual(['RCT-CAN-SO-1', 'SO-1', 'RCT-SO-1']);
    expect(receiptBillNoAliases('x'.repeat(47))).toEqual(['x'.repeat(47)]);
    expect(receiptBillNoAliases(' ')).toEqual(['RCT-', 'RCT-CAN-']);
    expect(financeDocumentBillNoAliases('payments', 'PM-1')).toEqual(['PM-1', 'PMT-PM-1', 'PMT-CAN-PM-1']);
    expect(financeDocumentBillNoAliases('receipts', 'RC-1')).toEqual(receiptBillNoAliases('RC-1'));
  });

  it('reverse a flow by the scheme of its table', () => {
    const scheme = { reversePrefix: 'R-', sourcePrefixes: ['A-', 'B-'] };
    const reversed = ['A-B-7', 'B-A-7', '7'].map((billNo) => buildReverseFlowBillNo(scheme, billNo));
    expect(reversed).toEqual(['R-7', 'R-A-7', 'R-7']);
    expect(['RCT-CAN-1', 'PMT-CAN-1', 'REV-1', 'RCT-1'].map(isDeterministicReverseBillNo)).toEqual([
      true,
      true,
      true,
      false,
    ]);
  });
});

describe('lists of linked numbers', () => {
  it('are read without blanks and empty items', () => {
    expect(parseCommaSeparatedBillNos(' SO-1 , ,SO-2,SO-1\u3000')).toEqual(['SO-1', 'SO-2', 'SO-1']);
    expect(parseCommaSeparatedBillNos('SO-1，SO-2')).toEqual(['SO-1，SO-2']);
    expect(referenceNoCommaListContainsBillNo('SO-10, SO-2', 'SO-2')).toBe(true);
    expect(referenceNoCommaListContainsBillNo('SO-10, SO-2', 'SO-1')).toBe(false);
    expect(referenceNoCommaListContainsBillNo(',', '')).toBe(false);
  });

  it.each([
    ['SO-1, SO-2', 'SO-2', 'SO-9', 'SO-1,SO-9'],
    ['SO-1, SO-2', 'SO-3', 'SO-9', 'SO-1, SO-2'],
    ['SO-1, SO-2', 'SO-2', '', 'SO-1, SO-2'],
    ['SO-1, SO-2', 'SO-2', 'SO-2', 'SO-1, SO-2'],
    ['SO-2,SO-2', 'SO-2', 'SO-9', 'SO-9,SO-2'],
  ])('%j with %s renumbered to %j is %j', (list, oldBillNo, newBillNo, rewritten) => {
    expect(replaceBillNoInCommaSeparatedReference(list, oldBillNo, newBillNo)).toBe(rewritten);
  });

  it.each([
    ['关联收款: SO-1, SO-2', '关联收款: SO-9,SO-2'],
    ['关联付款: SO-1', '关联付款: SO-9'],
    ['关联付款: SO-2, SO-3', '关联付款: SO-2, SO-3'],
    ['作废关联收款: SO-1', '作废关联收款: SO-1'],
    [undefined, undefined],
  ])('the remark %j becomes %j', (remark, rewritten) => {
    expect(replaceBillNoInLinkedFinanceDocumentRemark(remark, 'SO-1', 'SO-9')).toBe(rewritten);
  });

  it('leave out the row itself and its source', () => {
    expect(['SO-1', 'RCT-SO-1', '', 'SO-7'].map((each) => isReceiptSelfLink('RCT-SO-1', each))).toEqual([
      true,
      true,
      true,
      false,
    ]);
    expect(resolveReceiptLinkedBillNos('RCT-CAN-SO-1', 'SO-1,SO-7')).toEqual(['SO-7']);
    expect(resolvePaymentLinkedBillNos('PMT-PM-1', 'PM-1', 'PM-1,PO-7,PO-8')).toEqual(['PO-7', 'PO-8']);
    expect(resolvePaymentLinkedBillNos('PMT-X', 'PO-7', 'PO-7,PO-8')).toEqual(['PO-8']);
  });
});
