import { useEffect, useLayoutEffect, useRef } from 'react';
import { type PartnerEntry, readPartnerEntry } from '../../bills/index.ts';
import { useStore } from '../../state/index.ts';
import { isListed } from './customers.ts';
import type { SalesDesk } from './desk.ts';

/** Keeps the data of a bill's customer current, when the lists at hand lack this customer. */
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
      // Without an answer the bill keeps the customer's data that it has.
      () => undefined,
    );
    return () => {
      isCurrent = false;
    };
  }, [desk, canSearch, id, timestamp, customers, adminCustomers]);
}
