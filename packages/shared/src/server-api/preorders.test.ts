/*
 * Holds the preorder schemas and the settlement check to their limits, defaults and messages. Most
 * cases change one thing in a valid sample and look at the outcome of `safeParse`, so a refusal is
 * compared as data and not caught as an exception.
 */
import { describe, expect, it } from 'vitest';
import {
  manualPreorderCreateSchema,
  preorderDetailSchema,
  preorderListItemSchema,
  preorderListPageSchema,
  preorderListQuerySchema,
  preorderSettlementSchema,
  validatePreorderSettlementAgainstTotal,
} from './preorders.ts';
import { ID, newPreorder, preorder } from './testing/samples.ts';

it.each([
  [{}, { limit: 50 }],
  [
    { limit: '100', includeCompleted: 'true' },
    { limit: 100, includeCompleted: true },
  ],
  [{ includeCompleted: 'false' }, { limit: 50, includeCompleted: false }],
  [{ limit: 101 }, undefined],
  [{ includeCompleted: 'yes' }, undefined],
  [{ status: 'finish' }, undefined],
])('reads the list query %j', (query, expected) => {
  // A refused query has no `data`, so an expected undefined stands for a refusal.
  expect(preorderListQuerySchema.safeParse(query).data).toEqual(expected);
});

it('knows where a preorder came from', () => {
  // Takes `source` out of the sample. The detail must name it, while a list item without it counts
  // as "miniprogram".
  const { source: _, ...detail } = preorder;
  expect(preorderDetailSchema.safeParse(detail).success).toBe(false);
  const item = {
    requestId: ID,
    customerName: '王姐',
    status: 'submitted',
    itemCount: 1,
    totalAmount: 19.8,
    submittedAt: preorder.submittedAt,
  };
  expect(preorderListItemSchema.parse(item).source).toBe('miniprogram');
  expect(preorderListPageSchema.safeParse({ list: [item], nextCursor: null }).success).toBe(true);
  expect(preorderListPageSchema.safeParse({ list: [item], nextCursor: '2' }).success).toBe(false);
});

describe('a preorder entered at the counter', () => {
  const [line] = newPreorder.items;
  // Single lines are told apart by their normalised colour and size, so a blank colour repeats
  // "均色" but "红" doesn't. The last row shows that other lines are compared by SKU alone, whatever
  // their colour name.
  const single = { ...line, specMode: 'single', colorName: '均色', sizeName: '均码' };
  const repeated = [['items', '重复的规格不能重复提交']];

  it.each([
    [[single, { ...single, colorName: ' ' }], repeated],
    [[single, { ...single, colorName: '红' }], []],
    [[line, { ...line, colorName: '蓝' }], repeated],
  ])('%# names each spec once', (items, issues) => {
    const { error } = manualPreorderCreateSchema.safeParse({ ...newPreorder, items });
    expect(error?.issues.map(({ path, message }) => [path.join('.'), message]) ?? []).toEqual(issues);
  });

  it('has 1 to 200 lines with a quantity, priced by the server', () => {
    const accepts = (items: unknown) =>
      manualPreorderCreateSchema.safeParse({ ...newPreorder, items }).success;
    // Each line gets its own SKU id, so the 201 lines can fail by their number but not as repeats.
    // `slice(1)` leaves the 200 that are allowed.
    const lines = Array.from({ length: 201 }, (_, index) => ({ ...line, skuBusinessId: `s${index}` }));
    expect([accepts(lines.slice(1)), accepts(lines), accepts([])]).toEqual([true, false, false]);
    // An `amount` is refused as an unknown key, since the line schema is strict.
    expect([{ quantity: 0 }, { amount: 19.8 }].map((fault) => accepts([{ ...line, ...fault }]))).toEqual([
      false,
      false,
    ]);
  });

  it('is settled by one of four methods', () => {
    const { error } = preorderSettlementSchema.safeParse({
      discount: -1,
      paidAmount: null,
      paymentMethod: 'other',
    });
    expect(error?.issues.map(({ path }) => path[0])).toEqual(['discount', 'paymentMethod']);
    expect(error?.issues[0]?.message).toBe('金额不能为负数');
  });
});

// With 100 less 20, a payment of 80 is the most that passes. The row with 0.3 guards the decimal
// arithmetic: plain subtraction of 0.1 gives 0.19999999999999998, and a payment of 0.2 would be
// refused.
it.each([
  [100, 100.01, null, '优惠金额不能大于预订金额'],
  [100, 20, 80, undefined],
  [100, 20, 80.01, '预计实收不能大于应收金额'],
  [100, 20, -1, '预计实收金额无效'],
  [0.3, 0.1, 0.2, undefined],
  [Number.NaN, 0, null, '预订金额无效'],
  [1, Number.POSITIVE_INFINITY, null, '优惠金额无效'],
])(
  'holds a settlement of %d less %d, %s paid, against the total',
  (totalAmount, discount, paidAmount, message) => {
    const expected = message ? { ok: false, message } : { ok: true };
    expect(validatePreorderSettlementAgainstTotal({ totalAmount, discount, paidAmount })).toEqual(expected);
  },
);
