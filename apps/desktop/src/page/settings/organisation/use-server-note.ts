import { useDelayed, useStore } from '../../state/index.ts';
import type { Organisation } from './organisation.ts';

/** Why a page is empty, or can't be changed. */
export function useServerNote({ store, desk }: Organisation, offline: string): string | undefined {
  const record = useStore(store, (state) => state.record);
  const { error } = useStore(desk.store);
  const isLate = useDelayed(!record && !error);
  if (isLate) return '正在读取…';
  return record?.online === false ? offline : undefined;
}
