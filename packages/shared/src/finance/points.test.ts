import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { DEFAULT_RETAIL_POINTS_RULES } from '../tenant/retail-settings.ts';
import {
  buildExpectedSalePointsFlows,
  calculateEarnedPoints,
  calculateMaxRedeemablePoints,
  calculateSalePointsPlan,
  evaluateRetailPointsDocumentInvariant,
  validateSalePointsRedemption,
} from './points-earning.ts';
import {
  apportionIntegerPoints,
  buildExpectedExchangePointsFlows,
  calculateExchangePointsPlan,
  calculateReturnPointsPlan,
  evaluatePointsAdjustEligibility,
  type ReturnPointsPlan,
} from './points-returns.ts';

const rules = DEFAULT_RETAIL_POINTS_RULES;
const SALE = {
  effectivePointsEnabled: true,
  walkIn: false,
  totalAmount: 100,
  manualDiscountAmount: 0,
  availablePoints: 1000,
  rules,
};

describe('the points of a sale', () => {
  it.each([
    [0.99, rules, 0],
    [1, rules, 1],
    [10.5, { ...rules, earnYuan: 10, earnPoints: 3 }, 3],
    [-5, rules, 0],
    [Number.POSITIVE_INFINITY, rules, 0],
    [90_000_000_000.99, { ...rules, earnPoints: 1_000_000 }, 90_000_000_000_990_000],
  ])('%d yuan earn whole steps only', (yuan, withRules, earned) => {
    expect(calculateEarnedPoints(yuan, withRules)).toBe(earned);
  });

  it('redeems whole groups, within the share of the sale and the balance', () => {
    const most = (postManualDiscountAmount: number, availablePoints: number) =>
      calculateMaxRedeemablePoints({ postManualDiscountAmount, availablePoints, rules }).maxPoints;
    expect([most(100, 1000), most(100, 99_999), most(0.5, 1000), most(0.01, 1000), most(100, -5)]).toEqual([
      1000, 2000, 0, 0, 0,
    ]);
  });

  it('earns on what is left to pay after both discounts', () => {
    const plan = calculateSalePointsPlan({ ...SALE, pointsUsed: 1000, pointsDiscountAmount: 10 });
    expect(plan).toEqual({
      pointsUsed: 1000,
      pointsDiscountAmount: 10,
      totalDiscountAmount: 10,
      finalAmount: 90,
      pointsEarned: 90,
    });
    expect(buildExpectedSalePointsFlows(plan)).toEqual([
      { assetType: 'points', flowType: 'redeem', delta: -1000, referenceType: 'sales' },
      { assetType: 'points', flowType: 'grant', delta: 90, referenceType: 'sales' },
    ]);
    expect(buildExpectedSalePointsFlows({ pointsUsed: 0, pointsEarned: -1 })).toEqual([]);
  });

  it.each([
    [{ pointsUsed: 150.7, pointsDiscountAmount: 1 }, '抵扣积分须按整组数量使用'],
    [{ pointsUsed: 100, pointsDiscountAmount: 1.5 }, '积分抵扣金额与兑换比例不匹配'],
    [{ pointsUsed: 0, pointsDiscountAmount: 1 }, '积分抵扣数量与抵扣金额不匹配'],
    [{ pointsUsed: Number.NaN, pointsDiscountAmount: 0 }, '积分抵扣参数无效'],
    [{ pointsUsed: -100, pointsDiscountAmount: 1 }, '积分抵扣参数无效'],
    [{ pointsUsed: 100, pointsDiscountAmount: 1, availablePoints: 50, totalAmount: 1 }, '可用积分不足'],
    [{ pointsUsed: 100, pointsDiscountAmount: 1, availablePoints: undefined }, '可用积分不足'],
    [{ pointsUsed: 100, pointsDiscountAmount: 1, manualDiscountAmount: 200 }, '积分抵扣超出本单上限'],
    [{ pointsUsed: 100, pointsDiscountAmount: 1, walkIn: true }, '散客不可使用积分抵扣'],
    [
      { pointsUsed: 100, pointsDiscountAmount: 1, walkIn: true, effectivePointsEnabled: false },
      '当前未开启积分功能',
    ],
    [{ rules: { ...rules, maxRedeemPercent: 100 } }, '积分规则配置无效'],
    [{ rules: { ...rules, earnYuan: 0 } }, '积分规则配置无效'],
  ])('refuses %o', (change, message) => {
    expect(() => calculateSalePointsPlan({ ...SALE, ...change })).toThrow(message);
  });

  it('gives a walk-in sale no points, and takes a broken number of points for what it is', () => {
    expect(calculateSalePointsPlan({ ...SALE, walkIn: true }).pointsEarned).toBe(0);
    const redemption = { ...SALE, postManualDiscountAmount: 100, pointsUsed: 150.7, pointsDiscountAmount: 1 };
    expect(() => validateSalePointsRedemption(redemption)).toThrow('积分抵扣参数无效');
  });

  it('holds a document to the points that its own amounts give', () => {
    const document = { ...SALE, pointsUsed: 100, pointsDiscountAmount: 1, availablePointsBefore: 100 };
    expect(evaluateRetailPointsDocumentInvariant({ ...document, pointsEarned: 99 }).ok).toBe(true);
    expect(evaluateRetailPointsDocumentInvariant({ ...document, pointsEarned: 100 })).toEqual({
      ok: false,
      message: '积分赠送计算与当前规则不一致',
    });
    expect(evaluateRetailPointsDocumentInvariant({ ...document, availablePointsBefore: 99 })).toEqual({
      ok: false,
      message: '可用积分不足',
    });
  });

  it('always leaves something to pay, however many points there are', async () => {
    const anyRules = fc.record({
      earnYuan: fc.integer({ min: 1, max: 100 }),
      earnPoints: fc.integer({ min: 1, max: 100 }),
      redeemPoints: fc.integer({ min: 1, max: 1000 }),
      redeemYuan: fc.integer({ min: 1, max: 20 }),
      maxRedeemPercent: fc.integer({ min: 1, max: 99 }),
    });
    const cents = fc.integer({ min: 1, max: 10_000_000 });
    await fc.assert(
      fc.property(anyRules, cents, fc.nat(10_000_000), (generated, total, availablePoints) => {
        const sale = { ...SALE, rules: generated, totalAmount: total / 100, availablePoints };
        const most = calculateMaxRedeemablePoints({ ...sale, postManualDiscountAmount: sale.totalAmount });
        const redeemed = { pointsUsed: most.maxPoints, pointsDiscountAmount: most.maxDiscountAmount };
        expect(calculateSalePointsPlan({ ...sale, ...redeemed }).finalAmount).toBeGreaterThan(0);
        const oneMore = {
          pointsUsed: most.maxPoints + generated.redeemPoints,
          pointsDiscountAmount: most.maxDiscountAmount + generated.redeemYuan,
        };
        expect(() => calculateSalePointsPlan({ ...sale, ...oneMore })).toThrow();
      }),
    );
  });
});

