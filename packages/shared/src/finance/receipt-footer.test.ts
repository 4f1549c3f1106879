import { describe, expect, it } from 'vitest';
import {
  buildSalesReceiptFooterContact,
  formatSalesReceiptFooterPhoneLine,
  parseSalesReceiptFooterContact,
} from './receipt-footer.ts';

const MOBILE = '13812345678';

describe('the contact of a shop', () => {
  it.each([
    [`一德路1号\n电话:${MOBILE}`, '一德路1号', MOBILE],
    [`一德路1号 电话： ${MOBILE} ， 020-81234567`, '一德路1号', `${MOBILE}，020-81234567`],
    [`一德路1号 ${MOBILE}`, '一德路1号', MOBILE],
    ['一德路三号 幺三八一二三四五六七八', '一德路三号', MOBILE],
    ['电话：幺三八一二三四五六七八', '', MOBILE],
    ['一德路三号二楼', '一德路三号二楼', ''],
    [`电话:${MOBILE} 81234567`, `电话:${MOBILE}`, '81234567'],
    ['一德路,8123456', '一德路', '8123456'],
    [`+86 ${MOBILE}`, '+86', MOBILE],
    ['一德路 020-81234567-801', '一德路 020-81234567-801', ''],
    ['一德路 812345', '一德路 812345', ''],
    ['一德路 8123456781234567', '一德路 8123456781234567', ''],
    ['一德路 １３８１２３４５６７８', '一德路 １３８１２３４５６７８', ''],
    [`电话:电话:${MOBILE}`, '电话:', MOBILE],
    ['电话:电话:幺三八一二三四五六七八', '', MOBILE],
    [`甲\n\n乙 电话:${MOBILE}`, '甲\n乙', MOBILE],
    [`甲\n\n乙\n${MOBILE}`, '甲\n\n乙', MOBILE],
    ['  ', '', ''],
    [undefined, '', ''],
  ])('%j is split', (contact, address, phone) => {
    expect(parseSalesReceiptFooterContact(contact)).toEqual({ address, phone });
  });

  it.each([
    ['一德路1号', MOBILE, `一德路1号\n电话:${MOBILE}`],
    [' 甲\n乙 电话： ', '', '甲\n乙'],
    ['', `电话： ${MOBILE}`, `电话:${MOBILE}`],
    ['', '', ''],
  ])('%j and %j are put together', (address, phone, contact) => {
    expect(buildSalesReceiptFooterContact(address, phone)).toBe(contact);
  });

  it('is split back into what it was made of', () => {
    const parts = { address: '一德路1号\n三楼', phone: `${MOBILE}、020-81234567` };
    const contact = buildSalesReceiptFooterContact(parts.address, parts.phone);
    expect(parseSalesReceiptFooterContact(contact)).toEqual(parts);
  });

  it('has one label before its phone', () => {
    expect(formatSalesReceiptFooterPhoneLine(` 电话: 电话：${MOBILE}`)).toBe(`电话:${MOBILE}`);
    expect(formatSalesReceiptFooterPhoneLine('')).toBe('');
  });

  it('is split at once even when it is long and hopeless', () => {
    const hopeless = `${'电话: , '.repeat(2000)}${' '.repeat(2000)}x`;
    const started = performance.now();
    expect(parseSalesReceiptFooterContact(hopeless).phone).toBe('');
    expect(performance.now() - started).toBeLessThan(1000);
  });
});
