import { useEffect, useEffectEvent, useState } from 'react';
import { formatDesktopFriendlyError } from '../../controls/index.ts';

export interface BillsAnswer<Bill> {
  readonly bills?: readonly Bill[];
  readonly error?: string;
}

/** Reads the bills behind a figure, and again when the figure has changed. */
export function useBills<Bill>(
  figure: string,
  read: () => Promise<readonly Bill[]>,
  failure: string,
): BillsAnswer<Bill> {
  const [answer, setAnswer] = useState<BillsAnswer<Bill>>({});
  const ask = useEffectEvent(read);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another figure is made of other bills.
  useEffect(() => {
    let isCurrent = true;
    ask().then(
      (bills) => isCurrent && setAnswer({ bills }),
      (cause) => isCurrent && setAnswer({ error: formatDesktopFriendlyError(cause, failure) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [figure, failure]);
  return answer;
}
