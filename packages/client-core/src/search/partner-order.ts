import type { RowOf } from '@marwinto/object-store';
import { DEFAULT_CUSTOMER } from '@marwinto/shared/tenant';
import { compareCodeUnits } from '@marwinto/shared/text';
import type { Customer, Supplier } from '../database/index.ts';
import { type PartnerEntity, type PartnerListPageOptions, selectedTagNames } from './partner-sql.ts';

export type PartnerRecord = RowOf<Customer> | RowOf<Supplier>;

const chinese = new Intl.Collator('zh-CN');

/** Who owes or is owed most comes first; advance payments are no debt. */
export function sortPartnersByDebtDesc<Item>(
  items: readonly Item[],
  getBalance: (item: Item) => number,
  getName: (item: Item) => string,
): Item[] {
  const debtOf = (item: Item) => Math.max(0, getBalance(item));
  return items.toSorted(
    (left, right) => debtOf(right) - debtOf(left) || chinese.compare(getName(left), getName(right)),
  );
}

export function sortPartnersForPicker<Item>(
  items: readonly Item[],
  {
    getBalance,
    getName,
    isPinnedFirst = () => false,
  }: {
    readonly getBalance: (item: Item) => number;
    readonly getName: (item: Item) => string;
    readonly isPinnedFirst?: ((item: Item) => boolean) | undefined;
  },
): Item[] {
  const others = items.filter((item) => !isPinnedFirst(item));
  return [...items.filter(isPinnedFirst), ...sortPartnersByDebtDesc(others, getBalance, getName)];
}

export function sortMaterializedPartners(
  partners: readonly PartnerRecord[],
  { entity, sortMode, pinDefaultCustomer }: Omit<PartnerListPageOptions, 'offset' | 'limit'>,
  balances: ReadonlyMap<string, number>,
): readonly PartnerRecord[] {
  if (sortMode === 'dbDefault') return partners.toSorted(comparePartnersDbDefault(entity));
  const getBalance = ({ id }: PartnerRecord) => balances.get(id) ?? 0;
  if (entity === 'customers' && pinDefaultCustomer) {
    return sortPartnersForPicker(partners, {
      getBalance,
      getName: ({ name }) => name,
      isPinnedFirst: ({ phone }) => phone === DEFAULT_CUSTOMER.PHONE,
    });
  }
  return sortPartnersByDebtDesc(partners, getBalance, ({ pinyin, name }) => pinyin ?? name);
}

/** The order of the database, so that the pages of both join up. */
function comparePartnersDbDefault(entity: PartnerEntity) {
  const timeOf = (partner: PartnerRecord) =>
    (entity === 'customers' ? partner.created_at : partner.last_modified) ?? 0;
  return (left: PartnerRecord, right: PartnerRecord) =>
    timeOf(right) - timeOf(left) || compareCodeUnits(left.id, right.id);
}

export function filterPartnersByTags(
  entity: PartnerEntity,
  partners: readonly PartnerRecord[],
  selectedTags: readonly string[] = [],
): readonly PartnerRecord[] {
  if (entity !== 'customers') return partners;
  return partners.filter((partner) =>
    partnerMatchesTags('tags' in partner ? partner.tags : null, selectedTags),
  );
}

export function partnerMatchesTags(
  tagsJson: string | null | undefined,
  selectedTags: readonly string[],
): boolean {
  const selected = selectedTagNames(selectedTags);
  if (selected.length === 0) return true;
  const tags = parseTags(tagsJson);
  return selected.some((tag) => tags.includes(tag));
}

function parseTags(tagsJson: string | null | undefined): readonly unknown[] {
  if (!tagsJson) return [];
  try {
    const tags: unknown = JSON.parse(tagsJson);
    return Array.isArray(tags) ? tags : [];
  } catch {
    // A customer with unreadable tags has none.
    return [];
  }
}
