import { type Database, eq, oneOf, or } from '@marwinto/object-store';
import { sqlMayBeFormatted, unformatPhoneNumber } from '@marwinto/shared/text';
import { type PartnerEntity, PHONE_COLUMNS } from './partner-sql.ts';

type PhoneRow = { readonly id: string } & Readonly<Record<string, string | null>>;

/** Matches the partners with this phone, even if it was stored as it was typed. */
export function hasPhone(database: Database, tenantId: string, entity: PartnerEntity, phone: string) {
  const others = findByFormattedPhone(database, tenantId, entity, ['phone'], (number) => number === phone);
  return or(eq('phone', phone), oneOf('id', others));
}

/** The partners whose phone was stored with dashes or a country code, and is one of the numbers that are meant. */
function findByFormattedPhone(
  database: Database,
  tenantId: string,
  entity: PartnerEntity,
  columns: readonly string[],
  isMeant: (number: string) => boolean,
): readonly string[] {
  return database.storage
    .all<PhoneRow>(
      `SELECT id, ${columns.join(', ')} FROM ${entity} WHERE tenant_id = ? AND (${columns.map(sqlMayBeFormatted).join(' OR ')})`,
      [tenantId],
    )
    .filter((row) => columns.some((column) => isMeant(unformatPhoneNumber(row[column] ?? ''))))
    .map(({ id }) => id);
}

/** The partners whom a keyword finds by a part of a number that was stored with dashes or a country code. */
export function findByPartOfFormattedPhone(
  database: Database,
  tenantId: string,
  entity: PartnerEntity,
  keyword: string,
): readonly string[] {
  const digits = unformatPhoneNumber(keyword);
  if (!/^\d+$/.test(digits)) return [];
  return findByFormattedPhone(database, tenantId, entity, PHONE_COLUMNS[entity], (number) =>
    number.includes(digits),
  );
}
