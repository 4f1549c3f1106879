import { normalizeSpokenDigitSequences } from '../speech/numbers.ts';

/**
 * The shop's address and phone numbers stand in one free text of the print settings. Users type the numbers as they
 * like: labelled or not, in digits or in words, on a line of their own or after the address.
 */
export interface SalesReceiptFooterContact {
  readonly address: string;
  readonly phone: string;
}

type MaybeText = string | null | undefined;

const PHONE_LABEL = '电话[:：]';
const SEPARATOR = '[,，、;；]';
const PHONE = '(?:\\d{7,15}|0\\d{2,3}-\\d{7,8})';
const PHONE_LIST = `${PHONE}(?:\\s*${SEPARATOR}\\s*${PHONE})*`;

const LEADING_LABELS = new RegExp(`^(?:${PHONE_LABEL}\\s*)+`);
const TRAILING_LABEL = new RegExp(`\\s*${PHONE_LABEL}$`);
const SPACED_SEPARATOR = new RegExp(`\\s*(${SEPARATOR})\\s*`, 'g');
const TRAILING_SEPARATORS = new RegExp(`(?:${SEPARATOR}|\\s)+$`);

const LABELLED_PHONE_AT_END = new RegExp(`^(.*?)\\s*${PHONE_LABEL}\\s*(${PHONE_LIST})$`);
const PHONE_ONLY = new RegExp(`^${PHONE_LIST}$`);
const PHONE_AFTER_SEPARATOR = new RegExp(`^(.*?(?:${SEPARATOR}|\\s))\\s*(${PHONE_LIST})$`);

export function normalizeSalesReceiptFooterAddress(address: MaybeText): string {
  return address?.trim() ?? '';
}

export function normalizeSalesReceiptFooterPhone(phone: MaybeText): string {
  return normalizeSpokenDigitSequences(phone)
    .trim()
    .replace(LEADING_LABELS, '')
    .replace(SPACED_SEPARATOR, '$1');
}

export function formatSalesReceiptFooterPhoneLine(phone: MaybeText): string {
  const normalized = normalizeSalesReceiptFooterPhone(phone);
  return normalized && `电话:${normalized}`;
}

export function buildSalesReceiptFooterContact(address: MaybeText, phone: MaybeText): string {
  const addressLines = normalizeSalesReceiptFooterAddress(address).replace(TRAILING_LABEL, '');
  return joinFilled([addressLines, formatSalesReceiptFooterPhoneLine(phone)]);
}

export function parseSalesReceiptFooterContact(contact: MaybeText): SalesReceiptFooterContact {
  const text = contact?.trim() ?? '';
  const lines = text.split('\n');
  const lastLine = lines.at(-1)?.trim() ?? '';
  const found = splitLastLine(lines.slice(0, -1), lastLine) ?? { address: text, phone: '' };
  return {
    address: normalizeSalesReceiptFooterAddress(found.address),
    phone: normalizeSalesReceiptFooterPhone(found.phone),
  };
}

/** Numerals in the address stay as typed, so the line is read with its own digits first. */
function splitLastLine(priorLines: readonly string[], typed: string): SalesReceiptFooterContact | undefined {
  const spoken = normalizeSpokenDigitSequences(typed);
  return (
    splitLine(priorLines, typed, typed) ??
    (spoken === typed ? undefined : splitLine(priorLines, typed, spoken))
  );
}

/** `readable` is the typed line, character for character, with its phone numbers in digits. */
function splitLine(
  priorLines: readonly string[],
  typed: string,
  readable: string,
): SalesReceiptFooterContact | undefined {
  const [, beforeLabel, labelledPhone] = LABELLED_PHONE_AT_END.exec(readable) ?? [];
  if (beforeLabel !== undefined && labelledPhone !== undefined) {
    const address = typed.slice(0, beforeLabel.length).trim();
    return { address: joinFilled([...priorLines, address]), phone: labelledPhone };
  }
  if (PHONE_ONLY.test(readable)) return { address: priorLines.join('\n'), phone: readable };

  const [, beforePhone, phone] = PHONE_AFTER_SEPARATOR.exec(readable) ?? [];
  if (beforePhone !== undefined && phone !== undefined) {
    const address = typed.slice(0, beforePhone.length).replace(TRAILING_SEPARATORS, '').trim();
    return { address: joinFilled([...priorLines, address]), phone };
  }
  const unlabelled = normalizeSalesReceiptFooterPhone(readable);
  if (LEADING_LABELS.test(readable) && PHONE_ONLY.test(unlabelled)) {
    return { address: priorLines.join('\n'), phone: unlabelled };
  }
  return undefined;
}

function joinFilled(lines: readonly string[]): string {
  return lines.filter(Boolean).join('\n');
}
