import type { PartnerStatementView } from '@marwinto/shared/bridge';
import { formatDate } from '@marwinto/shared/calendar';
import { type Reporters, shareCustomerStatementLink } from '../../controls/index.ts';

/**
 * For the days of the statement that is shown, whatever its fields say by now. One that covers all years begins with the
 * first event.
 */
export async function shareStatement(
  { setBusy, setError, setStatus }: Reporters,
  { partnerId, partnerName, startDay, endDay = '', flows }: PartnerStatementView,
): Promise<void> {
  const oldest = flows.at(-1);
  await shareCustomerStatementLink({
    ...{ setBusy, setError, setStatus, endDay },
    startDay: startDay ?? (oldest ? formatDate(oldest.occurredAt) : ''),
    customerId: partnerId,
    customerName: partnerName,
  });
}
