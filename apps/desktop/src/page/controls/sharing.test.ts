import type { AccountBridge } from '@marwinto/shared/bridge';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { connectScene } from '../testing/show-scene.tsx';
import {
  copyDesktopText,
  printDesktopDocument,
  shareCustomerStatementLink,
  shareDocumentTicketLink,
} from './sharing.ts';

const writeText = vi.fn();
let reports: unknown[];
const reporters = {
  setBusy: (isBusy: boolean) => void reports.push(isBusy),
  setError: (message: string) => void reports.push(`error ${message}`),
  setStatus: (message: string) => void reports.push(`status ${message}`),
};

const offer = (answers: Partial<AccountBridge>) => connectScene({ render: () => null, answers });

beforeEach(() => {
  reports = [];
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  writeText.mockReset();
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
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
  const link = { id: 's', token: 't', shareUrl: 'https://a.cn/1', expiresAt: '' };

  it.each([
    ['', ' ', '2026-01-31', '2026-03-01'],
    ['', '2026-02-10', '2026-01-12', '2026-02-10'],
    ['2026-02-01', '', '2026-02-01', '2026-03-01'],
  ])('asked for from "%s" to "%s" covers %s to %s', async (startDay, endDay, periodStart, periodEnd) => {
    vi.useFakeTimers({ now: new Date(2026, 2, 1, 12) });
    const { calls } = offer({
      copyText: async () => true,
      createCustomerStatementShareLink: async () => link,
    });
    await shareCustomerStatementLink({
      ...reporters,
      customerId: 'c',
      customerName: '晨光',
      startDay,
      endDay,
    });
    expect(calls[0]?.args).toEqual([{ customerId: 'c', periodStart, periodEnd }]);
    expect(reports).toEqual([
      true,
      'error ',
      'status ',
      'status 晨光对账单链接已复制：https://a.cn/1',
      false,
    ]);
  });
});

it('a link that cannot be copied is shown, and a failure is told', async () => {
  const request = { ...reporters, table: 'sales_orders', billNo: 'SO-1' } as const;
  writeText.mockRejectedValue(new Error('denied'));
  offer({
    copyText: async () => false,
    createDocumentTicketShareLink: async () => ({ token: 't', path: '/t/1', expiresAt: '' }),
  });
  await shareDocumentTicketLink(request);
  expect(reports.slice(-2)).toEqual(['status 电子小票路径：/t/1', false]);
  offer({ createDocumentTicketShareLink: () => Promise.reject(new Error('生成电子小票链接需要联网')) });
  await shareDocumentTicketLink(request);
  expect(reports.slice(-2)).toEqual(['error 生成电子小票链接需要联网', false]);
});

it('a printed document is named by its title, else by its number', async () => {
  for (const title of ['费用单', '']) {
    offer({ printDocumentTicket: async () => ({ title }) });
    await printDesktopDocument({ ...reporters, docKind: 'expense', billNo: 'EXP-1' });
  }
  expect(reports.filter((report) => String(report).startsWith('status 已'))).toEqual([
    'status 已提交打印 费用单',
    'status 已提交打印 EXP-1',
  ]);
});
