import type { RowOf } from '@marwinto/object-store';
import type { Customer, Supplier } from '../database/index.ts';
import { type PartnerEntity, selectedTagNames } from './partner-sql.ts';

export type PartnerRecord = RowOf<Customer> | RowOf<Supplier>;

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
