import { describe, expect, it } from 'vitest';
import { planAutoSettlementAllocation } from './allocation-planner.ts';
import {
  canShowSingleDocumentSettlementAction,
  deriveReceiptCreatePolicy,
  evaluateReceiptCreateSubmitGuard,
  resolveReceiptFillBalancePatch,
  resolveReceiptSubmitSettlement,
  resolveReceiptWorkspaceCapability,
  validateSingleDocumentSettlementInput,
} from './receipt-policy.ts';
import { describeAutoSettlementPreview } from './settlement-preview.ts';

describe('the rights in the receipt workspace', () => {
  const granted = (permissions: readonly string[] | undefined, retailMode?: boolean) =>
    Object.entries(resolveReceiptWorkspaceCapability({ permissions, retailMode }))
      .filter(([name, value]) => name.startsWith('can') && value === true)
      .map(([name]) => name);

  it('follow the permissions and the retail mode', () => {
    expect(granted(undefined)).toHaveLength(8);
    expect(granted([])).toEqual([]);
    expect(granted(['sales.view'])).toEqual(['canListManualReceipts']);
    const recharge = [
      'canCreateRecharge',
      'canAccessReceiptWorkspace',
      'canListManualReceipts',
      'canReadFinanceCustomers',
      'canVoidReceipt',
    ];
    expect(granted(['customer.recharge'], false)).toEqual(recharge);
    expect(granted(['customer.recharge'], true)).toEqual(
      expect.arrayContaining([...recharge, 'canCreateForCurrentMode', 'canPreviewReceiptSettlement']),
    );
  });
});

describe('what a receipt submits', () => {
  const submit = (direction: 'receipt' | 'payment', retailMode: boolean, allocationMode?: 'auto') =>
    resolveReceiptSubmitSettlement({
      direction,
      retailMode,
      paymentMethod: 'other',
      amount: 5,
      allocationMode,
    });

  it('depends on the retail mode', () => {
    expect(submit('receipt', true, 'auto')).toEqual({
      isRetailTopUp: true,
      paymentMethod: 'cash',
      amount: 5,
      allocationMode: undefined,
    });
    expect(submit('receipt', false)).toMatchObject({
      isRetailTopUp: false,
      paymentMethod: 'other',
      allocationMode: 'auto',
    });
    expect(submit('payment', true)).toMatchObject({ isRetailTopUp: false, allocationMode: undefined });
  });

  it('waits for that mode, and a payment does not', () => {
    expect(evaluateReceiptCreateSubmitGuard({ direction: 'receipt' })?.title).toBe('请稍候');
    expect(evaluateReceiptCreateSubmitGuard({ direction: 'receipt', retailMode: null })).toBeUndefined();
    expect(evaluateReceiptCreateSubmitGuard({ direction: 'payment' })).toBeUndefined();
  });

  it('may be the whole balance, when there is one', () => {
    const canFill = (partnerBalance: number, retailMode?: boolean) =>
      deriveReceiptCreatePolicy({ direction: 'receipt', retailMode, partnerBalance }).canFillFullBalance;
    expect([canFill(0.004, false), canFill(0.005, false), canFill(5, true), canFill(5)]).toEqual([
      false,
      true,
      false,
      false,
    ]);
    expect(resolveReceiptFillBalancePatch(12.5, 'C')).toEqual({ text: '12.5', fullBalancePartnerId: 'C' });
    expect(resolveReceiptFillBalancePatch(12.5, '')).toBeUndefined();
  });
});