describe('points over lines', () => {
  const rowsOf = (...weights: number[]) =>
    weights.map((weightCents, index) => ({ lineBusinessId: `L${index}`, weightCents }));

  it.each([
    [[100, 100, 100], 10, [4, 3, 3]],
    [[0, 0, 0], 10, [4, 3, 3]],
    [[1, 2], 2, [1, 1]],
    [[2, 1], 2, [1, 1]],
    [[5, -5], 3, [3, 0]],
    [[1, 1], 0, [0, 0]],
  ])('weights %o share %d as %o', (weights, total, shares) => {
    expect(apportionIntegerPoints(rowsOf(...weights), total)).toEqual(shares);
  });

  it('refuses a total that is no number of points', () => {
    for (const total of [2.5, -1]) {
      expect(() => apportionIntegerPoints(rowsOf(1), total)).toThrow('分摊积分总量无效');
    }
  });

  it('always shares out exactly the total', async () => {
    const weights = fc.array(fc.integer({ min: -100, max: 1_000_000 }), { minLength: 1, maxLength: 20 });
    await fc.assert(
      fc.property(weights, fc.nat(1_000_000), (generated, total) => {
        const shares = apportionIntegerPoints(rowsOf(...generated), total);
        expect(shares.reduce((sum, share) => sum + share, 0)).toBe(total);
      }),
    );
  });
});

