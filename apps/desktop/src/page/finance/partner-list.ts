import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { account } from '../account.ts';
import { PagedList } from '../state/index.ts';

export type PartnerList = PagedList<AdminPartnerItem, { readonly keyword: string }>;

const FIRST_LIMIT = 50;
/** Each further page is that much longer, so that thousands take a few steps. */
const GROWTH = 4;

/** Reads the list again. Who has paid may no longer stand in it, but what he owes now still has to be told. */
export async function refreshPartners(list: PartnerList): Promise<void> {
  await list.refresh();
  const { chosen, items } = list.store.get();
  if (!chosen || items.includes(chosen)) return;
  // Nothing is open with whoever is gone.
  const now = (await findPartner(chosen)) ?? { ...chosen, balance: 0 };
  if (list.store.get().chosen === chosen) list.choose(now);
}

async function findPartner({
  partnerType,
  id,
  name,
}: AdminPartnerItem): Promise<AdminPartnerItem | undefined> {
  const { partners } = await account.searchPartners(partnerType, '', { id, includesDeleted: true });
  if (partners[0]) return partners[0];
  // Whom two tills have entered at the same moment has one record in the end.
  const { partners: found } = await account.searchPartners(partnerType, name);
  return found.find((partner) => partner.name === name);
}

/** Customers or suppliers to take money from or to pay. */
export function createPartnerList(partnerType: PartnerType): PartnerList {
  return new PagedList<AdminPartnerItem, { readonly keyword: string }>({
    query: { keyword: '' },
    keyOf: ({ id }) => id,
    failure: `${partnerType === 'customer' ? '客户' : '供应商'}查询失败，请重试`,
    async read({ keyword }, { offset, limit = FIRST_LIMIT }) {
      // The search always begins at its first hit.
      const wanted = offset > 0 ? offset * GROWTH : limit;
      const { partners } = await account.searchPartners(partnerType, keyword.trim(), {
        limit: wanted,
        includesDeleted: true,
      });
      return { items: partners, hasMore: partners.length >= wanted, nextOffset: partners.length };
    },
  });
}
