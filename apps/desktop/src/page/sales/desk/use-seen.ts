import { useDelayed } from '../../state/index.ts';

/** A double click, or a key pressed twice in haste. */
const DOUBLE_PRESS_MS = 500;

/** Whether something has been there long enough to be meant: a second press that comes at once still means what was there before. */
export function useSeen(isThere: boolean): boolean {
  return useDelayed(isThere, DOUBLE_PRESS_MS);
}