describe('the settlement of a single document', () => {
  it.each([
    ['receipt', undefined, 50, 100, '正在同步零售模式设置，请稍后再试'],
    ['receipt', true, 0, 100, '零售模式不支持挂账收款，请使用「客户充值」或先关闭零售模式'],
    ['payment', true, 0.001, 100, '金额必须大于 0'],
    ['receipt', false, Number.NaN, 100, '金额必须大于 0'],
    ['receipt', false, 50, 0, '当前单据已结清，无需重复操作'],
    ['receipt', false, 120, 100.5, '最多可收本单未结 ¥100.5，多单合并请从客户页操作'],
    ['payment', undefined, 120, 100, '最多可付本单未结 ¥100，多单合并请从供应商页操作'],
    ['receipt', null, 100, 100, undefined],
  ] as const)(
    'by a %s (retail %s) of %d on %d',
    (direction, retailMode, amount, maxUnpaidAmount, message) => {
      const verdict = validateSingleDocumentSettlementInput({
        direction,
        retailMode,
        amount,
        maxUnpaidAmount,
      });
      expect(verdict.ok ? undefined : verdict.message).toBe(message);
    },
  );

  it('is offered for what is open and may be settled', () => {
    const document = {
      direction: 'receipt',
      retailMode: false,
      isCancelled: false,
      hasPermission: true,
      partnerDeleted: false,
      unpaidAmount: 1,
    } as const;
    const changes = [
      {},
      { retailMode: true },
      { isCancelled: true },
      { hasPermission: false },
      { partnerDeleted: true },
      { unpaidAmount: 0.004 },
    ];
    expect(
      changes.map((change) => canShowSingleDocumentSettlementAction({ ...document, ...change })),
    ).toEqual([true, false, false, false, false, false]);
  });
});

describe('the preview of an automatic settlement', () => {
  it.each([
    ['receipt', 500, 500, [200, 300], '本笔收款后，客户欠款将全部结清，结清 2 笔单据'],
    [
      'payment',
      300,
      500,
      [270, 180],
      '本笔付款后，我方仍欠 ¥200，先抵扣期初应付 ¥50，冲抵 1 笔欠款（该笔还欠 ¥20）',
    ],
    ['receipt', 0, 0, [], '当前无待收单据，收款将记为客户预存'],
    ['receipt', 0, 5, [5], '输入金额后将优先结清最早欠款'],
    ['receipt', 600, 500, [400], '本笔收款后，将多出预收款 ¥100，抵扣期初欠款 ¥100，结清 1 笔单据'],
    ['receipt', 30.5, 100, [20, 80], '本笔收款后，客户仍欠 ¥69.5，优先结清最早 1 笔欠款，另 1 笔还欠 ¥69.5'],
    ['receipt', 30, 100, [10, 20, 70], '本笔收款后，客户仍欠 ¥70，结清 2 笔欠款'],
    ['receipt', 10, 100, [], '本笔收款后，客户仍欠 ¥90，先抵扣期初欠款 ¥10'],
  ] as const)('of a %s of %d against %d', (direction, amount, partnerBalance, unpaid, text) => {
    const candidates = unpaid.map((unpaidAmount, index) => ({
      id: `${index}`,
      billNo: `B${index}`,
      orderTable: 'sales_orders' as const,
      billDate: index,
      createdAt: index,
      unpaidAmount,
    }));
    const plan = planAutoSettlementAllocation({ amount, partnerBalance, candidates });
    expect(describeAutoSettlementPreview(direction, plan)).toBe(text);
  });

  it('counts the documents that it settles in part', () => {
    const open = { orderTable: 'sales_orders', billDate: 1, createdAt: 1, unpaidAmount: 20 } as const;
    const candidates = ['A', 'B'].map((billNo) => ({ ...open, id: billNo, billNo }));
    const plan = planAutoSettlementAllocation({ amount: 30, partnerBalance: 40, candidates });
    const partly = plan.allocations.slice(1);
    const allocations = [...plan.allocations, ...partly];
    expect(describeAutoSettlementPreview('receipt', { ...plan, allocations, partiallySettledCount: 2 })).toBe(
      '本笔收款后，客户仍欠 ¥10，优先结清 1 笔欠款，另有 2 笔结清部分',
    );
  });
});
