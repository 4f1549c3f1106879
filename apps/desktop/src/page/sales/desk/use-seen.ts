import { useDelayed } from '../../state/index.ts';

/** The time in which a second click or key press counts as part of the first one. */
export const DOUBLE_PRESS_MS = 500;

/** Whether something has been there long enough to be meant: a second press that comes at once still means what was there before. */
export function useSeen(isThere: boolean): boolean {
  return useDelayed(isThere, DOUBLE_PRESS_MS);
}
