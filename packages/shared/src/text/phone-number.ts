/** A mobile number of mainland China, without its country code. */
export const CHINA_PHONE_REGEX = /^1[3-9][0-9]{9}$/;

const MARKS = /[\p{Pd}\u2212.·()]/gu;
const COUNTRY_CODE = /^(?:\+|00)?86(?=1[3-9]\d{9}$)/;

/** Gives a phone number the same digits however it was copied. A text that is no number only loses its blanks. */
export function unformatPhoneNumber(phone: string): string {
  // Address books put invisible marks around the numbers that are copied from them.
  const text = phone.normalize('NFKC').replace(/[\s\p{Cf}]/gu, '');
  const number = text.replace(MARKS, '');
  return /^\+?\d+$/.test(number) ? number.replace(COUNTRY_CODE, '') : text;
}

/** Holds for the phones that may have been stored as they were typed. Few are. */
export function sqlMayBeFormatted(column: string): string {
  return `(${column} GLOB '*[^0-9]*' OR length(${column}) > 11)`;
}

/** The pattern of placeholders for `LIKE`. Phones hold digits alone. */
export const PLACEHOLDER_PHONE_PATTERN = '100________';

/** Stands for the phone of a customer who gave none: no real number begins like it. */
export function isPlaceholderPhone(phone: string | null | undefined): boolean {
  return /^100\d{8}$/.test(phone ?? '');
}

/** The number under which a customer can be reached. */
export function findGivenPhone(
  customer: { readonly phone?: string | null; readonly mobile?: string | null } | null | undefined,
): string | undefined {
  return (
    [customer?.phone, customer?.mobile].find((phone) => phone && !isPlaceholderPhone(phone)) ?? undefined
  );
}
