/*
 * Checks what the validators of sales and exchanges accept and refuse, with issues compared as
 * "path: message" texts. Sound base documents are varied by spreading a small change over them, so
 * a table row holds its title, the change and the complete list of issues expected from it. The
 * amounts of the base documents balance exactly, which lets a small change tip a single check.
 * Malformed lines have to come back as issues; only the assertion is expected to throw.
 */
import { describe, expect, it } from 'vitest';
import { PersistenceValidationError } from './issues.ts';
import {
  assertSalesOrderForPersistence,
  validateSalesExchangeForPersistence,
  validateSalesOrderForPersistence,
} from './sales.ts';
import { ID, issuesOf, OTHER_ID } from './testing/documents.ts';

/**
 * Worth 2 × 10 = 20. The amounts of the sale and the exchange below are built on this, so changing
 * the quantity or the price here unbalances both.
 */
const line = { productBusinessId: ID, productCode: 'A1', quantity: 2, unitPrice: 10 };
const header = { tenantId: ID, shopId: ID, customerId: ID, billNo: 'SO-1', operatedBy: ID };
/**
 * The lines come to 20, less 5 discount leaves 15, and exactly 15 is paid. One cent more is
 * already an overpayment.
 */
const sale = { ...header, items: [line], discountAmount: 5, paidAmount: 15, paymentMethod: 'cash' };
/**
 * Goods worth 20 come back and 3 × 10 = 30 go out, so the customer owes 10 and pays 10.
 */
const exchange = {
  ...header,
  returnItems: [line],
  exchangeItems: [{ ...line, quantity: 3 }],
  returnTotalAmount: 20,
  outTotalAmount: 30,
  netAmount: 10,
  paidAmount: 10,
  paymentMethod: 'balance',
};

describe('a sale', () => {
  it('that is sound is accepted as it is', () => {
    const result = validateSalesOrderForPersistence(sale);
    expect(result).toEqual({ ok: true, value: sale });
    // Identity matters beyond equality: the caller gets its own object back, not a copy parsed by
    // a schema.
    expect(result.ok && result.value).toBe(sale);
  });

  // The changes are typed as plain objects, so that values of the wrong type can be spread over a
  // sale without the compiler objecting. Rows that empty or break the lines also set discount and
  // payment to 0, since the amounts are still compared when only the lines are at fault.
  it.each<[string, object, string[]]>([
    ['paid too much', { paidAmount: 15.01 }, ['paidAmount: 实收金额不能大于应收金额']],
    ['discounted too much', { discountAmount: 21, paidAmount: 0 }, ['paidAmount: 优惠金额不能大于应收金额']],
    [
      'with a malformed customer id, which leaves the amounts unchecked',
      { customerId: 'c1', paidAmount: 99 },
      ['customerId: 无效的ID格式'],
    ],
    ['without a customer', { customerId: '' }, ['customerId: 请选择客户', 'customerId: 无效的ID格式']],
    ['without lines', { items: [], discountAmount: 0, paidAmount: 0 }, [': 明细列表不能为空']],
    [
      'of a SKU to be created',
      { items: [{ ...line, productBusinessId: undefined, skuBusinessId: 'temp_1' }] },
      [],
    ],
    [
      'of nothing but a code',
      { items: [line, { ...line, productBusinessId: ' ' }] },
      ['items.1: 明细必须包含可解析的商品或规格引用'],
    ],
    [
      'of a product that has no id yet',
      { items: [{ ...line, productBusinessId: 'temp_1' }] },
      ['items.0.productBusinessId: 无效的ID格式', 'items.0: 明细必须包含可解析的商品或规格引用'],
    ],
    [
      'with a broken line, which leaves references and amounts of lines unchecked',
      {
        items: [
          { ...line, quantity: 0 },
          { quantity: 1, unitPrice: '9' },
        ],
        discountAmount: 0,
        paidAmount: 0,
      },
      ['0.quantity: 数量必须大于 0', '1.unitPrice: 金额不能为负数'],
    ],
    ['with a null where a value is optional', { remark: null }, ['remark: 内容类型不正确']],
  ])('%s', (_, changes, issues) => {
    // The whole list is compared, so a row also proves which checks stayed silent and in which
    // order the others reported.
    expect(issuesOf(validateSalesOrderForPersistence({ ...sale, ...changes }))).toEqual(issues);
  });

  it('refused by its assertion tells the first issue and carries all', () => {
    // A null customer fails twice, first in the check for a selected customer and then in the
    // header schema, and the blank bill number adds a third issue. The first of the three lends
    // the error its message.
    const check = () => assertSalesOrderForPersistence({ ...sale, customerId: null, billNo: ' ' });
    expect(check).toThrow(PersistenceValidationError);
    expect(check).toThrow(
      expect.objectContaining({
        message: '请选择客户',
        issues: [
          { path: ['customerId'], code: 'custom', message: '请选择客户', severity: 'error' },
          expect.objectContaining({ path: ['customerId'], message: '无效的ID格式' }),
          expect.objectContaining({ path: ['billNo'], message: '不能为空' }),
        ],
      }),
    );
  });
});

