import { type Condition, eq, gte, lte } from '@marwinto/object-store';
import type { PartnerRef } from '@marwinto/shared/bridge';
import type { InclusiveDayRange } from '@marwinto/shared/calendar';
import type { DocumentScope } from '../reports/index.ts';

/** The business with one partner, in one shop or in all of them. Both ends belong to the period. */
export interface PartnerReportScope extends PartnerRef, Partial<InclusiveDayRange> {
  readonly tenantId: string;
  readonly shopId?: string;
}

type DatedRow<Column extends string> = { readonly shop_id: string | null } & {
  readonly [Name in Column]: number | null;
};

/** The conditions on a row's shop and date. */
export function periodConditions<Column extends string>(
  dateColumn: Column,
  { shopId, startDate, endDate }: Pick<PartnerReportScope, 'shopId' | 'startDate' | 'endDate'>,
): Condition<DatedRow<Column>>[] {
  return [
    ...(shopId ? [eq('shop_id', shopId)] : []),
    ...(startDate ? [gte(dateColumn, startDate.getTime())] : []),
    ...(endDate ? [lte(dateColumn, endDate.getTime())] : []),
  ] as Condition<DatedRow<Column>>[];
}

/** The partner's documents, as the reports know them. */
export function documentScopeOf({
  tenantId,
  shopId,
  partnerType,
  partnerId,
  startDate,
  endDate,
}: PartnerReportScope): DocumentScope {
  return {
    tenantId,
    shopId,
    startMs: startDate?.getTime(),
    endMs: endDate?.getTime(),
    ...(partnerType === 'customer' ? { customerId: partnerId } : { supplierId: partnerId }),
  };
}
