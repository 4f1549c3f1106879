import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { account } from '../account.ts';
import { PagedList } from '../state/index.ts';

export type PartnerList = PagedList<AdminPartnerItem, { readonly keyword: string }>;

const FIRST_LIMIT = 50;
/** Each further page is that much longer, so that thousands take a few steps. */
const GROWTH = 4;

/** Customers or suppliers to take money from or to pay. */
export function createPartnerList(partnerType: PartnerType): PartnerList {
  return new PagedList({
    query: { keyword: '' },
    keyOf: ({ id }) => id,
    failure: `${partnerType === 'customer' ? '客户' : '供应商'}查询失败，请重试`,
    async read({ keyword }, { offset, limit = FIRST_LIMIT }) {
      // The search always begins at its first hit.
      const wanted = offset > 0 ? offset * GROWTH : limit;
      const { partners } = await account.searchPartners(partnerType, keyword.trim(), { limit: wanted });
      return { items: partners, hasMore: partners.length >= wanted, nextOffset: partners.length };
    },
  });
}
