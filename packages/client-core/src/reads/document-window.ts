import type { ListOptions } from '@marwinto/shared/bridge';
import {
  type InclusiveDayRange,
  isValidBusinessCalendarDay,
  localDayRangeFromIso,
} from '@marwinto/shared/calendar';
import { ValidationError } from '../database/index.ts';
import { DOCUMENT_LIST_PAGE_SIZE } from './documents.ts';

/** The lists of the desk check everything that they take from the page. */

const ISO_DAY_RE = /^\d{4}-\d{2}-\d{2}$/;
const MAX_PAGE_SIZE = 200;

export function parseValidIsoDay(day: string): string {
  const text = day.trim();
  if (!ISO_DAY_RE.test(text)) throw new ValidationError('日期格式无效');
  if (!isValidBusinessCalendarDay(text)) throw new ValidationError('日期无效');
  return text;
}

/** From the first moment of the start day to the last of the end day. A blank day leaves its end open. */
export function resolveAdminDayRange(startDay = '', endDay = ''): Partial<InclusiveDayRange> {
  const start = startDay.trim() && parseValidIsoDay(startDay);
  const end = endDay.trim() && parseValidIsoDay(endDay);
  if (start && end && start > end) throw new ValidationError('开始日期不能晚于结束日期');
  const { startDate, endDate } = localDayRangeFromIso(start || end, end || start);
  return { ...(start && { startDate }), ...(end && { endDate }) };
}

export function resolveAdminListWindow(
  { offset, limit }: Pick<ListOptions, 'offset' | 'limit'> = {},
  defaultLimit = DOCUMENT_LIST_PAGE_SIZE,
): { readonly offset: number; readonly limit: number } {
  return {
    offset: Math.max(0, wholePart(offset) ?? 0),
    limit: Math.min(MAX_PAGE_SIZE, Math.max(1, wholePart(limit) ?? defaultLimit)),
  };
}

function wholePart(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? Math.trunc(value) : undefined;
}
