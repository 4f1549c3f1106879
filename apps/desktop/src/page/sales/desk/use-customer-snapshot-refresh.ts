import { useEffect } from 'react';
import { account } from '../../account.ts';
import { type PartnerEntry, partnerEntryOf } from '../../bills/index.ts';
import { type Store, useStore } from '../../state/index.ts';
import { isListed } from './customers.ts';
import type { SalesDesk } from './desk.ts';

interface CustomerForm {
  readonly customer: PartnerEntry | null;
}

/** Keeps what a bill knows of its customer current, as far as he isn't at hand. */
export function useCustomerSnapshotRefresh<Form extends CustomerForm>(
  desk: SalesDesk,
  form: Store<Form>,
  canSearch: boolean,
): void {
  const timestamp = useStore(desk.till, (till) => till.timestamp);
  const { customers, adminCustomers } = useStore(desk.counter);
  const id = useStore(form, ({ customer }) => customer?.id);

  // biome-ignore lint/correctness/useExhaustiveDependencies: new lists and a later synchronisation are the sign.
  useEffect(() => {
    const { customer } = form.get();
    if (!canSearch || !customer || isListed(desk.counter.get(), customer.id)) return;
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
