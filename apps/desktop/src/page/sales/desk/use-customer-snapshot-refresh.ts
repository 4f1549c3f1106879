import { useEffect } from 'react';
import { account } from '../../account.ts';
import { type PartnerEntry, partnerEntryOf } from '../../controls/partner-picker/index.ts';
import { type Store, useStore } from '../../state/index.ts';
import { isListed } from './customers.ts';
import type { Desk } from './desk.ts';

interface CustomerForm {
  readonly customer: PartnerEntry | null;
}

/** Keeps what a bill knows of its customer current, as far as the view doesn't list him. */
export function useCustomerSnapshotRefresh<Form extends CustomerForm>(
  desk: Desk,
  form: Store<Form>,
  canSearch: boolean,
): void {
  const { timestamp, customers, adminCustomers } = useStore(desk.store, ({ view }) => view);
  const id = useStore(form, ({ customer }) => customer?.id);

  // biome-ignore lint/correctness/useExhaustiveDependencies: new lists and a later synchronisation are the sign.
  useEffect(() => {
    const { customer } = form.get();
    if (!canSearch || !customer || isListed(desk.view, customer.id)) return;
    let isCurrent = true;
    account.searchPartners('customer', customer.name, { limit: 50 }).then(
      ({ partners }) => {
        const found = partners.find((partner) => partner.id === customer.id);
        if (isCurrent && found) form.set({ customer: partnerEntryOf(found) } as Partial<Form>);
      },
      // What the bill knows already does as well.
      () => undefined,
    );
    return () => {
      isCurrent = false;
    };
  }, [desk, form, canSearch, id, timestamp, customers, adminCustomers]);
}
