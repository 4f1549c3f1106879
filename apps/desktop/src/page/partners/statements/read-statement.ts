import type { PartnerRef, PartnerStatementView } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import { givenDays, type Replaced, type ReportDays } from './partner-report.ts';

/** More than a window shows: the rest of a long statement is read when somebody comes to it. */
const FIRST_FLOWS = 30;
const OLDER_FLOWS = 100;

/** Reads the newest events, or as many again as were there: whoever has scrolled far down stays there. */
export async function readStatement(
  { partnerType, partnerId }: PartnerRef,
  days: ReportDays,
  { shown, isWanted }: Replaced<PartnerStatementView>,
): Promise<PartnerStatementView> {
  const options = { ...givenDays(days), limit: FIRST_FLOWS };
  let statement = await account.readPartnerStatement(partnerType, partnerId, options);
  while (shown && statement.hasMore && statement.flows.length < shown.flows.length && isWanted()) {
    statement = await readOlderFlows(statement);
  }
  return statement;
}

/** The sums stay those of the events that were read first. */
export async function readOlderFlows(statement: PartnerStatementView): Promise<PartnerStatementView> {
  const { partnerType, partnerId, flows, hasMore: _, ...others } = statement;
  const last = flows.at(-1);
  const { flows: older, hasMore } = await account.readPartnerStatement(partnerType, partnerId, {
    ...givenDays(statement),
    ...(last && { after: { id: last.id, occurredAt: last.occurredAt } }),
    limit: OLDER_FLOWS,
  });
  return { ...others, partnerType, partnerId, flows: [...flows, ...older], ...(hasMore && { hasMore }) };
}
