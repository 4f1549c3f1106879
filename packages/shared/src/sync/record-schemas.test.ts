/*
 * Runs sample records through the schemas of their tables, first unchanged and then with a few
 * fields altered. The tables of cases feed issuesOf, which alters a copy of a sample, validates it
 * and reduces the result to paths and messages. Whole lists are compared, so an extra issue or
 * another order fails a case too. The remaining tests cover the lookup of schemas, the wording of
 * thrown errors and the conversion of dates.
 */
import { describe, expect, it } from 'vitest';
import { ZodError } from 'zod';
import { getOrderedSyncManifestTables } from '../tables/manifest.ts';
import { getSyncRecordSchema, normalizeDateFields, parseSyncRecord } from './record-schemas.ts';
import { records, type SampleTable, uuid } from './testing/records.ts';

type Issue = readonly [path: string, message: string];

/** The issues that the schema finds in a good record after the change; a field set to undefined is taken out. */
function issuesOf(table: SampleTable, change: Readonly<Record<string, unknown>>): Issue[] {
  // Undefined entries have to go, not just stay undefined: validateProductSpecMode asks whether
  // the key exists and words its message accordingly.
  const changed = Object.entries({ ...records[table], ...change }).filter(([, value]) => value !== undefined);
  const { error } = getSyncRecordSchema(table).safeParse(Object.fromEntries(changed));
  return (error?.issues ?? []).map(({ path, message }) => [path.join('.'), message]);
}

// Parsing trims billNo, so a sample passes only if its bill number has no spaces around it.
it.each(Object.entries(records))('takes a good record of %s as it is', (table, record) => {
  expect(parseSyncRecord(table, record)).toEqual(record);
});

it('has a schema for every table that is synchronised, and for no other', () => {
  for (const table of getOrderedSyncManifestTables()) {
    // The record lacks tenantId on purpose: an issue at that path shows that the schema demands
    // it, which holds for every table here but tenants. The fallback to false covers a record
    // without any error.
    const { error } = getSyncRecordSchema(table).safeParse({ id: uuid(1), name: 'x' });
    expect(error?.issues.some(({ path }) => path[0] === 'tenantId') ?? false).toBe(table !== 'tenants');
  }
  // 'constructor' and '__proto__' are names that plain objects inherit, so a lookup by bare
  // property access would find something for them.
  for (const table of ['drafts', 'constructor', '__proto__', '']) {
    expect(() => getSyncRecordSchema(table)).toThrow('is not in the sync manifest');
    // An unknown table has to be distinguishable from a refused record, whose error is a ZodError.
    expect(() => getSyncRecordSchema(table)).not.toThrow(ZodError);
  }
});

it('trims the bill number and keeps what it does not know', () => {
  // No schema names colour, and it must survive with its nested value.
  const record = { ...records.sales_orders, billNo: ' SO-1 ', colour: { any: [1] } };
  expect(parseSyncRecord('sales_orders', record)).toEqual({ ...record, billNo: 'SO-1' });
});

it('says in words what is wrong', () => {
  const record = { ...records.customer_asset_flows, id: 'x', shopId: 'x' };
  // The message for id doesn't name its field, so the field is put in front; the one for shopId
  // already starts with it and isn't doubled.
  expect(() => parseSyncRecord('customer_asset_flows', record)).toThrow(
    /^id 无效的ID格式; shopId must be a UUID$/,
  );
});

it('lists the issues of the rules only when the fields have their types', () => {
  const tooLong = { customerName: 'x'.repeat(501) };
  // 1.5 is a number and 'x' is text, so both have the right type and fail only a further check.
  // The rules still run and add customerName after the issues of the fields.
  expect(issuesOf('sales_orders', { eventId: 'x', sequence: 1.5, ...tooLong }).map(([path]) => path)).toEqual(
    ['sequence', 'eventId', 'customerName'],
  );
  // The text '1' has the wrong type for sequence, which stops the rules: the overlong customerName
  // goes unreported. A missing businessId hides the bad specMode below in the same way.
  expect(issuesOf('sales_orders', { sequence: '1', ...tooLong }).map(([path]) => path)).toEqual(['sequence']);
  expect(issuesOf('products', { businessId: undefined, specMode: 'x' }).map(([path]) => path)).toEqual([
    'businessId',
  ]);
});

