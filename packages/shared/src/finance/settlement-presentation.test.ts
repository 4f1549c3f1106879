import { describe, expect, it } from 'vitest';
import { describeSalesOrderVoidLinkedReceiptsEffect } from '../uncalled/finance/void-receipts.ts';
import {
  describeCustomerStatementPeriodBalance,
  describeSalesExchangeDebtSnapshotPrint,
  describeSalesOrderDebtSnapshotPrint,
} from './debt-lines.ts';
import {
  classifyReceiptKind,
  describeDesktopSaleTicketSettlement,
  describeOrderListPaidLabel,
  describeOriginalSaleSummaryLabels,
  describePartnerBalanceDisplay,
  describeSalesCheckoutLabels,
  describeSalesExchangePaidLabels,
  describeSalesExchangeSettlementRows,
  describeSalesOrderSettlementRows,
  formatReceiptKindLabel,
  resolveDocumentPrintPolicy,
  splitSaleDiscountAmounts,
} from './settlement-presentation.ts';

it.each([
  ['customer', -0, undefined, 'settled', undefined],
  ['customer', -12.5, undefined, 'stored_value', '储值余额 12.5'],
  ['customer', -50, '本店', 'stored_value', '本店储值余额 50'],
  ['customer', 50, '本店', 'receivable', undefined],
  ['supplier', -30, '本店', 'prepaid', undefined],
  ['supplier', 30, undefined, 'payable', undefined],
] as const)('the balance of a %s of %d (%s) is %s', (type, balance, scopeLabel, kind, storedValueLabel) => {
  const display = describePartnerBalanceDisplay(type, balance, { scopeLabel });
  expect(display).toMatchObject({ kind, signedAmount: balance + 0, absAmount: Math.abs(balance) });
  expect(display.storedValueLabel).toBe(storedValueLabel);
});

it('names a top-up and its cancellation, and no other receipt', () => {
  expect(formatReceiptKindLabel('stored_value_top_up')).toBe('充值');
  expect(formatReceiptKindLabel('stored_value_top_up', -100)).toBe('充值作废');
  expect(formatReceiptKindLabel('other', -100)).toBeUndefined();
  expect(classifyReceiptKind(null)).toBe('standard');
});

it.each([
  [{}, [false, false, false, true]],
  [{ paymentMethod: 'balance', hasPointsActivity: true, isVoided: true }, [true, false, false, false]],
  [{ receiptKind: 'stored_value_top_up' }, [false, true, false, false]],
  [{ paymentMethod: 'cash', retailMode: true, hasPointsActivity: true }, [true, false, true, false]],
])('a ticket of %j shows %j', (document, policy) => {
  expect(Object.values(resolveDocumentPrintPolicy(document))).toEqual(policy);
});

it.each([
  [10, 12, 0, 12],
  ['', undefined, 0, 0],
  [-5, 3, 0, 3],
  ['20', '5.5', 14.5, 5.5],
  [10.005, 0, 10.01, 0],
  ['x', Number.NaN, 0, 0],
])('a discount of %s with %s in points', (discount, points, manualDiscount, pointsDiscount) => {
  expect(splitSaleDiscountAmounts(discount, points)).toEqual({ manualDiscount, pointsDiscount });
});

describe('the settlement rows of a ticket', () => {
  it.each([
    [{ paymentMethod: 'cash', showStoredValue: true, totalDebt: -20 }, ['支付方式 现金', '本店储值余额: 20']],
    [{ paymentMethod: 'cash', showStoredValue: true, totalDebt: 0 }, ['支付方式 现金', '累计欠款: 0']],
    [{ paymentMethod: 'cash', showStoredValue: true }, ['支付方式 现金']],
    [
      { paymentMethod: 'cash', showStoredValue: true, totalDebt: 9, snapshotShowsBalance: true },
      ['支付方式 现金'],
    ],
    [{ paymentMethod: 'cash', totalDebt: 9 }, []],
    [{ paymentMethod: 'balance' }, ['支付方式 储值', '储值支付 80']],
    [{ paymentMethod: 'balance', snapshotShowsBalance: true }, ['支付方式 储值']],
    [{ paymentMethod: '', showStoredValue: true, totalDebt: 9 }, []],
  ])('of a sale: %j', (sale, lines) => {
    const rows = describeSalesOrderSettlementRows({ paidAmount: 80, ...sale });
    expect(rows.map((row) => `${row.label} ${row.kind === 'method' ? row.value : row.amount}`)).toEqual(
      lines,
    );
  });

  it.each([
    ['balance', false, -15, ['结算方式 储值', '退款到储值: 15']],
    ['balance', false, 15, ['结算方式 储值', '本次储值支付: 15']],
    ['balance', false, 0, ['结算方式 储值']],
    ['cash', true, 15, ['结算方式 现金']],
    ['cash', false, 15, []],
  ])('of an exchange by %s (%s) with %d to settle', (paymentMethod, showStoredValue, difference, lines) => {
    const rows = describeSalesExchangeSettlementRows({ paymentMethod, showStoredValue, difference });
    expect(rows.map((row) => `${row.label} ${row.kind === 'method' ? row.value : row.amount}`)).toEqual(
      lines,
    );
  });
});

