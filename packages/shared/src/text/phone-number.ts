/** A mobile number of mainland China, without its country code. */
export const CHINA_PHONE_REGEX = /^1[3-9][0-9]{9}$/;

export function unformatPhoneNumber(phone: string): string {
  return phone.replace(/\s/g, '');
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
