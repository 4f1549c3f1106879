import type { TillState } from '@marwinto/shared/bridge';
import { useEffect } from 'react';
import { onAccountEvent } from '../account.ts';
import { Store, type Till, useOnce } from '../state/index.ts';

/** Takes the shell's part in a scene, and keeps the till's state as the application sends it. */
export function useToldTill(state: TillState): Till {
  const till = useOnce(() => new Store(state));
  useEffect(() => onAccountEvent('till-updated', (news) => till.replace(news)), [till]);
  return till;
}
