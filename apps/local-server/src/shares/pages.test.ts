/*
 * Checks what a customer can read on a shared document or statement. The pages are built from
 * plain objects without a server, then reduced to the text of their table rows. The amounts are
 * chosen so that the goods and the effect on the account differ, and the page has to explain the
 * gap.
 */
import type { CustomerStatementSnapshot } from '@marwinto/shared/server-api';
import { expect, it } from 'vitest';
import type { StatementDocument } from './documents.ts';
import { documentPage, statementPage } from './pages.ts';

/**
 * The colour and size of goods that come in only one. The expected rows leave both out.
 */
const LINE = { colorName: '均色', sizeName: '均码', isPackPrice: false, packRatio: null, packUnitName: null };
/**
 * The goods are worth 100 + 57.6 + 30 = 187.6. The socks are stored by the piece but sold in packs
 * of 12, so 24 × 2.4 must read as 2 × 28.80.
 */
const SALE: StatementDocument = {
  id: 'sale',
  eventType: 'sales_order',
  eventNo: 'SO-1',
  eventDate: '2026-12-24',
  title: '销售单 SO-1',
  description: '',
  arDelta: 0,
  lines: [
    {
      ...LINE,
      productCode: '大衣',
      colorName: '焦糖色',
      sizeName: 'M',
      quantity: 1,
      unitPrice: 100,
      amount: 100,
    },
    {
      ...LINE,
      productCode: '袜子',
      quantity: 24,
      unitPrice: 2.4,
      amount: 57.6,
      isPackPrice: true,
      packRatio: 12,
      packUnitName: '打',
    },
    { ...LINE, productCode: '棉布', quantity: 1.5, unitPrice: 20, amount: 30, packUnitName: 'm' },
  ],
};

/** The rows of its tables, as a customer reads them. */
function read(page: string): string[] {
  // What stands before the first row is dropped. In each piece everything after the row's end goes
  // too, across line breaks, and each run of tags becomes one space.
  const rows = page.split('<tr>').slice(1);
  return rows.map((row) =>
    row
      .replace(/<\/tr>.*/s, '')
      .replaceAll(/(<[^>]+>)+/g, ' ')
      .trim(),
  );
}

it('a customer finds his goods as he bought them, and figures that add up', () => {
  // Goods for 187.6 raise the account by only 180, so a discount of 7.60 has to appear.
  const accountImpact = { label: '账款增加', amount: 180, direction: 'increase' } as const;
  expect(read(documentPage({ ...SALE, accountImpact }))).toEqual([
    '大衣 焦糖色 M 1 × ¥100.00 ¥100.00',
    '袜子 2 打 × ¥28.80 ¥57.60',
    '棉布 1.5 m × ¥20/m ¥30.00',
    '优惠 -¥7.60',
    '账款增加 ¥180.00',
  ]);
});

it('what a customer brings back is taken off what he takes for it', () => {
  const [coat, socks] = SALE.lines ?? [];
  // Narrows the types, as `lines` may be missing and an index may find nothing.
  if (!coat || !socks) throw new Error('There is nothing to exchange');
  const lines = [{ ...coat, side: 'return' } as const, { ...socks, side: 'out' } as const];
  const exchange = { ...SALE, eventType: 'sales_exchange', lines } as const;
  // The goods come to 57.6 - 100 = -42.4, but the account falls by 45. The missing 2.60 is shown
  // as a discount.
  const accountImpact = { label: '账款减少', amount: 45, direction: 'decrease' } as const;
  expect(read(documentPage({ ...exchange, accountImpact }))).toEqual([
    '大衣 焦糖色 M 退 1 × ¥100.00 -¥100.00',
    '袜子 2 打 × ¥28.80 ¥57.60',
    '优惠 -¥2.60',
    '账款减少 ¥45.00',
  ]);
});

it('a customer sees what his stored value has paid, and what is left of it', () => {
  // Stored value pays the whole 187.6, which leaves 1000 - 187.6 = 812.4. The ordinary balances
  // stay at zero.
  const statement: CustomerStatementSnapshot = {
    schemaVersion: 1,
    meta: {
      customerName: '李小美',
      shopName: '总店',
      periodStart: '2026-12-01',
      periodEnd: '2026-12-24',
      generatedAt: '2026-12-24T03:00:00.000Z',
    },
    balances: { openingBalance: 0, periodIncrease: 0, periodDecrease: 0, closingBalance: 0 },
    storedValueSummary: {
      openingBalance: 0,
      periodIncrease: 1000,
      periodDecrease: 187.6,
      closingBalance: 812.4,
    },
    sections: [],
    documents: [{ ...SALE, balanceSettled: 187.6, storedValueDelta: -187.6 }],
  };
  const rows = read(statementPage(statement));
  expect(rows).toContain('期末储值余额 ¥812.40');
  expect(rows.at(-1)).toBe('储值支付 ¥187.60');
  // The payment covers the goods exactly, so no gap may be passed off as a discount.
  expect(rows.join()).not.toContain('优惠');
});
