import type { PartnerStatementView } from '@marwinto/shared/bridge';
import { formatDate } from '@marwinto/shared/calendar';
import { type Reporters, shareCustomerStatementLink } from '../../controls/index.ts';

/**
 * Shares the statement for the days that are shown, whatever the fields say by now. One that covers all years begins
 * with the first event.
 */
export async function shareStatement(
  { setBusy, setError, setStatus }: Reporters,
  { partnerId, partnerName, startDay, endDay = '', firstEventAt }: PartnerStatementView,
): Promise<void> {
  await shareCustomerStatementLink({
    setBusy,
    setError,
    setStatus,
    endDay,
    startDay: startDay ?? (firstEventAt === undefined ? '' : formatDate(firstEventAt)),
    customerId: partnerId,
    customerName: partnerName,
  });
}
