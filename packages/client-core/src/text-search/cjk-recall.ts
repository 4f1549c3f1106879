import {
  buildCjkPinyinAnchors,
  normalizeCjkSearchKeyword,
  rankCjkTier3Candidates as rankLabelledRows,
} from '@marwinto/shared/product-identity';

/** Finds names by how they sound, syllable by syllable: the last resort for what was misheard or mistyped. */
export interface CjkTier3Adapter<Row> {
  readonly limit: number;
  readonly getLabel: (row: Row) => string;
  readonly getPinyin: (row: Row) => string | null | undefined;
}

/** A row can only sound alike when its pinyin holds one of these. */
export function buildCjkTier3PinyinAnchors(keyword: string): readonly string[] {
  return buildCjkPinyinAnchors(normalizeCjkSearchKeyword(keyword));
}

export function rankCjkTier3Candidates<Row>(
  rows: readonly Row[],
  keyword: string,
  { limit, getLabel, getPinyin }: CjkTier3Adapter<Row>,
): readonly Row[] {
  const chinese = normalizeCjkSearchKeyword(keyword);
  if (chinese === '') return [];
  const labelled = rows.map((row) => ({ row, label: getLabel(row), pinyin: getPinyin(row) }));
  return rankLabelledRows(labelled, chinese, limit).map(({ row }) => row);
}
