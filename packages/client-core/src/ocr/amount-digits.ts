type Texts = readonly string[];

/** Pads have a column for each digit of an amount, headed 十万万千百十元角分. */
const PLACE = '(?:[十拾百佰千仟]?万|[千仟百佰十拾元圆角分])';
const PLACE_ALONE = new RegExp(`^${PLACE}$`);
/** The first digit's column may have the header of the amount too. */
const FIRST_PLACE = new RegExp(`^(.*?)${PLACE}$`);
const YUAN = /[元圆]/;
const CENT_PLACES = ['角', '分'];
export const MIN_PLACES = 3;

export interface DigitColumns {
  readonly header: string;
  /** How many columns the digits take. */
  readonly width: number;
  readonly read: (row: Texts) => string;
}

/** Whether a text names a digit's place, as 百 does. */
export function isDigitPlace(text: string): boolean {
  return PLACE_ALONE.test(text);
}

/** The columns from `start` on that spell one amount. */
export function findDigitColumns(headers: Texts, start: number): DigitColumns | undefined {
  const [, name] = FIRST_PLACE.exec(headers[start] ?? '') ?? [];
  if (name === undefined) return undefined;
  const next = headers.findIndex((header, column) => column > start && !isDigitPlace(header));
  const places = headers.slice(start, next === -1 ? undefined : next);
  if (places.length < MIN_PLACES || !places.some((place) => YUAN.test(place))) return undefined;
  const decimals = places.filter((place) => CENT_PLACES.includes(place)).length;
  return {
    header: name || '金额',
    width: places.length,
    read: (row) =>
      joinDigits(
        places.map((_, offset) => row[start + offset] ?? ''),
        decimals,
      ),
  };
}

/** Before the first digit there is nothing or a ￥, behind it a blank or a stroke is a nought. */
function joinDigits(cells: Texts, decimals: number): string {
  const texts = cells.map((text) => text.replace(/[¥￥\s]/g, ''));
  const first = texts.findIndex((text) => /\d/.test(text));
  if (first === -1) return '';
  // The recogniser has put the whole amount into one cell.
  if (texts.some((text) => text.length > 1)) return texts.filter(Boolean).join(' ');
  const digits = texts.slice(first).map((text) => (/\d/.test(text) ? text : '0'));
  const padded = digits.join('').padStart(decimals + 1, '0');
  return decimals === 0 ? padded : `${padded.slice(0, -decimals)}.${padded.slice(-decimals)}`;
}
