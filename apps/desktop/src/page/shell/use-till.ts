import type { TillState } from '@marwinto/shared/bridge';
import { useCallback, useEffect, useRef, useState } from 'react';
import { account, onAccountEvent } from '../account.ts';
import { Store, setDefaultUnit, type Till } from '../state/index.ts';

/** The till once it is known, and the way to ask for it. */
export function useTill(): { readonly till: Till | undefined; readonly readTill: () => Promise<void> } {
  // To draw the shell takes as long as the answer, so it is asked for before.
  const [ahead] = useState(readAhead);
  const [till, setTill] = useState<Till>();

  const known = useRef<Till>(undefined);

  const take = useCallback((state: TillState) => {
    setDefaultUnit(state.defaultBaseUnit);
    if (known.current) {
      known.current.replace(state);
      return;
    }
    known.current = new Store(state);
    setTill(known.current);
  }, []);

  useEffect(() => onAccountEvent('till-updated', take), [take]);

  const readTill = useCallback(async () => take(await (ahead.take() ?? account.readTill())), [take, ahead]);
  return { till, readTill };
}

function readAhead() {
  let state: Promise<TillState> | undefined = account.readTill();
  // Only marks the failure as handled: whoever takes the promise hears of it.
  state.catch(() => undefined);
  return {
    take(): Promise<TillState> | undefined {
      const begun = state;
      state = undefined;
      return begun;
    },
  };
}
