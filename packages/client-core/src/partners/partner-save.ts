import type { Database } from '@marwinto/object-store';
import type { CatalogScope, PartnerSaveInput } from '@marwinto/shared/bridge';
import { unformatPhoneNumber } from '@marwinto/shared/text';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { ValidationError } from '../database/index.ts';
import { mayViewPhones } from '../reads/index.ts';
import type { CustomerService } from './customers.ts';
import { assertLiveCustomerPhoneUnique } from './duplicates.ts';
import type { SupplierService } from './suppliers.ts';

export interface PartnerRuntime {
  readonly customers: CustomerService;
  readonly suppliers: SupplierService;
}

/** Every field that the form sends, so that the compiler names a new one that isn't stored. */
type FormFields = Readonly<
  Record<Exclude<keyof PartnerSaveInput, 'partnerType' | 'id' | 'openingAmount'>, string | null | undefined>
>;

/** Creates a partner, or changes the one of the id. */
export async function savePartnerAdmin(
  database: Database,
  scope: CatalogScope,
  input: PartnerSaveInput,
  runtime: PartnerRuntime,
): Promise<{ readonly id: string }> {
  const { id, partnerType } = input;
  const isCustomer = partnerType === 'customer';
  if (id) {
    const updates = updatesOf(scope, input);
    await (isCustomer
      ? runtime.customers.updateCustomer(id, updates, scope)
      : runtime.suppliers.updateSupplier(id, updates, scope));
    return { id };
  }
  const created = await (isCustomer
    ? createCustomer(database, scope, input, runtime)
    : createSupplier(scope, input, runtime));
  return { id: created.id };
}

export async function deletePartnerAdmin(
  scope: CatalogScope,
  partnerType: PartnerType,
  id: string,
  { customers, suppliers }: PartnerRuntime,
): Promise<void> {
  await (partnerType === 'customer'
    ? customers.deleteCustomer(id, scope)
    : suppliers.deleteSupplier(id, scope));
}

/** The fields that the input has; an empty one clears the stored value. */
function updatesOf(scope: CatalogScope, { partnerType, ...input }: PartnerSaveInput) {
  const name = input.name?.trim();
  if (name === '') throw new ValidationError('名称不能为空');
  const phone = input.phone === undefined ? undefined : unformatPhoneNumber(input.phone ?? '');
  // A user who may not see the phone gets an empty field, and doesn't mean to clear it.
  const isHidden = phone === '' && !mayViewPhones(scope, partnerType);
  return {
    name,
    phone: isHidden ? undefined : phone,
    address: input.address === null ? '' : input.address,
    remark: input.remark === null ? '' : input.remark,
  } satisfies FormFields;
}

function createCustomer(
  database: Database,
  scope: CatalogScope,
  { name = '', openingAmount, ...input }: PartnerSaveInput,
  { customers }: PartnerRuntime,
) {
  const phone = unformatPhoneNumber(input.phone ?? '');
  if (phone) assertLiveCustomerPhoneUnique(database, scope.tenantId, phone);
  const { address, remark } = input;
  const profile = { name, phone, address, remark } satisfies FormFields;
  return customers.createOrGetCustomerByPhone(
    { ...profile, openingReceivable: openingAmount, autoGeneratePhoneIfMissing: true },
    scope,
  );
}

function createSupplier(
  scope: CatalogScope,
  { name = '', openingAmount, ...input }: PartnerSaveInput,
  { suppliers }: PartnerRuntime,
) {
  const phone = unformatPhoneNumber(input.phone ?? '');
  const profile = {
    name,
    phone,
    address: input.address ?? '',
    remark: input.remark ?? '',
  } satisfies FormFields;
  if (!openingAmount) return suppliers.createSupplier(profile, scope);
  return suppliers.createSupplierWithOpeningBalance({ ...profile, openingPayable: openingAmount }, scope);
}
