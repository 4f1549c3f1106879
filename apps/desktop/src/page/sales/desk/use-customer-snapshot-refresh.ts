import { useEffect, useLayoutEffect, useRef } from 'react';
import { type PartnerEntry, readPartnerEntry } from '../../bills/index.ts';
import { useStore } from '../../state/index.ts';
import { isListed } from './customers.ts';
import type { SalesDesk } from './desk.ts';

/** Keeps current what a bill knows of its customer, as far as he isn't at hand. */
export function useCustomerSnapshotRefresh(
  desk: SalesDesk,
  customer: PartnerEntry | null | undefined,
  canSearch: boolean,
  onFound: (customer: PartnerEntry) => void,
): void {
  const timestamp = useStore(desk.till, (till) => till.timestamp);
  const { customers, adminCustomers } = useStore(desk.counter);
  const latest = useRef({ customer, onFound });
  useLayoutEffect(() => {
    latest.current = { customer, onFound };
  });
  const id = customer?.id;

  // biome-ignore lint/correctness/useExhaustiveDependencies: new lists and a later synchronisation are the sign.
  useEffect(() => {
    const { customer } = latest.current;
    if (!canSearch || !customer || isListed(desk.counter.get(), customer.id)) return;
    let isCurrent = true;
    readPartnerEntry('customer', customer.id).then(
      (found) => {
        if (isCurrent && found) latest.current.onFound(found);
      },
      // What the bill knows already does as well.
      () => undefined,
    );
    return () => {
      isCurrent = false;
    };
  }, [desk, canSearch, id, timestamp, customers, adminCustomers]);
}
