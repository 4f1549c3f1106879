/** A mobile number of mainland China, without its country code. */
export const CHINA_PHONE_REGEX = /^1[3-9][0-9]{9}$/;

export function unformatPhoneNumber(phone: string): string {
  return phone.replace(/\s/g, '');
}
