/*
 * Looks up the account and phone to use for a ticket's customer. The walk-in customer is
 * recognised by phone, and then both values are withheld.
 */
import { type Database, eq } from '@marwinto/object-store';
import { isWalkInCustomerPhone } from '@marwinto/shared/finance';
import { findGivenPhone } from '@marwinto/shared/text';
import { Customer, findOptionalById } from '../../database/index.ts';

export interface TicketCustomer {
  /** Undefined for the walk-in customer: he has no account, and his phone number may be a stranger's. */
  readonly accountId: string | undefined;
  readonly phone: string | undefined;
}

export function findTicketCustomer(
  database: Database,
  tenantId: string,
  customerId: string | null,
): TicketCustomer {
  const customer = findOptionalById(
    database.collection(Customer),
    customerId ?? '',
    eq('tenant_id', tenantId),
    eq('is_deleted', false),
  );
  const phone = findGivenPhone(customer);
  if (isWalkInCustomerPhone(phone)) return { accountId: undefined, phone: undefined };
  // The id comes from the argument and not from the row, so it is kept even if the lookup found no
  // undeleted customer. A null or empty id becomes undefined.
  return { accountId: customerId || undefined, phone };
}
