import type { AdminPartnerItem, PartnerSaveInput } from '@marwinto/shared/bridge';
import { unformatPhoneNumber } from '@marwinto/shared/text';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { readOpeningAmount } from '../balances/opening-amount.ts';

type StoredField = Exclude<keyof PartnerSaveInput, 'partnerType' | 'id' | 'openingAmount'>;

/** What is written about a partner, as the fields hold it. Only a new one has an opening amount. */
export type PartnerFields = Readonly<Record<StoredField | 'openingAmount', string>>;

/** The fields that were typed into. All others show the partner's present data. */
export type PartnerEdits = Partial<PartnerFields>;

const LABELS: Readonly<Record<StoredField, string>> = {
  name: '名称',
  phone: '电话',
  address: '地址',
  remark: '备注',
};
const STORED = Object.keys(LABELS) as StoredField[];
const CONTACTS = STORED.filter((name) => name !== 'name');

export function fieldsOf(partner: AdminPartnerItem | undefined, edits: PartnerEdits = {}): PartnerFields {
  const { name = '', phone, address, remark } = partner ?? {};
  const known = { name, phone: phone ?? '', address: address ?? '', remark: remark ?? '' };
  return { ...known, openingAmount: '', ...edits };
}

export function isChanged(partner: AdminPartnerItem | undefined, edits: PartnerEdits): boolean {
  const known = fieldsOf(partner);
  return Object.entries(edits).some(([name, text]) => text !== known[name as keyof PartnerFields]);
}

/** Names the fields that a colleague has just changed while something else was typed into them here. */
export function disputesOf(before: AdminPartnerItem, now: AdminPartnerItem, edits: PartnerEdits): string[] {
  const [old, current] = [fieldsOf(before), fieldsOf(now)];
  return STORED.filter(
    (name) => old[name] !== current[name] && (edits[name] ?? current[name]) !== current[name],
  ).map((name) => `${LABELS[name]} ${old[name] || '未填'} → ${current[name] || '未填'}`);
}

/** Sends only the changed fields, because a colleague may have corrected the others. */
export function updateOf(partner: AdminPartnerItem, edits: PartnerEdits): PartnerSaveInput {
  const { id, partnerType } = partner;
  const known = fieldsOf(partner);
  const changed = STORED.filter((name) => edits[name] !== undefined && edits[name] !== known[name]);
  const values = changed.map((name) => [name, givenAs(name, edits[name])]);
  return { partnerType, id, ...Object.fromEntries(values) };
}

type NewPartnerInput = PartnerSaveInput & { readonly name: string };

/** Undefined as long as the opening amount is no sum. */
export function creationOf(partnerType: PartnerType, edits: PartnerEdits): NewPartnerInput | undefined {
  const { name, openingAmount: amountText, ...contacts } = fieldsOf(undefined, edits);
  const openingAmount = readOpeningAmount(amountText);
  if (openingAmount === undefined) return undefined;
  const given = CONTACTS.map((field) => [field, givenAs(field, contacts[field])]);
  return { partnerType, name: name.trim(), openingAmount, ...Object.fromEntries(given) };
}

function givenAs(name: StoredField, text = ''): string | null {
  const given = name === 'phone' ? unformatPhoneNumber(text) : text.trim();
  return name === 'name' ? given : given || null;
}
