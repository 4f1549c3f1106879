import { DOUBLE_PRESS_MS } from '../../bills/index.ts';
import { useDelayed } from '../../state/index.ts';

/** Whether something has been there long enough to be meant: a second press that comes at once still means what was there before. */
export function useSeen(isThere: boolean): boolean {
  return useDelayed(isThere, DOUBLE_PRESS_MS);
}
