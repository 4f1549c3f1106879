import { type Condition, type Database, eq, notEq, type RowOf } from '@marwinto/object-store';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { Customer, Supplier } from '../database/index.ts';
import { hasPhone } from '../text-search/index.ts';

type IdentifyingField = 'name' | 'phone';

/** Tells which partner already has the name or the phone. */
export class DuplicatePartnerError extends Error {
  override readonly name = 'DuplicatePartnerError';
  readonly partner: PartnerType;
  readonly field: IdentifyingField;
  readonly existingId: string;

  constructor(partner: PartnerType, field: IdentifyingField, existingId: string) {
    super(MESSAGES[partner][field]);
    this.partner = partner;
    this.field = field;
    this.existingId = existingId;
  }
}

const MESSAGES = {
  customer: { name: '该客户姓名已存在', phone: '该手机号已存在客户' },
  supplier: { name: '该供应商名称已存在', phone: '该手机号已存在供应商' },
} as const satisfies Record<PartnerType, Record<IdentifyingField, string>>;

const LIVE = eq('is_deleted', false);

/** Finds deleted customers too: the server lets no two customers of a tenant have one phone. */
export function findCustomerByPhone(database: Database, tenantId: string, phone: string, exceptId = '') {
  return findCustomer(database, tenantId, exceptId, hasPhone(database, tenantId, 'customers', phone));
}

export function findCustomerByName(database: Database, tenantId: string, name: string, exceptId = '') {
  return findCustomer(database, tenantId, exceptId, eq('name', name), LIVE);
}

export function findSupplierByName(database: Database, tenantId: string, name: string, exceptId = '') {
  return findSupplier(database, tenantId, exceptId, eq('name', name));
}

export function findSupplierByPhone(database: Database, tenantId: string, phone: string, exceptId = '') {
  return findSupplier(database, tenantId, exceptId, hasPhone(database, tenantId, 'suppliers', phone));
}

export function assertCustomerPhoneUnique(...search: Parameters<typeof findCustomerByPhone>): void {
  refuse('customer', 'phone', findCustomerByPhone(...search));
}

export function assertLiveCustomerPhoneUnique(database: Database, tenantId: string, phone: string): void {
  const isTaken = hasPhone(database, tenantId, 'customers', phone);
  refuse('customer', 'phone', findCustomer(database, tenantId, '', isTaken, LIVE));
}

export function assertCustomerNameUnique(...search: Parameters<typeof findCustomerByName>): void {
  refuse('customer', 'name', findCustomerByName(...search));
}

export function assertSupplierNameUnique(...search: Parameters<typeof findSupplierByName>): void {
  refuse('supplier', 'name', findSupplierByName(...search));
}

export function assertSupplierPhoneUnique(...search: Parameters<typeof findSupplierByPhone>): void {
  refuse('supplier', 'phone', findSupplierByPhone(...search));
}

function refuse(partner: PartnerType, field: IdentifyingField, other: { readonly id: string } | null): void {
  if (other) throw new DuplicatePartnerError(partner, field, other.id);
}

function findCustomer(
  database: Database,
  tenantId: string,
  exceptId: string,
  ...conditions: readonly Condition<RowOf<Customer>>[]
): RowOf<Customer> | null {
  return database
    .collection(Customer)
    .query(eq('tenant_id', tenantId), notEq('id', exceptId), ...conditions)
    .firstRow();
}

function findSupplier(
  database: Database,
  tenantId: string,
  exceptId: string,
  condition: Condition<RowOf<Supplier>>,
): RowOf<Supplier> | null {
  return database
    .collection(Supplier)
    .query(eq('tenant_id', tenantId), notEq('id', exceptId), LIVE, condition)
    .firstRow();
}
