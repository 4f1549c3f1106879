import type { CatalogView } from '@marwinto/shared/bridge';
import {
  type PartnerEntry,
  partnerEntryOf,
  partnerEntryOfQuickCustomer,
} from '../../controls/partner-picker/index.ts';

type CustomerLists = Pick<CatalogView, 'customers' | 'adminCustomers'>;

const listed = new WeakMap<CustomerLists, readonly PartnerEntry[]>();

/** The customers that the view knows; the archive's records tell their debt. */
export function customersOf(view: CustomerLists): readonly PartnerEntry[] {
  const found = listed.get(view) ?? mergeCustomers(view);
  listed.set(view, found);
  return found;
}

function mergeCustomers({ customers, adminCustomers = [] }: CustomerLists): readonly PartnerEntry[] {
  const known = new Map(customers.map((customer) => [customer.id, partnerEntryOfQuickCustomer(customer)]));
  for (const customer of adminCustomers) {
    known.set(customer.id, { ...known.get(customer.id), ...partnerEntryOf(customer) });
  }
  return [...known.values()];
}

/** Whom a bill is for: the chosen customer with what the view knows of him by now, else the walk-in customer. */
export function effectiveCustomer(
  view: CustomerLists,
  chosen: PartnerEntry | null,
): PartnerEntry | undefined {
  const customers = customersOf(view);
  if (!chosen) return customers.find((customer) => customer.isDefaultWalkIn);
  const current = customers.find((customer) => customer.id === chosen.id);
  return current ? { ...chosen, ...current } : chosen;
}

export function isListed(view: CustomerLists, customerId: string): boolean {
  const { customers, adminCustomers = [] } = view;
  return [...customers, ...adminCustomers].some((customer) => customer.id === customerId);
}