describe('a line that is no line', () => {
  // These lines break code that reads into a line without looking: null has no fields, and a
  // matrix may lack its allocations or hold null in a cell.
  const broken: readonly (readonly [string, unknown])[] = [
    ['null', null],
    ['a matrix without allocations', { ...line, skuState: { mode: 'matrix' } }],
    ['a matrix with an empty cell', { ...line, skuState: { mode: 'matrix', allocations: { a: null } } }],
  ];
  it.each(broken)('is an issue, not an error: %s', (_, brokenLine) => {
    const items: object = { items: [line, brokenLine] };
    // The sound line beside the broken one covers the discount and the payment, so the broken line
    // is the single issue left.
    expect(issuesOf(validateSalesOrderForPersistence({ ...sale, ...items }))).toHaveLength(1);
    for (const field of ['returnItems', 'exchangeItems']) {
      const lines: object = { [field]: [brokenLine] };
      const issues = issuesOf(validateSalesExchangeForPersistence({ ...exchange, ...lines }));
      expect(issues[0]).toMatch(/^0(\.skuState(\..+)?)?: /);
    }
  });
});

describe('a line with a new product', () => {
  // The code is padded with blanks on purpose: the row with a complete draft expects no issue, so
  // " A1 " has to count as the line's "A1".
  const draft = { productBusinessId: ID, productCode: ' A1 ' };
  const catalogDraft = {
    spuCostPrice: null,
    spuRetailPrice: 9,
    retailManuallyEdited: false,
    singleOpeningQuantity: 0,
    pricing: null,
    pricingStash: null,
  };
  // Mark and draft must come together, and the draft must name the same product and code as its
  // line. Two rows give the draft the code "B" beside another fault: a malformed pricing
  // suppresses the comparison of codes, while a surplus picture does not.
  it.each<[string, object, string[]]>([
    ['and its draft', { isNewProductDraft: true, salesNewProductDraft: { ...draft, catalogDraft } }, []],
    [
      'without its draft',
      { isNewProductDraft: true, productCode: 'B' },
      ['0.salesNewProductDraft: 销售新品草稿标记与档案数据必须同时存在'],
    ],
    [
      'that is not marked as one',
      { salesNewProductDraft: draft },
      ['0.salesNewProductDraft: 销售新品草稿标记与档案数据必须同时存在'],
    ],
    [
      'and the draft of another',
      { isNewProductDraft: true, salesNewProductDraft: { productBusinessId: OTHER_ID, productCode: 'B' } },
      [
        '0.salesNewProductDraft.productBusinessId: 销售新品草稿商品引用不一致',
        '0.salesNewProductDraft.productCode: 销售新品草稿款号不一致',
      ],
    ],
    [
      'whose prices are no matrix, which leaves the comparison out',
      {
        isNewProductDraft: true,
        salesNewProductDraft: { ...draft, productCode: 'B', catalogDraft: { ...catalogDraft, pricing: {} } },
      },
      ['0.salesNewProductDraft.catalogDraft.pricing: 无效的多规格价格与期初库存草稿'],
    ],
    [
      'and two pictures',
      {
        isNewProductDraft: true,
        salesNewProductDraft: {
          ...draft,
          productCode: 'B',
          images: [
            { assetId: ID, originalKey: 'a' },
            { assetId: ID, originalKey: 'b' },
          ],
        },
      },
      [
        '0.salesNewProductDraft.images: 商品最多只能上传1张图片',
        '0.salesNewProductDraft.productCode: 销售新品草稿款号不一致',
      ],
    ],
  ])('%s', (_, changes, issues) => {
    // Quantity and price stay as they were, so the line is still worth 20 and the expected issues
    // come from the draft rules alone.
    const items = [{ ...line, ...changes }];
    expect(issuesOf(validateSalesOrderForPersistence({ ...sale, items }))).toEqual(issues);
  });
});

describe('an exchange', () => {
  // Rows that change a total usually move the net amount with it, to keep the checks apart: 31 out
  // less 20 returned is 11, so the header agrees with itself and only the lines, worth 30,
  // contradict it. In the unpriced row the line out counts as 0, so the net of -20 holds and just
  // the missing price is reported.
  it.each<[string, object, string[]]>([
    ['that is sound', {}, []],
    ['paid by an unknown method', { paymentMethod: 'unknown' }, ['paymentMethod: 不在可选范围内']],
    [
      'of goods out alone',
      { returnItems: [], returnTotalAmount: 0, netAmount: 30 },
      [': 请至少填写一个退回商品的数量', 'returnItems: 明细列表不能为空'],
    ],
    [
      'of nothing',
      { returnItems: [], exchangeItems: undefined, billNo: '' },
      [': 请至少填写一个退回商品的数量', 'billNo: 不能为空', 'returnItems: 退换货至少要有一条明细'],
    ],
    [
      'with a wrong total',
      { outTotalAmount: 31, netAmount: 11 },
      ['paidAmount: 换出总额与换出明细合计不一致'],
    ],
    [
      'with an unpriced line out',
      {
        exchangeItems: [{ ...line, unitPrice: undefined }],
        outTotalAmount: 0,
        netAmount: -20,
        paidAmount: -20,
      },
      ['returnItems: 「A1」：请填写单价'],
    ],
    [
      'that refunds more than it takes back',
      { exchangeItems: [], outTotalAmount: 0, netAmount: -20, paidAmount: -21 },
      ['paidAmount: 实退金额不能大于应退金额'],
    ],
  ])('%s', (_, changes, issues) => {
    expect(issuesOf(validateSalesExchangeForPersistence({ ...exchange, ...changes }))).toEqual(issues);
  });
});
