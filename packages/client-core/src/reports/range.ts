import { matchesPermission } from '@marwinto/shared/access';
import type { CatalogScope, ReportRange } from '@marwinto/shared/bridge';
import { BUSINESS_CALENDAR_DAY_REGEX, localDayRangeFromIso } from '@marwinto/shared/calendar';

/** A period of one shop or, without one, of all. Both ends belong to it. */
export interface ReportScope {
  readonly tenantId: string;
  readonly shopId?: string | undefined;
  readonly startMs: number;
  readonly endMs: number;
}

export function parseReportRange(
  startDay: string,
  endDay: string,
): { readonly startMs: number; readonly endMs: number } {
  if (![startDay, endDay].every((day) => BUSINESS_CALENDAR_DAY_REGEX.test(day))) {
    throw new Error('报表日期格式无效');
  }
  const { startDate, endDate } = localDayRangeFromIso(startDay, endDay);
  if (startDate > endDate) throw new Error('开始日期不能晚于结束日期');
  return { startMs: startDate.getTime(), endMs: endDate.getTime() };
}

/** The shop of a report; undefined for all shops, which only a user with every permission sees in one report. */
export function resolveReportShopScope(
  { shopId, permissions }: Pick<CatalogScope, 'shopId' | 'permissions'>,
  allShops?: boolean,
): string | undefined {
  return allShops && matchesPermission(permissions, '*') ? undefined : shopId;
}

export function resolveReportScope(scope: CatalogScope, range: ReportRange): ReportScope {
  return {
    tenantId: scope.tenantId,
    shopId: resolveReportShopScope(scope, range.allShops),
    ...parseReportRange(range.startDay, range.endDay),
  };
}
