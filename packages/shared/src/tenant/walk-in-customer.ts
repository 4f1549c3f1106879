import { SYSTEM_SEED_PROTECTED_ERROR_CODE } from './seed-data.ts';

/** The one customer of anonymous counter trade, known by its phone number. */
export const DEFAULT_CUSTOMER = {
  PHONE: '13900000000',
  NAME: '散户',
  PINYIN: 'sanhu',
  /** The JSON text that a customer row stores. */
  TAGS: '["系统默认"]',
} as const;

type Text = string | null | undefined;
export type DefaultCustomerField = 'phone' | 'name';
export type DefaultCustomerOperation = 'create' | 'update' | 'delete';

export interface CustomerIdentity {
  readonly name?: Text;
  readonly phone?: Text;
}

export interface DefaultCustomerWrite {
  readonly operation: DefaultCustomerOperation;
  /** The values that the row will hold. */
  readonly incoming: CustomerIdentity & { readonly isDeleted?: boolean | undefined };
  /** The stored row; absent for a create. */
  readonly existing?: CustomerIdentity | null | undefined;
}

export type DefaultCustomerWriteDecision =
  | { readonly ok: true }
  | { readonly ok: false; readonly message: string; readonly field?: DefaultCustomerField };

export class DefaultCustomerProtectedError extends Error {
  override readonly name = 'DefaultCustomerProtectedError';
  readonly code = SYSTEM_SEED_PROTECTED_ERROR_CODE;
  /** The input that collides with the walk-in customer. */
  readonly field: DefaultCustomerField | undefined;

  constructor(message: string, field?: DefaultCustomerField) {
    super(message);
    this.field = field;
  }
}

/** For stored phones, which are compared as they stand; input goes through `isReservedDefaultCustomerPhone`. */
export function isDefaultCustomer(phone: string): boolean {
  return phone === DEFAULT_CUSTOMER.PHONE;
}

export function isDefaultCustomerByRecord(customer: { readonly phone?: Text } | null | undefined): boolean {
  return customer?.phone === DEFAULT_CUSTOMER.PHONE;
}

/** A sale without a customer is a walk-in sale. */
export function isWalkInRetailSnapshot(snapshot: { readonly phone?: Text } | null | undefined): boolean {
  return !snapshot || isDefaultCustomerByRecord(snapshot);
}

export function isReservedDefaultCustomerName(name: Text): boolean {
  return name?.trim() === DEFAULT_CUSTOMER.NAME;
}

export function isReservedDefaultCustomerPhone(phone: Text): boolean {
  return phone?.trim() === DEFAULT_CUSTOMER.PHONE;
}

export function defaultCustomerProtectedMessage(
  action: DefaultCustomerOperation,
  field?: DefaultCustomerField,
): string {
  const { NAME } = DEFAULT_CUSTOMER;
  if (field === 'phone') return `该手机号为系统预置「${NAME}」专用，不可占用`;
  if (field === 'name') return `「${NAME}」是系统预置客户，不可占用该名称`;
  if (action === 'create') return `「${NAME}」是系统预置客户，不可新建同名或同号客户`;
  return `「${NAME}」是系统预置客户，不可${action === 'update' ? '修改' : '删除'}`;
}

/** Whether a write of a customer row leaves the walk-in customer, its phone and its name alone. */
export function evaluateDefaultCustomerWrite(write: DefaultCustomerWrite): DefaultCustomerWriteDecision {
  return write.operation === 'create' ? evaluateCreate(write.incoming) : evaluateChange(write);
}

function evaluateCreate(incoming: CustomerIdentity): DefaultCustomerWriteDecision {
  const takesPhone = isReservedDefaultCustomerPhone(incoming.phone);
  const takesName = isReservedDefaultCustomerName(incoming.name);
  // A row with both the phone and the name is the walk-in customer itself.
  if (takesPhone === takesName) return { ok: true };
  return refusal('create', takesPhone ? 'phone' : 'name');
}

function evaluateChange({
  operation,
  incoming,
  existing,
}: DefaultCustomerWrite): DefaultCustomerWriteDecision {
  const deletes = operation === 'delete' || incoming.isDeleted === true;
  if (isReservedDefaultCustomerPhone(existing?.phone)) return refusal(deletes ? 'delete' : 'update');
  if (deletes) return { ok: true };

  const takesName = isReservedDefaultCustomerName(incoming.name);
  const hadName = isReservedDefaultCustomerName(existing?.name);
  if (isReservedDefaultCustomerPhone(incoming.phone)) {
    // A row of that name becomes the walk-in customer by taking its phone.
    return takesName || hadName ? { ok: true } : refusal(operation, 'phone');
  }
  return takesName && !hadName ? refusal(operation, 'name') : { ok: true };
}

function refusal(
  action: DefaultCustomerOperation,
  field?: DefaultCustomerField,
): DefaultCustomerWriteDecision {
  return { ok: false, message: defaultCustomerProtectedMessage(action, field), ...(field && { field }) };
}

/**
 * Stricter than the decision on a create: an ordinary new customer never becomes the walk-in customer, not even
 * with both its phone and its name.
 */
export function assertDefaultCustomerCreatable(input: CustomerIdentity): void {
  if (isReservedDefaultCustomerPhone(input.phone)) throw protectedError('create', 'phone');
  if (isReservedDefaultCustomerName(input.name)) throw protectedError('create', 'name');
}

function protectedError(
  action: DefaultCustomerOperation,
  field: DefaultCustomerField,
): DefaultCustomerProtectedError {
  return new DefaultCustomerProtectedError(defaultCustomerProtectedMessage(action, field), field);
}

export function assertDefaultCustomerMutable(
  record: CustomerIdentity,
  action: 'update' | 'delete',
  patch: DefaultCustomerWrite['incoming'] = {},
): void {
  const decision = evaluateDefaultCustomerWrite({
    operation: action,
    incoming: {
      name: patch.name ?? record.name,
      phone: patch.phone ?? record.phone,
      isDeleted: action === 'delete' || patch.isDeleted,
    },
    existing: record,
  });
  if (!decision.ok) throw new DefaultCustomerProtectedError(decision.message, decision.field);
}
