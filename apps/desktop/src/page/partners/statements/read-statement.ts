import type { PartnerRef, PartnerStatementView } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import { givenDays, type Replaced, type ReportDays } from './partner-report.ts';

/** More events than a window shows. The rest of a long statement is read when the user comes to it. */
const FIRST_FLOWS = 30;
const OLDER_FLOWS = 100;

/** Reads the newest events, or as many as were shown, so that the user's place in a long list stays. */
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

/** Reads older events. The sums stay those of the first reading. */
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
