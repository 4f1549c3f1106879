import type { CounterLists, CustomerPoints } from '@marwinto/shared/bridge';
import {
  type BillModel,
  type PartnerEntry,
  type PartnerQuotes,
  partnerEntryOf,
  partnerEntryOfQuickCustomer,
} from '../../bills/index.ts';

type CustomerLists = Pick<CounterLists, 'customers' | 'adminCustomers'>;

const listed = new WeakMap<CustomerLists, readonly PartnerEntry[]>();

/** The customers at hand; the archive's records tell their debt. */
export function customersOf(lists: CustomerLists): readonly PartnerEntry[] {
  const found = listed.get(lists) ?? mergeCustomers(lists);
  listed.set(lists, found);
  return found;
}

function mergeCustomers({ customers, adminCustomers = [] }: CustomerLists): readonly PartnerEntry[] {
  const known = new Map(customers.map((customer) => [customer.id, partnerEntryOfQuickCustomer(customer)]));
  for (const customer of adminCustomers) {
    known.set(customer.id, { ...known.get(customer.id), ...partnerEntryOf(customer) });
  }
  return [...known.values()];
}

/** The customer of a bill: the chosen one with the latest known data, else the walk-in customer. */
export function effectiveCustomer(
  lists: CustomerLists,
  chosen: PartnerEntry | null,
): PartnerEntry | undefined {
  const customers = customersOf(lists);
  if (!chosen) return customers.find((customer) => customer.isDefaultWalkIn);
  const current = customers.find((customer) => customer.id === chosen.id);
  return current ? { ...chosen, ...current } : chosen;
}

interface CustomerForm {
  readonly isEmpty: boolean;
  readonly bills: readonly BillModel[];
  readonly quotes: PartnerQuotes;
  readonly store: {
    get(): { readonly customer: PartnerEntry | null };
    set(change: { readonly customer: null; readonly customerPoints: CustomerPoints | null }): void;
  };
}

/** Takes the customer of a booked bill off what was taken since, unless another one has been chosen for it. */
export function letGo(form: CustomerForm, customerId: string | undefined): void {
  const { customer } = form.store.get();
  if (form.isEmpty || !customer || customer.id !== customerId) return;
  form.store.set({ customer: null, customerPoints: null });
  void form.quotes.refreshQuotesForCustomer(form.bills);
}

export function isListed(lists: CustomerLists, customerId: string): boolean {
  const { customers, adminCustomers = [] } = lists;
  return [...customers, ...adminCustomers].some((customer) => customer.id === customerId);
}
