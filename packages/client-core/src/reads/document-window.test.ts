import { describe, expect, it } from 'vitest';
import { resolveAdminDayRange, resolveAdminListWindow } from './document-window.ts';

describe('the window of a list', () => {
  it('covers whole local days, open where no day is given', () => {
    expect(resolveAdminDayRange(' 2024-02-29 ', '2024-03-01')).toEqual({
      startDate: new Date(2024, 1, 29),
      endDate: new Date(2024, 2, 1, 23, 59, 59, 999),
    });
    expect(resolveAdminDayRange(undefined, '2024-03-01')).toEqual({
      endDate: new Date(2024, 2, 1, 23, 59, 59, 999),
    });
    expect(resolveAdminDayRange('', '  ')).toEqual({});
    expect(() => resolveAdminDayRange('2024-3-1')).toThrow('日期格式无效');
    expect(() => resolveAdminDayRange('2024-03-02', '2024-03-01')).toThrow('开始日期不能晚于结束日期');
    expect(() => resolveAdminDayRange('2024-01-01', '2023-02-29')).toThrow('日期无效');
  });

  it.each([
    [undefined, { offset: 0, limit: 50 }],
    [
      { offset: -5, limit: 0 },
      { offset: 0, limit: 1 },
    ],
    [
      { offset: 7.9, limit: 500 },
      { offset: 7, limit: 200 },
    ],
    [
      { offset: Number.NaN, limit: Number.POSITIVE_INFINITY },
      { offset: 0, limit: 50 },
    ],
  ])('of %o is %o', (options, window) => {
    expect(resolveAdminListWindow(options)).toEqual(window);
  });
});
