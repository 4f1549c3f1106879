import { type Database, eq } from '@marwinto/object-store';
import { Customer, CustomerTag, type DbTransaction } from '../database/index.ts';
import { prepareNewRow } from '../documents/index.ts';

export function normalizeCustomerTagName(name: string): string {
  return name.trim();
}

/** The tags of a customer, as they are stored or as they are entered, each once. */
export function parseCustomerTagNames(tags: string | readonly string[] | null | undefined): string[] {
  const names = typeof tags === 'string' ? parseList(tags) : (tags ?? []);
  return [...new Set(names.map(normalizeCustomerTagName))].filter((name) => name !== '');
}

function parseList(json: string): readonly string[] {
  try {
    const list: unknown = JSON.parse(json || '[]');
    return Array.isArray(list) ? list.filter((name) => typeof name === 'string') : [];
  } catch {
    // A customer whose tags can't be read has none, and can be given new ones.
    return [];
  }
}

export function serializeCustomerTagNames(names: readonly string[]): string {
  return JSON.stringify(names);
}

/** Tags that the tenant never had. One that was deleted doesn't come back by itself. */
export function resolveMissingCustomerTagDefinitions(
  database: Database,
  tenantId: string,
  tagNames: string | readonly string[] | null | undefined,
): string[] {
  const names = parseCustomerTagNames(tagNames);
  if (names.length === 0) return [];
  const tags = database.collection(CustomerTag).query(eq('tenant_id', tenantId)).rows();
  const defined = new Set(tags.map((tag) => normalizeCustomerTagName(tag.name)));
  return names.filter((name) => !defined.has(name));
}

export function appendMissingCustomerTagCreates(
  database: Database,
  transaction: DbTransaction,
  tenantId: string,
  names: readonly string[],
): void {
  const createTag = (name: string) =>
    prepareNewRow(database, CustomerTag, { tenantId, name, isDeleted: false });
  transaction.add(names.map(createTag));
}

export function fetchCustomersReferencingTagName(
  database: Database,
  tenantId: string,
  tagName: string,
): Customer[] {
  const name = normalizeCustomerTagName(tagName);
  const customers = database.collection(Customer).query(eq('tenant_id', tenantId), eq('is_deleted', false));
  const tagged = customers.rows().filter((customer) => parseCustomerTagNames(customer.tags).includes(name));
  return tagged.map((customer) => database.collection(Customer).modelOf(customer));
}

/** Gives the customers of a tag its new name. */
export function prepareCustomerTagRenameCustomerUpdates(
  customers: readonly Customer[],
  oldName: string,
  newName: string,
): Customer[] {
  const rename = (name: string) => (name === normalizeCustomerTagName(oldName) ? newName : name);
  return customers.map((customer) =>
    customer.prepareUpdate((row) => {
      row.tags = serializeCustomerTagNames(
        parseCustomerTagNames(parseCustomerTagNames(row.tags).map(rename)),
      );
    }),
  );
}
