/**
 * The words for goods that suppliers take back, or take off the sum. The other words with these characters order goods
 * again, as 返单 does, describe them, as 双排扣 and 减龄款 do, or speak of papers and money.
 */
const TAKEN_BACK: readonly string[] = [
  '退(?!换)',
  '返(?![单季点利现购场])',
  '(?<!满.*)减(?![龄震肥价压噪脂]|\\d+[元块])',
  '(?<!红)冲(?![红销锋孔击浪量洗水绒牙刺])',
  '(?:^|[已要先请另再须])扣(?![子眼头带件饰位环])|扣[除款货回减掉]',
  '抵(?!达)|[去撤]掉',
  '(?<![单票款据])[收拿取抽撤拉换调寄]回(?![单票款执])|回[厂仓收](?!单)|收旧',
];
/** "可退", "不退不换", "包退", and colours that run. */
const NO_RETURN = /(?:不(?:可|能|予|给|接受|支持)?|可以?|能|包|无|免|勿)退|退[税色热烧]/g;
const REMARK = new RegExp(TAKEN_BACK.join('|'), 'u');
/** The header of a column that counts returned goods, but not 退换说明. */
const HEADER = /退(?!换)|^[返扣减冲换][货回]?(?:\p{Script=Han}?数量?)?$/u;

/** Beside the number of the goods: 退W66, 减W66 and W66(返). */
export const RETURN_MARK = '(?:[退返减扣冲抵负换回][货回去掉账红]?|[收拿撤]回)';

/** Removes words about returns in general. */
export function withoutReturnTerms(text: string): string {
  return text.replace(NO_RETURN, '');
}

/** "毛衣退" and "毛衣-退货" end with the mark. */
export function isNamedReturned(name: string): boolean {
  return /\p{Script=Han}[\s-]*退货?$/u.test(withoutReturnTerms(name));
}

export function saysReturned(remark: string): boolean {
  return REMARK.test(withoutReturnTerms(remark.trim()));
}

/** Whether a column counts returned goods. */
export function countsReturnedGoods(header: string): boolean {
  return HEADER.test(withoutReturnTerms(header));
}
