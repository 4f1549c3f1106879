import { extractItemNoTokens, selectItemNo } from '../naming/item-number.ts';
import { chineseRunsOf, pinyinKeyOf } from '../naming/pinyin.ts';
import type { OptionalText } from '../naming/product-code.ts';
import { normalizeProductSearchKeyword } from '../speech/voice-order.ts';

/** Words that people put around the goods they ask for. In 毛呢, 花呢 and 呢子, 呢 means cloth and isn't a question. */
const QUERY_NOISE =
  /帮我|给我|查一下|查询|看一下|看看|这个|这款|它的|他的|她的|商品|款号|条码|编码|现在|当前|库存|多少|吗|(?<![毛花面])呢(?![子料绒大])/g;

export interface ProductSearchNTerm {
  /** A run of two or more Chinese characters of the cleaned keyword. */
  readonly value: string;
  readonly pinyinKey: string;
}

export interface ProductSearchIntent {
  readonly rawKeyword: string;
  readonly normalizedKeyword: string;
  /** The normalized keyword without query noise. */
  readonly cleanedKeyword: string;
  readonly itemNoTokens: readonly string[];
  /** The one token that is searched as the item number. */
  readonly hProbe?: string | undefined;
  readonly nTerms: readonly ProductSearchNTerm[];
  readonly recallProbes: readonly string[];
}

export function buildProductSearchIntent(keyword: OptionalText): ProductSearchIntent {
  const rawKeyword = keyword?.trim() ?? '';
  const normalizedKeyword = normalizeProductSearchKeyword(rawKeyword);
  const cleanedKeyword = normalizedKeyword.replace(QUERY_NOISE, '').trim();
  const itemNoTokens = extractItemNoTokens(cleanedKeyword);
  return assembleIntent(
    { rawKeyword, normalizedKeyword, cleanedKeyword, itemNoTokens },
    longestToken(itemNoTokens),
  );
}

export function withResolvedHProbe(
  intent: ProductSearchIntent,
  hProbe: string | undefined,
): ProductSearchIntent {
  return intent.hProbe === hProbe ? intent : assembleIntent(intent, hProbe);
}

/** Takes the token that tells the caller's products apart best, by how many of them hold each. */
export async function resolveProductSearchIntentByItemNoRecall(
  intent: ProductSearchIntent,
  countContaining: (tokens: readonly string[]) => Promise<number>,
): Promise<ProductSearchIntent> {
  const tokens = intent.itemNoTokens;
  if (tokens.length < 2) return intent;

  const counts = new Map<string, number>();
  for (const token of tokens) counts.set(token, await countContaining([token]));
  const countOfAll = await countContaining(tokens);

  const countOf = (token: string) => counts.get(token) ?? 0;
  const decision = selectItemNo({ tokens, countOf, countOfAll: () => countOfAll });
  if (decision.kind === 'none') return intent;
  const [chosen] =
    decision.kind === 'all' ? tokens.toSorted((a, b) => countOf(a) - countOf(b)) : decision.tokens;
  return withResolvedHProbe(intent, chosen);
}

type IntentKeywords = Pick<
  ProductSearchIntent,
  'rawKeyword' | 'normalizedKeyword' | 'cleanedKeyword' | 'itemNoTokens'
>;

function assembleIntent(
  { rawKeyword, normalizedKeyword, cleanedKeyword, itemNoTokens }: IntentKeywords,
  hProbe: string | undefined,
): ProductSearchIntent {
  const nameText = hProbe ? cleanedKeyword.replace(hProbe, ' ') : cleanedKeyword;
  const nTerms = [...new Set(chineseRunsOf(nameText))]
    .filter((value) => value.length > 1)
    .map((value) => ({ value, pinyinKey: pinyinKeyOf(value) }));
  const keywordProbes = [rawKeyword, normalizedKeyword, cleanedKeyword, hProbe ?? ''];
  return {
    rawKeyword,
    normalizedKeyword,
    cleanedKeyword,
    itemNoTokens,
    hProbe,
    nTerms,
    recallProbes: distinctProbes([...keywordProbes, ...nTermProbes(nTerms)]),
  };
}

function longestToken(tokens: readonly string[]): string | undefined {
  return tokens.toSorted((a, b) => b.length - a.length)[0];
}

/** The values of the terms, and all of them joined where there are several. */
export function nTermProbes(nTerms: readonly ProductSearchNTerm[]): readonly string[] {
  const values = nTerms.map(({ value }) => value);
  return values.length > 1 ? [...values, values.join('')] : values;
}

export function distinctProbes(texts: readonly string[]): readonly string[] {
  const probes = new Set(texts.map((text) => text.trim()));
  probes.delete('');
  return [...probes];
}
