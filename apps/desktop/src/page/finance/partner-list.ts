import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { account } from '../account.ts';
import { renameMerged } from '../bills/index.ts';
import { PagedList, type Till } from '../state/index.ts';

export type PartnerList = PagedList<AdminPartnerItem, { readonly keyword: string }>;

const FIRST_LIMIT = 50;
/** Each further page is that much longer, so that thousands take a few steps. */
const GROWTH = 4;

/** Reads the list again, and the chosen partner too, who may have left the list by paying. */
export async function refreshPartners(list: PartnerList, till: Till): Promise<void> {
  await list.refresh();
  const { chosen, items } = list.store.get();
  if (!chosen || items.includes(chosen)) return;
  const id = renameMerged(chosen.id, till.get().mergedIds);
  const { partners } = await account.searchPartners(chosen.partnerType, '', {
    ids: [id],
    includesDeleted: true,
  });
  // A partner who was deleted and can't be found has nothing open.
  if (list.store.get().chosen === chosen) list.choose(partners[0] ?? { ...chosen, balance: 0 });
}

/** Customers or suppliers to take money from or to pay. */
export function createPartnerList(partnerType: PartnerType): PartnerList {
  return new PagedList<AdminPartnerItem, { readonly keyword: string }>({
    query: { keyword: '' },
    // Follows each key: whoever types without looking is at the amount long before a pause would have passed.
    firstItems: FIRST_LIMIT,
    keyOf: ({ id }) => id,
    async readMoved(moved) {
      const ids = moved.map(({ id }) => id);
      const { partners } = await account.searchPartners(partnerType, '', { ids, includesDeleted: true });
      // A deleted partner who can't be found any more has nothing open.
      const settled = moved
        .filter(({ isDeleted }) => isDeleted)
        .map((partner) => ({ ...partner, balance: 0 }));
      return [...settled, ...partners];
    },
    failure: `${partnerType === 'customer' ? '客户' : '供应商'}查询失败，请重试`,
    async read({ keyword }, { offset, limit = FIRST_LIMIT }) {
      // The search always begins at its first hit.
      const wanted = offset > 0 ? offset * GROWTH : limit;
      const { partners } = await account.searchPartners(partnerType, keyword.trim(), {
        limit: wanted,
        includesDeleted: true,
      });
      return { items: partners, hasMore: partners.length >= wanted, nextOffset: wanted };
    },
  });
}