/**
 * A case holds a table, the fields to change in its sample and the full list of expected issues;
 * an empty list means accepted. Blank keys count as absent, so billNo '  ' passes for products,
 * while businessId 0 counts as present on sales_orders. The 'cancel' case keeps the sample's
 * positive amount and leaves the row decoupled, which yields four issues in the order of the
 * checks. With direction and sourceType both 'payment' the two agree, so only the order table
 * objects to the direction. 'gold' is listed twice because the type check and the delta check both
 * refuse it.
 */
const TABLE_OF_CASES: readonly (readonly [SampleTable, object, readonly Issue[]])[] = [
  ['products', { billNo: '  ' }, []],
  [
    'products',
    { billNo: 'X' },
    [['billNo', 'Unexpected entity key "billNo" for table products. Use "businessId".']],
  ],
  [
    'sales_orders',
    { businessId: 0 },
    [['businessId', 'Unexpected entity key "businessId" for table sales_orders. Use "billNo".']],
  ],
  [
    'sales_order_details',
    { lineBusinessId: ' ', colorName: ' ' },
    [
      ['lineBusinessId', 'lineBusinessId is required for detail table sales_order_details.'],
      ['colorName', 'Invalid detail snapshot field for table sales_order_details: 颜色不能为空'],
    ],
  ],
  ['purchase_return_details', { skuBusinessId: undefined }, []],

  ['products', { specMode: undefined }, [['specMode', `specMode 缺失（businessId=${uuid(6)}）`]]],
  ...(
    [
      [null, 'null'],
      ['', 'empty string'],
      ['Single', '"Single"'],
      [{ a: 1 }, '{"a":1}'],
    ] as const
  ).map(
    ([specMode, shown]) =>
      [
        'products',
        { specMode },
        [['specMode', `specMode 必须为 single 或 multi（实际值: ${shown}, businessId=${uuid(6)}）`]],
      ] as const,
  ),
  ['products', { measureUnit: 'kg', specMode: 'single', baseUnitName: null }, []],
  [
    'products',
    { measureUnit: 'kg', specMode: 'single', baseUnitName: '袋' },
    [['measureUnit', 'Invalid product quantity unit']],
  ],
  ['products', { measureUnit: 5 }, [['measureUnit', 'Invalid product quantity unit']]],
  ['products', { baseUnitName: 'kg' }, [['baseUnitName', 'Invalid product baseUnitName']]],
  ['products', { axis1Label: ' 尺码 ' }, [['axis2Label', 'Product axis labels must differ']]],
  ['products', { axis1Label: '一'.repeat(13) }, [['axis1Label', 'Invalid product axis1Label']]],
  ['products', { images: '[' }, [['images', '商品图片数据格式不正确']]],
  ['products', { images: [] }, []],
  [
    'products',
    { images: [1, 2].map((n) => ({ assetId: uuid(n), originalKey: 'k' })) },
    [['images', '商品最多只能上传1张图片']],
  ],

  [
    'stock_movements',
    { quantity: 2 },
    [['quantity', 'stock_movements signed quantity must be negative for outbound type sale']],
  ],
  [
    'stock_movements',
    { type: 'purchase', quantity: '-1' },
    [['quantity', 'stock_movements signed quantity must be positive for inbound type purchase']],
  ],
  ['stock_movements', { type: 'gift' }, [['type', 'unsupported stock movement type: gift']]],
  ['stock_movements', { type: null }, [['type', 'stock movement type is required']]],

  [
    'settlement_allocations',
    { orderSequence: undefined },
    [['orderSequence', 'orderSequence must be null or a positive integer']],
  ],
  ['settlement_allocations', { orderSequence: 3, allocationKey: null, sourceType: null }, []],
  [
    'settlement_allocations',
    { action: 'cancel', allocationKey: '  ', orderEventId: uuid(1), sourceType: 'payment' },
    [
      ['amount', 'cancel rows must carry a negative finite amount'],
      ['orderEventId', 'decoupled allocation must have orderEventId = null'],
      ['sourceType', 'sourceType payment does not match direction receipt'],
      ['allocationKey', 'decoupled allocation requires allocationKey'],
    ],
  ],
  [
    'settlement_allocations',
    { direction: 'payment', sourceType: 'payment', origin: 'server_derived', shopId: 'x' },
    [
      ['direction', 'direction payment does not belong to order table sales_orders'],
      ['origin', "client pushes must set origin = 'client'"],
      ['shopId', 'shopId must be a UUID'],
    ],
  ],

  ['customer_asset_flows', { delta: '5' }, [['delta', 'delta must be a finite non-zero number']]],
  [
    'customer_asset_flows',
    { assetType: 'gold' },
    [
      ['assetType', 'assetType must be a valid customer asset type'],
      ['assetType', 'assetType must be a valid customer asset type'],
    ],
  ],
  [
    'customer_asset_flows',
    { assetType: 'coupon', referenceNo: '' },
    [
      ['assetType', 'assetType coupon is not enabled for writes'],
      ['referenceNo', 'referenceNo is required'],
    ],
  ],
  [
    'customer_asset_flows',
    { referenceType: { toString: 1 } },
    [['referenceType', 'referenceType {"toString":1} is not allowed for points.grant']],
  ],
];

