import { decimalToScaledDigits } from './decimal.ts';

/** The value in positional notation, rounded half away from zero, without trailing zeros. */
export function plainDecimalText(value: number, decimals: number): string {
  if (Number.isSafeInteger(value)) return String(value);
  const digits = decimalToScaledDigits(Math.abs(value), decimals).padStart(decimals + 1, '0');
  const whole = digits.slice(0, digits.length - decimals);
  const fraction = digits.slice(digits.length - decimals).replace(/0+$/, '');
  const text = fraction === '' ? whole : `${whole}.${fraction}`;
  return value < 0 && text !== '0' ? `-${text}` : text;
}

/** Puts commas between groups of three whole digits; decimals stay as they are. */
export function groupThousands(text: string): string {
  return text.replace(/(?<!\.\d*)\B(?=(?:\d{3})+(?!\d))/g, ',');
}
