import { type Database, eq, type Query, type RowOf } from '@marwinto/object-store';
import { type DocumentPartnerLink, PartnerUnavailableError } from '@marwinto/shared/documents';
import { Customer, Supplier, ValidationError } from '../database/index.ts';
import { findAccountHolder, findPartner, PARTNER_NOUNS, type PartnerAccountScope } from '../reads/index.ts';

/** The customer or supplier that a document of the link's table is written for. */
export type PartnerOf<Link extends DocumentPartnerLink> = Link['partnerTable'] extends 'customers'
  ? Customer
  : Supplier;

export function activePartnerQuery<Link extends DocumentPartnerLink>(
  database: Database,
  tenantId: string,
  link: Link,
  partnerId: string,
): Query<PartnerOf<Link>> {
  const clauses = [eq('tenant_id', tenantId), eq('id', partnerId.trim()), eq('is_deleted', false)];
  const query =
    link.partnerTable === 'customers'
      ? database.collection(Customer).query(...clauses)
      : database.collection(Supplier).query(...clauses);
  return query as unknown as Query<PartnerOf<Link>>;
}

/** The customer or supplier, unless he was deleted. */
export function findActivePartner<Link extends DocumentPartnerLink>(
  database: Database,
  tenantId: string,
  link: Link,
  partnerId: string | null | undefined,
): RowOf<PartnerOf<Link>> | null {
  if (!partnerId?.trim()) return null;
  return activePartnerQuery(database, tenantId, link, partnerId).firstRow();
}

/** The customer or supplier who was chosen for a document. Another till may have deleted him since. */
export function requireActivePartner<Link extends DocumentPartnerLink>(
  database: Database,
  tenantId: string,
  link: Link,
  partnerId: string,
): RowOf<PartnerOf<Link>> {
  const partner = findActivePartner(database, tenantId, link, partnerId);
  if (partner) return partner;
  const { role } = link;
  const deleted = findPartner(database, { tenantId, partnerType: role, partnerId });
  if (deleted) throw new PartnerUnavailableError({ role, partnerId, partnerName: deleted.name });
  throw new ValidationError(`请选择有效${PARTNER_NOUNS[role]}`);
}

/** Money can also settle what is still open with a deleted partner. */
export function assertAccountHolder({
  database,
  partnerName,
  ...account
}: PartnerAccountScope & {
  readonly database: Database;
  readonly partnerId: string;
  readonly partnerName?: string | null | undefined;
}): void {
  if (findAccountHolder(database, account)) return;
  const { partnerType: role, partnerId } = account;
  throw new PartnerUnavailableError({ role, partnerId, partnerName });
}

export function assertActivePartner<Link extends DocumentPartnerLink>({
  database,
  tenantId,
  link,
  partnerId,
  partnerName,
}: {
  readonly database: Database;
  readonly tenantId: string;
  readonly link: Link;
  readonly partnerId: string | null | undefined;
  readonly partnerName?: string | null | undefined;
}): RowOf<PartnerOf<Link>> {
  const partner = findActivePartner(database, tenantId, link, partnerId);
  if (!partner) {
    throw new PartnerUnavailableError({ role: link.role, partnerId: partnerId ?? '', partnerName });
  }
  return partner;
}
