/** What stands in the rows of a table that aren't goods. */
const NON_DATA_ROW_KEYWORDS = ['合计', '总计', '小计', '备注', '说明', '注：', '欠款', '金额'] as const;

const TOTAL = new RegExp(`^(?:${NON_DATA_ROW_KEYWORDS.join('|')})[:：]?$`);
/** What is settled below the goods, as in "优惠 20" and "实收金额：6500元". */
const SETTLEMENT =
  /^(?:本单|整单|本次)?(?:共计|优惠|实收|应付|应收|实付)(?:金额|数量|合计|款)?[:：]?[-\d.,¥￥元件]*$/;
/** As in "收货人：张三". */
const FORM_FIELD = /\p{Script=Han}[:：]/u;

export interface ReadableFigures {
  readonly hasQuantity: boolean;
  readonly hasPrice: boolean;
}

/**
 * Whether a row is a total, a remark or a signature. `texts` are its cells without the column 备注, which may say
 * anything beside goods. A priced line whose goods are called 说明书 stays.
 */
export function isNonDataRow(texts: readonly string[], { hasQuantity, hasPrice }: ReadableFigures): boolean {
  const words = texts.map((text) => text.replace(/\s+/g, ''));
  const [first = '', ...others] = words.filter((word) => !/^(?:$|[-¥￥\d])/.test(word));
  // Goods on offer may be marked 优惠 in a column of their own.
  if (SETTLEMENT.test(first) && (others.length === 0 || !first.includes('优惠'))) return true;
  if (hasQuantity && hasPrice) return words.some((word) => TOTAL.test(word));
  if (!hasQuantity && !hasPrice && words.some((word) => FORM_FIELD.test(word))) return true;
  return NON_DATA_ROW_KEYWORDS.some((keyword) => words.some((word) => word.includes(keyword)));
}
