import { PURCHASE_OCR_GOODS_HEADERS } from '@marwinto/shared/ocr';
import { normalizeNumericText } from '@marwinto/shared/speech';

const UNDELIVERED =
  /(?:[缺断无没欠]|没有)货(?![号款])|(?<![款钱票])[未没待漏欠少][有收]?[发到送出装](?![票账款现])|作废|取消|撤销|划掉|售罄|卖完|红冲|冲[红销]|换出|不要了|^不要$|缺$/;
/** "补上次缺货" brings what was missing. */
const SUPPLIED = /不缺|补[^,，;；。]*/g;

const PIECES = '件条双个套只顶';
const PACKS = '打手箱包捆';
const MISSING = new RegExp(`(?<![色至])[少缺差欠短]了?${numberOf(PIECES + PACKS)}`);
const ONLY = new RegExp(`(?<!\\d)[只仅才][到收发来有]?${numberOf(PIECES + PACKS)}`);
/** "发2箱" of 24 says how they are packed. */
const ARRIVED = new RegExp(`(?<![\\dA-Z])(?:[到收发][了货]?|实际)${numberOf(PIECES)}`);

/** Without sizes, prices and days, as in "缺2XL", "收5元" and "到12.20". */
function numberOf(units: string): string {
  return String.raw`\s*(\d+)(?=\s*(?:[${units},，;；。、)）]|$))`;
}

/** Asks about goods of which the row says that they didn't come, or came in a smaller number than `quantity`. */
export function warnOfUndelivered(
  rowData: ReadonlyMap<string, string>,
  quantity: number,
): string | undefined {
  const [, remark] = [...rowData].find(([field, text]) => isUndelivered(field, text, quantity)) ?? [];
  return remark && `单上注明「${remark}」，请核对到货数量`;
}

function isUndelivered(field: string, text: string, quantity: number): boolean {
  const remark = text.replace(SUPPLIED, '');
  if (UNDELIVERED.test(remark)) return true;
  // A name may have any numbers.
  if (PURCHASE_OCR_GOODS_HEADERS.includes(field)) return false;
  const numberIn = (pattern: RegExp): number => Number(pattern.exec(normalizeNumericText(remark))?.[1]);
  return numberIn(MISSING) <= quantity || numberIn(ONLY) < quantity || numberIn(ARRIVED) < quantity;
}