describe('the points of a return', () => {
  const sale = {
    originalOrder: { pointsUsed: 100, pointsEarned: 50 },
    originalLines: [
      { id: 'a', lineBusinessId: 'L1', quantity: 3, netAmount: 60 },
      { id: 'b', lineBusinessId: 'L2', quantity: 2, netAmount: 40 },
    ],
    priorActiveExchanges: [],
    priorActiveQtyByLine: new Map<string, number>(),
  };

  it('follow what has come back so far', () => {
    const first = calculateReturnPointsPlan({ ...sale, currentReturnQtyByLine: new Map([['a', 1]]) });
    expect(first).toEqual({ pointsRefunded: 20, pointsClawedBack: 10 });
    const second = calculateReturnPointsPlan({
      ...sale,
      priorActiveExchanges: [first],
      priorActiveQtyByLine: new Map([['a', 1]]),
      currentReturnQtyByLine: new Map([['a', 9]]),
    });
    expect(second).toEqual({ pointsRefunded: 40, pointsClawedBack: 20 });
  });

  it('add up to those of the sale once everything is back, in whatever portions', async () => {
    const line = fc.record({ quantity: fc.integer({ min: 1, max: 9 }), cents: fc.nat(100_000) });
    await fc.assert(
      fc.property(
        fc.array(line, { minLength: 1, maxLength: 5 }),
        fc.nat(10_000),
        fc.nat(10_000),
        fc.array(fc.nat(4), { maxLength: 6 }),
        (lines, pointsUsed, pointsEarned, portions) => {
          const originalLines = lines.map(({ quantity, cents }, index) => ({
            id: `${index}`,
            lineBusinessId: `L${index}`,
            quantity,
            netAmount: cents / 100,
          }));
          const moved: ReturnPointsPlan[] = [];
          const returned = new Map<string, number>();
          for (const portion of [...portions, Number.MAX_SAFE_INTEGER]) {
            const current = new Map(
              originalLines.map(({ id, quantity }) => [
                id,
                Math.min(portion, quantity - (returned.get(id) ?? 0)),
              ]),
            );
            moved.push(
              calculateReturnPointsPlan({
                originalOrder: { pointsUsed, pointsEarned },
                originalLines,
                priorActiveExchanges: moved,
                priorActiveQtyByLine: returned,
                currentReturnQtyByLine: current,
              }),
            );
            for (const [id, quantity] of current) returned.set(id, (returned.get(id) ?? 0) + quantity);
          }
          const total = (field: keyof ReturnPointsPlan) => moved.reduce((sum, plan) => sum + plan[field], 0);
          expect([total('pointsRefunded'), total('pointsClawedBack')]).toEqual([pointsUsed, pointsEarned]);
        },
      ),
    );
  });

  it('are joined in an exchange by those of the goods given out', () => {
    const exchange = {
      rules,
      hasOriginalOrder: true,
      walkIn: false,
      returnPointsPlan: { pointsRefunded: 20, pointsClawedBack: 10 },
      effectivePointsEnabled: true,
      outTotalAmount: 200,
      exchangeDiscountAmount: 50,
    };
    const figures = (change: Partial<typeof exchange>) =>
      Object.values(calculateExchangePointsPlan({ ...exchange, ...change }));
    expect(figures({})).toEqual([20, 10, 150]);
    expect(figures({ exchangeDiscountAmount: 250 })).toEqual([20, 10, 0]);
    expect(figures({ effectivePointsEnabled: false })).toEqual([20, 10, 0]);
    expect(figures({ hasOriginalOrder: false })).toEqual([0, 0, 150]);
    expect(figures({ walkIn: true })).toEqual([0, 0, 0]);
    expect(
      buildExpectedExchangePointsFlows({ pointsRefunded: 20, pointsClawedBack: 10, pointsEarned: 5 }).map(
        ({ flowType, delta, referenceType }) => [flowType, delta, referenceType],
      ),
    ).toEqual([
      ['refund', 20, 'sales_exchange_in'],
      ['clawback', -10, 'sales_exchange_in'],
      ['grant', 5, 'sales_exchange_out'],
    ]);
  });
});

describe('a manual adjustment of points', () => {
  const adjustment = {
    pointsEnabled: true,
    walkIn: false,
    delta: -10,
    remark: ' 补录 ',
    currentBalance: 10.9,
  };

  it.each([
    [{}, { ok: true, delta: -10, remark: '补录' }],
    [
      { delta: 3, currentBalance: -5 },
      { ok: true, delta: 3, remark: '补录' },
    ],
    [{ delta: -11 }, { ok: false, reason: 'insufficient_points', message: '可用积分不足' }],
    [{ delta: 1.5 }, { ok: false, reason: 'invalid_input', message: '调整积分必须为非零整数' }],
    [{ delta: 0 }, { ok: false, reason: 'invalid_input', message: '调整积分必须为非零整数' }],
    [{ remark: '  ' }, { ok: false, reason: 'invalid_input', message: '调整积分须填写原因' }],
    [{ walkIn: true }, { ok: false, reason: 'walk_in', message: '散客不支持积分调整' }],
    [{ pointsEnabled: false }, { ok: false, reason: 'disabled', message: '当前未开启零售积分功能' }],
  ])('%o', (change, verdict) => {
    expect(evaluatePointsAdjustEligibility({ ...adjustment, ...change })).toEqual(verdict);
  });
});
