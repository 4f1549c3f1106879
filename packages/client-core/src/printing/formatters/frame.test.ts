/*
 * Checks the header and footer of tickets through the public receipt and payment formatters
 * instead of their internal functions. Some cases render the commands to text and compare lines,
 * others compare just the sequence of command types. Shared fixtures hold fixed dates, and two
 * helpers merge the overrides of a case into them.
 */
import type { PrintTemplateContent } from '@marwinto/shared/server-api';
import { describe, expect, it } from 'vitest';
import type { PrintCommand } from '../commands.ts';
import { renderPrintCommandsToText } from '../plain-text.ts';
import type { FormatterContext } from './context.ts';
import {
  PaymentFormatter,
  type PaymentPrintOptions,
  ReceiptFormatter,
  type ReceiptPrintOptions,
} from './index.ts';
import { wrapDeletedPartnerText } from './partner-name.ts';

const context: FormatterContext = {
  shopName: '一号店',
  printerName: 'Desktop',
  printTime: new Date(2026, 0, 2, 8),
};
const document = { billNo: 'X-1', billDate: new Date(2026, 0, 1), amount: 5 };

function receipt(
  known: Partial<FormatterContext>,
  template: Partial<PrintTemplateContent> = {},
  options: Partial<ReceiptPrintOptions> = {},
): PrintCommand[] {
  // Later spreads win, so a case names just the fields it is about.
  return new ReceiptFormatter().format({ ...context, ...known }, { ...document, ...options }, template);
}

/**
 * The supplier's name is empty unless a case sets it, which brings out the placeholder for an
 * unknown supplier.
 */
const payment = (medium: FormatterContext['medium'], options: Partial<PaymentPrintOptions>) =>
  new PaymentFormatter().format({ ...context, medium }, { ...document, supplierName: '', ...options });

describe('what frames a ticket', () => {
  const header = { showShopName: true, showCustomerInfo: true, showSalesperson: true, showOperator: true };

  it('names whom the template asks for', () => {
    const known = { customerName: '张三', customerPhone: '138', salesperson: '李', operatorName: '王' };
    // Skips the shop name, the title, the blank line and the rule, then keeps five lines. Runs of
    // blanks shrink to one, so the expectations don't depend on column padding.
    const linesOf = (paperSize: '58mm' | '80mm', showCustomerPhone?: boolean) =>
      renderPrintCommandsToText(receipt({ ...known, showCustomerPhone }, { paperSize, header }), 48)
        .split('\n')
        .slice(4, 9)
        .map((line) => line.replace(/ +/g, ' '));
    const wide = [
      '单号: X-1',
      '客户: 张三 日期: 2026/01/01 00:00',
      '联系方式: 138',
      '业务员: 李',
      '经办人: 王',
    ];
    expect(linesOf('80mm', true)).toEqual(wide);
    // Without a setting the phone is left out here, because customer and date share a line on wide
    // paper.
    expect(linesOf('80mm')).not.toContain('联系方式: 138');
    // On narrow paper the customer has a separate line and the phone shows by default. That makes
    // six lines of details, so the operator falls outside the slice of five.
    expect(linesOf('58mm')).toEqual([
      '单号: X-1',
      '日期: 2026/01/01 00:00',
      '客户: 张三',
      '联系方式: 138',
      '业务员: 李',
    ]);
    expect(linesOf('58mm', false)).not.toContain('联系方式: 138');
  });

  it('ends thermal paper with codes to scan, and a page with room to sign', () => {
    const qrCodes = { wechatQrPayload: 'w', paymentQrPayload: 'p' };
    const typesOf = (commands: readonly PrintCommand[]) => commands.map(({ type }) => type).join(' ');
    // The repeated text group stands for the wrapped brand text, whose number of lines depends on
    // the paper width.
    expect(typesOf(receipt(qrCodes, { paperSize: '58mm' }))).toMatch(
      /text qrcode text qrcode (text )+feed cut$/,
    );
    expect(typesOf(receipt(qrCodes, { paperSize: '80mm' }))).toMatch(/text qrcode-row (text )+feed cut$/);
    const page = receipt({ ...qrCodes, medium: 'print-dm' });
    // The QR payloads are passed here too, to prove that a dot-matrix page ignores them.
    expect(typesOf(page)).toMatch(/line table-row feed table-row cut$/);
    expect(page.filter((command) => command.type === 'line' && !command.solid)).toEqual([]);
  });

  it('keeps the mark of a deleted partner whole', () => {
    const deleted = { supplierName: '杭州四季青服装批发', partnerDeleted: true };
    expect(renderPrintCommandsToText(payment('print-58', deleted))).toContain(
      '供应商: 杭州四季青服装批发\n(已删除)',
    );
    expect(renderPrintCommandsToText(payment('print-dm', { partnerDeleted: true }), 100)).toContain(
      '供应商: 未知供应商 (已删除)',
    );
    // The five characters fill all 10 columns, so the blank before the mark becomes a line break.
    expect(wrapDeletedPartnerText('一二三四五 (已删除)', 10)).toBe('一二三四五\n(已删除)');
  });
});
