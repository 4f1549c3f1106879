import type { AdminPartnerItem, QuickCustomer } from '@marwinto/shared/bridge';
import { unformatPhoneNumber } from '@marwinto/shared/text';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { account } from '../../account.ts';

/** A customer or supplier as a bill knows it. */
export interface PartnerEntry {
  readonly id: string;
  readonly name: string;
  readonly phone?: string;
  /** The partner may have a phone number that the user isn't shown. */
  readonly isPhoneHidden?: boolean;
  /** Positive: the customer owes the shop. Absent while it isn't known. */
  readonly balance?: number;
  readonly storedValueBalance?: number;
  readonly isDefaultWalkIn: boolean;
}

export function partnerEntryOf(partner: AdminPartnerItem): PartnerEntry {
  const { id, name, phone, isPhoneHidden, balance, storedValueBalance, isDefaultWalkIn } = partner;
  return {
    id,
    name,
    ...(phone && { phone }),
    isPhoneHidden: isPhoneHidden === true,
    balance,
    ...(storedValueBalance !== undefined && { storedValueBalance }),
    isDefaultWalkIn,
  };
}

/** Reads the partner with his present name and balance. */
export async function readPartnerEntry(
  partnerType: PartnerType,
  id: string,
): Promise<PartnerEntry | undefined> {
  const [partner] = (await account.searchPartners(partnerType, '', { ids: [id] })).partners;
  return partner && partnerEntryOf(partner);
}

export function partnerEntryOfQuickCustomer(customer: QuickCustomer): PartnerEntry {
  const { id, label, isDefaultWalkIn = false, storedValueBalance } = customer;
  return {
    id,
    name: label,
    isPhoneHidden: !isDefaultWalkIn,
    isDefaultWalkIn,
    ...(storedValueBalance !== undefined && { storedValueBalance }),
  };
}

export function findPartners(partners: readonly PartnerEntry[], query: string): readonly PartnerEntry[] {
  const wanted = query.toLowerCase();
  const number = unformatPhoneNumber(query);
  return partners.filter(
    ({ name, phone }) =>
      name.toLowerCase().includes(wanted) || (phone && unformatPhoneNumber(phone).includes(number)),
  );
}
