import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type AccountBridge, account } from '../account.ts';
import {
  copyDesktopText,
  printDesktopDocument,
  shareCustomerStatementLink,
  shareDocumentTicketLink,
} from './sharing.ts';

const original = { ...account };
const writeText = vi.fn();
let reports: unknown[];
const reporters = {
  setBusy: (isBusy: boolean) => void reports.push(isBusy),
  setError: (message: string) => void reports.push(`error ${message}`),
  setStatus: (message: string) => void reports.push(`status ${message}`),
};

const offer = (operations: Partial<AccountBridge>) => Object.assign(account, operations);

beforeEach(() => {
  reports = [];
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  writeText.mockReset();
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
  for (const name of Object.keys(account)) Reflect.deleteProperty(account, name);
  Object.assign(account, original);
});

it.each([
  ['the application', async () => true, undefined, true, 0],
  ['the page when the application cannot', async () => false, undefined, true, 1],
  ['the page when the application fails', () => Promise.reject(new Error()), undefined, true, 1],
  ['nobody', async () => false, new Error('denied'), false, 1],
])('text is copied by %s', async (_, copyText, refusal, expected, pageCalls) => {
  offer({ copyText });
  if (refusal) writeText.mockRejectedValue(refusal);
  expect(await copyDesktopText('单号')).toBe(expected);
  expect(writeText).toHaveBeenCalledTimes(pageCalls);
  expect(await copyDesktopText('')).toBe(false);
  expect(writeText).toHaveBeenCalledTimes(pageCalls);
});

describe('a customer statement', () => {
  const request = { ...reporters, customerId: 'c', customerName: '晨光', startDay: '', endDay: ' ' };

  it('covers today and the 29 days before, and its link is copied', async () => {
    vi.useFakeTimers({ now: new Date(2026, 2, 1, 12) });
    const createCustomerStatementShareLink = vi.fn(async () => ({ shareUrl: 'https://a.cn/1' }));
    offer({ copyText: async () => true, createCustomerStatementShareLink });
    await shareCustomerStatementLink(request);
    expect(createCustomerStatementShareLink).toHaveBeenCalledWith({
      customerId: 'c',
      periodStart: '2026-01-31',
      periodEnd: '2026-03-01',
    });
    expect(reports).toEqual([
      true,
      'error ',
      'status ',
      'status 晨光对账单链接已复制：https://a.cn/1',
      false,
    ]);
  });

  it('is not asked for where it is not offered', async () => {
    await shareCustomerStatementLink(request);
    expect(reports).toEqual([]);
  });
});

it('a link that cannot be copied is shown, and a failure is told', async () => {
  writeText.mockRejectedValue(new Error('denied'));
  offer({ copyText: async () => false, createDocumentTicketShareLink: async () => ({ path: '/t/1' }) });
  await shareDocumentTicketLink({ ...reporters, table: 'sales_exchanges', billNo: 'EX-1' });
  expect(reports.slice(-2)).toEqual(['status 电子小票路径：/t/1', false]);
  offer({ createDocumentTicketShareLink: () => Promise.reject(new Error('生成电子小票链接需要联网')) });
  await shareDocumentTicketLink({ ...reporters, table: 'sales_exchanges', billNo: 'EX-1' });
  expect(reports.slice(-2)).toEqual(['error 生成电子小票链接需要联网', false]);
});

it('a printed document is named by its title, else by its number', async () => {
  for (const ticket of [{ title: '费用单' }, {}]) {
    offer({ printDocumentTicket: async () => ticket });
    await printDesktopDocument({ ...reporters, docKind: 'expense', billNo: 'EXP-1' });
  }
  expect(reports.filter((report) => String(report).startsWith('status 已'))).toEqual([
    'status 已提交打印 费用单',
    'status 已提交打印 EXP-1',
  ]);
});
