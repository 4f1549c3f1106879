/** Words of the rows in a table that aren't goods. */
const KEYWORDS = '合计|总计|小计|备注|说明|注：|欠款|金额';
const KEYWORD = new RegExp(KEYWORDS);
const KEYWORD_ALONE = new RegExp(`^(?:${KEYWORDS})[:：]?$`);
/** 本次合计, but neither 说明书 nor 小计算器. */
const KEYWORD_AT_END = new RegExp(`(?:${KEYWORDS})\\P{L}*$`, 'u');
/** Subtotals such as "1049小计" and "小计(黑色)", whose figures are a sum. A 小计算器 is for sale. */
const SUBTOTAL = /(?:[小合总共]计|汇总)(?!\p{Script=Han})/u;
/** Discounts and fees that are settled together with the goods, so that the total differs from the sum of the goods. */
export const SETTLED_WITH_GOODS = '优惠|让利|减免|抹零|费|快递|返[点利]|[折抵]扣|[定订押]金';
/** The sums and payments below the goods, as in "优惠 20" and "实收金额：6500元". */
const SETTLEMENT = new RegExp(
  `^(?:本单|整单|本次|[已预]付|\\p{L}{0,6}(?=${SETTLED_WITH_GOODS}))?(?:[共合总小累]计|[共总](?=[件数金]|\\d|$)|${SETTLED_WITH_GOODS}|[实应]收|[实应已未]付|[付收尾余]款|\\p{L}{0,2}(?:余额|[结上累下]欠)|打?折(?=后)|[接承]上页)后?(?:金额|数量|件数|合计|单号|款)?[:：]?[-\\d.,%¥￥元件条双]*$`,
  'u',
);
/** A field of the form, as in "收货人：张三". */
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
  const name = words.find((word) => /\p{L}/u.test(word)) ?? '';
  if (SUBTOTAL.test(name) || words.some((word) => KEYWORD_ALONE.test(word))) return true;
  if (hasQuantity && hasPrice) return false;
  if (hasQuantity || hasPrice) return KEYWORD_AT_END.test(first);
  return KEYWORD.test(first) || words.some((word) => FORM_FIELD.test(word));
}
