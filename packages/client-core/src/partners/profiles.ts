/*
 * Turns what users enter about customers and suppliers into row fields ready to store. The field
 * lists decide what passes, and other properties of an input are dropped. Picking and trimming
 * come first, then the phones lose their formatting, and pinyin is derived last, from the trimmed
 * name. A field that was not given stays absent, so the same steps serve partial updates as well
 * as new rows.
 */
import { deriveFullPinyin } from '@marwinto/shared/naming';
import { unformatPhoneNumber } from '@marwinto/shared/text';
import type { Customer, Supplier } from '../database/index.ts';
import type { NewRow } from '../documents/index.ts';
import { parseCustomerTagNames, serializeCustomerTagNames } from '../master-data/index.ts';

/** The fields of a customer that users can fill. */
export const CUSTOMER_PROFILE_FIELDS = [
  'name',
  'pinyin',
  'phone',
  'mobile',
  'email',
  'address',
  'gender',
  'birthday',
  'memberLevelId',
  'memberNo',
  'remark',
  'creditLimit',
  'overCreditAction',
  'tags',
] as const satisfies readonly (keyof NewRow<Customer>)[];

export const SUPPLIER_PROFILE_FIELDS = [
  'name',
  'pinyin',
  'contact',
  'phone',
  'mobile',
  'email',
  'address',
  'bankName',
  'bankAccount',
  'remark',
] as const satisfies readonly (keyof NewRow<Supplier>)[];

type CustomerRowFields = Pick<NewRow<Customer>, (typeof CUSTOMER_PROFILE_FIELDS)[number]>;

export interface CustomerProfile extends Omit<CustomerRowFields, 'tags'> {
  /** Names, or the list of them as it is stored. */
  readonly tags?: string | readonly string[] | undefined;
}

export interface NewCustomer extends CustomerRowFields {
  readonly name: string;
  readonly phone: string;
  readonly tags: string;
}

export type SupplierProfile = Pick<NewRow<Supplier>, (typeof SUPPLIER_PROFILE_FIELDS)[number]>;

/** The fields that the input has, with their texts trimmed. */
export function customerProfileFields(input: CustomerProfile): CustomerRowFields {
  // Parsing and serializing again brings a list and a stored text to one form. Undefined must stay
  // undefined, or the picking would take it for a given value.
  const tags =
    input.tags === undefined ? undefined : serializeCustomerTagNames(parseCustomerTagNames(input.tags));
  return withPlainPhones(pickTrimmed({ ...input, tags }, CUSTOMER_PROFILE_FIELDS));
}

export function supplierProfileFields(input: SupplierProfile): SupplierProfile {
  return withPlainPhones(pickTrimmed(input, SUPPLIER_PROFILE_FIELDS));
}

/** Adds the pinyin of the name, because people are searched by the sound of their names. */
export function withNamePinyin<
  Fields extends { readonly name?: string | undefined; readonly pinyin?: string | null | undefined },
>(fields: Fields): Fields {
  // A pinyin that came with the fields wins, while an empty or null one is derived anew. Without a
  // name there is nothing to derive from, so the pinyin stays as given.
  if (fields.name === undefined || fields.pinyin) return fields;
  return { ...fields, pinyin: deriveFullPinyin(fields.name) };
}

/** A new customer as it is stored: the phone is the mobile number too, unless there is another. */
export function normalizeCustomerInput(input: CustomerProfile): NewCustomer {
  const fields = customerProfileFields({ ...input, name: input.name ?? '', tags: input.tags ?? '' });
  const { name = '', tags = '', mobile } = fields;
  // An empty text counts as missing here, hence `||`. Given only a mobile number, both fields end
  // up holding it; given neither, both are ''.
  const phone = fields.phone || mobile || '';
  return { ...withNamePinyin(fields), name, tags, phone, mobile: mobile || phone };
}

function withPlainPhones<
  Fields extends { readonly phone?: string | null | undefined; readonly mobile?: string | null | undefined },
>(fields: Fields): Fields {
  const { phone, mobile } = fields;
  // Spreading an empty, null or undefined phone adds nothing, so such a value stays as it was
  // given.
  return {
    ...fields,
    ...(phone && { phone: unformatPhoneNumber(phone) }),
    ...(mobile && { mobile: unformatPhoneNumber(mobile) }),
  };
}

function pickTrimmed<Input, Field extends keyof Input>(
  input: Input,
  fields: readonly Field[],
): Pick<Input, Field> {
  // Only undefined means "not given": null and '' pass, so a caller can clear a field with them.
  const given = fields.filter((field) => input[field] !== undefined);
  return Object.fromEntries(given.map((field) => [field, trimIfString(input[field])])) as Pick<Input, Field>;
}

function trimIfString(value: unknown): unknown {
  return typeof value === 'string' ? value.trim() : value;
}