// The spread turns a change typed as a bare object into one that issuesOf accepts.
it.each(TABLE_OF_CASES)('judges %s with %j', (table, change, issues) => {
  expect(issuesOf(table, { ...change })).toEqual(issues);
});

describe('the limits of the server', () => {
  // Text is measured in UTF-16 units: an emoji takes two, so 250 of them fill the limit of 500 and
  // 251 make 502. A name of 5 isn't text and has no length to check. 0.1 + 0.2 is
  // 0.30000000000000004, too many decimals for an amount. Numbers near 10^11 lie about 0.000015
  // apart, so 99999999999.99998 is the largest unitPrice below that bound. The key
  // unit_cost_snapshot is read as well, but reported as unitCostSnapshot.
  it.each([
    ['customers', { name: '名'.repeat(500) }, []],
    ['customers', { name: '😀'.repeat(250) }, []],
    ['customers', { name: 5 }, []],
    [
      'customers',
      { name: '😀'.repeat(251) },
      [['name', '名称内容过长（当前 502 个字符，最多 500 个字符），请缩短后重试。']],
    ],
    ['receipts', { amount: 0.1 + 0.2 }, [['amount', 'amount最多允许 2 位小数']]],
    ['receipts', { amount: 'abc' }, [['amount', 'amount 必须是有效数字']]],
    ['receipts', { amount: -9_999_999_999_999.99 }, []],
    [
      'receipts',
      { amount: -10_000_000_000_000 },
      [['amount', 'amount超出允许范围（DECIMAL(15,2)，最大 9999999999999.99）']],
    ],
    ['receipts', { amount: '' }, []],
    ['sales_order_details', { unitPrice: 99_999_999_999.99998 }, []],
    [
      'sales_order_details',
      { unitPrice: 100_000_000_000.5 },
      [['unitPrice', 'unitPrice超出允许范围（DECIMAL(19,8)，最大 99999999999.99998）']],
    ],
    [
      'sales_order_details',
      { unitCostSnapshot: undefined, unit_cost_snapshot: 1.123456789 },
      [['unitCostSnapshot', 'unitCostSnapshot最多允许 8 位小数']],
    ],
    ['stock_movements', { quantity: -99_999_999_999.9999, unitCost: null }, []],
    [
      'stock_movements',
      { quantity: -100_000_000_000 },
      [['quantity', 'quantity超出允许范围（DECIMAL(15,4)，最大 99999999999.9999）']],
    ],
  ] as const)('hold for %s with %j', (table, change, issues) => {
    expect(issuesOf(table, change)).toEqual(issues);
  });
});

it('turns times into dates in a copy', () => {
  // One value of each kind: a number, readable text, unreadable text and null. The last two must
  // come back as they are.
  const record = { createdAt: 5, billDate: '2025-01-01T00:00:00Z', occurredAt: 'soon', checkDate: null };
  // The expected billDate is the same instant as the text above, since a date without a time is
  // read as UTC.
  expect(normalizeDateFields('receipts', record)).toEqual({
    ...record,
    createdAt: new Date(5),
    billDate: new Date('2025-01-01'),
  });
  // Guards the caller's record, which must keep its number.
  expect(record.createdAt).toBe(5);
});
