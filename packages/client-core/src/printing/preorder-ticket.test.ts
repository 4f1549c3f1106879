/*
 * Checks the text of a rendered preorder ticket from end to end, without looking at the print
 * commands behind it. The shared preorder has no settlement of its own, so the tests that need a
 * discount or a payment spread one over a copy. Layout padding is either collapsed or matched
 * loosely, so that the assertions depend on content and order.
 */
import type { PreorderDetail } from '@marwinto/shared/bridge';
import { describe, expect, it } from 'vitest';
import { renderPreorderTicket } from './preorder-ticket.ts';

const line = {
  productBusinessId: 'p',
  skuBusinessId: 's',
  productCode: 'A1',
  specMode: 'single' as const,
  colorName: '均色',
  sizeName: '均码',
  specLabel: '默认规格',
  unitPrice: 50,
  quantity: 2,
  amount: 100,
  isPackPrice: false,
  packRatio: null,
  packUnitName: null,
};
/**
 * The second item has a blank code and a label with one real word in it, so it exercises both
 * fallbacks: the generic product name and the printed label.
 */
const preorder: PreorderDetail = {
  requestId: 'a0000000-0000-4000-8000-0000000000ab',
  source: 'manual',
  submittedAt: '2026-01-01T09:30:00+08:00',
  detail: {
    status: 'submitted',
    customerName: '张三',
    items: [line, { ...line, productCode: ' ', specLabel: '默认规格/加长' }],
    summary: { itemCount: 2, totalQuantity: 4, totalAmount: 200 },
  },
};

describe('the ticket of a preorder', () => {
  it('says what to pack and what to expect', () => {
    const settlement = { discount: 20, paidAmount: 30, paymentMethod: 'cash' } as const;
    const { title, ticket } = renderPreorderTicket({ ...preorder, settlement }, { paperWidthMm: 58 });
    expect(title).toBe('预订单');
    const lines = ticket.split('\n').map((text) => text.trim().replace(/ +/g, ' '));
    // Ruler lines of dashes or equals signs are dropped before counting, then the first two lines
    // are skipped and the next 13 compared. An added header line would shift this window.
    expect(lines.filter((text) => !/^[-=]+$/.test(text)).slice(2, 15)).toEqual([
      '单号: YD-000000AB',
      expect.stringContaining('日期: '),
      '客户: 张三',
      '商品 数量 单价 小计',
      'A1 2 50 ￥100',
      '商品 2 50 ￥100',
      '默认规格/加长',
      '小计: ￥200',
      '优惠: -￥20',
      '合计: ￥180',
      '预计实收: ￥30',
      '备注:',
      expect.stringContaining('打印时间'),
    ]);
  });

  it.each([{ paperWidthMm: 58 }, { paperWidthMm: 80 }, { deviceKind: 'escp2' }] as const)(
    'says on %o for whom the goods are',
    (printContext) => {
      expect(renderPreorderTicket(preorder, printContext).ticket).toContain('客户: 张三');
    },
  );

  // A discount of 300 on a total of 200 would give -100, which must print as 0. The null payment
  // must print as 0 too.
  it('never comes to less than nothing', () => {
    const settlement = { discount: 300, paidAmount: null, paymentMethod: 'cash' } as const;
    const { ticket } = renderPreorderTicket({ ...preorder, settlement }, { deviceKind: 'escp2' });
    expect(ticket).toMatch(/合计: +￥0\n预计实收: +￥0\n/);
  });
});
