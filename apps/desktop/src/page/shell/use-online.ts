import { useEffect, useState } from 'react';
import { account, onAccountEvent } from '../account.ts';

/** Whether the server can be reached; null before anybody knows. */
export function useOnline(): boolean | null {
  const [isOnline, setIsOnline] = useState<boolean | null>(null);
  useEffect(() => {
    let isAsking = true;
    const stop = onAccountEvent('connectivity-updated', (state) => {
      isAsking = false;
      setIsOnline(state);
    });
    // An event is news, the answer to the question may be older.
    account.getConnectivityState().then(
      (state) => isAsking && setIsOnline(state),
      () => undefined,
    );
    return () => {
      isAsking = false;
      stop();
    };
  }, []);
  return isOnline;
}
