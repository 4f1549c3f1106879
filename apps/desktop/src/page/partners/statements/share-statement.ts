import type { PartnerStatementView } from '@marwinto/shared/bridge';
import { type Reporters, shareCustomerStatementLink } from '../../controls/index.ts';

/** For the days of the statement that is shown, whatever its fields say by now. */
export async function shareStatement(
  { setBusy, setError, setStatus }: Reporters,
  { partnerId, partnerName, startDay = '', endDay = '' }: PartnerStatementView,
): Promise<void> {
  await shareCustomerStatementLink({
    ...{ setBusy, setError, setStatus, startDay, endDay },
    customerId: partnerId,
    customerName: partnerName,
  });
}