it('names what was paid by the way it was paid', () => {
  const labelsOf = (paymentMethod: string | undefined) => [
    ...Object.values(describeDesktopSaleTicketSettlement({ paymentMethod, total: 9, paidAmount: 8 })),
    ...Object.values(describeSalesCheckoutLabels({ paymentMethod, defaultPaidLabel: '实付' })),
    ...Object.values(describeSalesExchangePaidLabels({ paymentMethod, paidAmount: 0 })),
    ...Object.values(describeSalesExchangePaidLabels({ paymentMethod, paidAmount: -8 })),
    describeOrderListPaidLabel({ documentType: 'sales', paymentMethod }),
    describeOrderListPaidLabel({ documentType: 'purchase', paymentMethod }),
    ...Object.values(describeOriginalSaleSummaryLabels(paymentMethod)),
  ];
  expect(labelsOf('balance').join(' ')).toBe(
    '支付方式 储值余额 合计 9 储值支付 8 已结 储值支付： 余额支付 余额支付： 退款到余额 退款到余额： 储值支付 已付 储值支付 储值支付',
  );
  expect(labelsOf(undefined).join(' ')).toBe(
    '合计 9 随单实收 8 实付 实付金额： 实收 实收金额： 实退 实退金额： 已收 已付 实收 随单实收',
  );
});

describe('the debt lines of a ticket', () => {
  it.each([
    ['cash', true, -30, '本次付款:', 10.01, '累计欠款:', -30],
    ['cash', false, -30, '本次付款:', 10.01, '本店储值余额:', 30],
    ['cash', undefined, 0, '本次付款:', 10.01, '累计欠款:', 0],
    ['balance', true, 0, '本次储值支付:', 10.005, '本店储值余额:', 0],
    ['balance', true, -30, '本次储值支付:', 10.005, '本店储值余额:', 30],
    ['balance', true, 30, '本次储值支付:', 10.005, '累计欠款:', 30],
  ])('by %s (legacy %s) with %d owed', (paymentMethod, legacySignedDebt, totalDebt, ...lines) => {
    const document = { paymentMethod, legacySignedDebt, totalDebt };
    const sale = describeSalesOrderDebtSnapshotPrint({ ...document, total: 20, paidAmount: 10.005 });
    expect(Object.values(sale)).toEqual(lines);
    const showsOwn = [0, -5].map((currentBalance) => {
      const exchange = describeSalesExchangeDebtSnapshotPrint({ ...document, currentBalance });
      expect([exchange.totalLabel, exchange.totalAmount]).toEqual(lines.slice(2));
      return exchange.showCurrentBalance;
    });
    expect(showsOwn).toEqual([paymentMethod !== 'balance', true]);
  });

  it.each([
    ['opening', -80, '期初储值余额', 80],
    ['opening', 80, '期初欠款', 80],
    ['closing', 0, '期末欠款', 0],
    ['closing', -1, '期末储值余额', 1],
  ] as const)('of a statement’s %s balance of %d', (kind, balance, label, absoluteAmount) => {
    expect(describeCustomerStatementPeriodBalance({ kind, balance })).toEqual({ label, absoluteAmount });
  });
});

describe('voiding a sale', () => {
  const single = { scope: 'single' };
  const multi = { scope: 'multi' };
  const voided = { ...single, isAlreadyVoided: true };

  it.each([
    [undefined, 0, '', '销售单已作废'],
    [[voided], 0, '', '销售单已作废'],
    [[single, voided], 1, '关联的 1 笔独享收款将一并作废。', '销售单已作废（关联独享收款已一并作废）'],
    [
      [single, multi, {}],
      3,
      '关联的 3 笔有效收款中，独享收款将一并作废，跨单收款将保留并转为客户预收款。',
      '销售单已作废（独享收款已作废，跨单收款已保留为预收）',
    ],
    [
      [multi, {}],
      2,
      '关联的 2 笔有效收款将保留并自动转为客户预收款。',
      '销售单已作废（关联收款已保留为预收）',
    ],
  ])(
    'with the receipts %j tells what becomes of %d',
    (receipts, activeCount, confirmClause, successMessage) => {
      expect(describeSalesOrderVoidLinkedReceiptsEffect(receipts)).toMatchObject({
        activeCount,
        confirmClause,
        successMessage,
      });
    },
  );
});
