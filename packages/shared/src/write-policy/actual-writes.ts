import { OPENING_BALANCE_ADJUSTMENT } from '../finance/opening-balance.ts';
import { canonicalizeProductCodeIdentity } from '../naming/product-code.ts';
import type { SyncRecord } from '../sync/payload.ts';
import { isDefaultCustomerByRecord, isReservedDefaultCustomerName } from '../tenant/walk-in-customer.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';
import { readText, type SyncWrite } from './decision.ts';
import { CUSTOMER_AR_REFERENCE_TYPES, resolveRetailEffectCause } from './retail-effects.ts';

/** The facts about a pushed row that only its receiver has. */
export interface WriteSurroundings {
  /** The stored row that the pushed one replaces. */
  readonly stored: SyncRecord | undefined;
  /** Whether the customer or supplier of the row is created in the same push. */
  readonly isOfNewPartner: boolean;
}

/** The fields that identify and price a SKU. */
const SKU_OFFER_FIELDS = [
  'id',
  'businessId',
  'productBusinessId',
  'productId',
  'colorId',
  'sizeId',
  'sku',
  'barcode',
  'costPrice',
  'retailPrice',
  'isPackPrice',
  'isLatest',
] as const;

/**
 * The write that a pushed row really is; `record` is the whole row as it will be stored. Some rights cover only what a
 * till writes on the way to a sale, and a row could claim falsely to be part of one.
 */
export function resolveActualWrite(
  write: SyncWrite,
  { stored, isOfNewPartner }: WriteSurroundings,
): SyncWrite {
  const { record } = write;
  switch (write.table) {
    case 'customers':
      if (!stored || isBroughtBack(record, stored)) return write;
      return { ...write, record: { ...record, syncWriteAction: undefined } };
    case 'products':
      // Returned goods restore their deleted product, so this needs only the right to write SKUs.
      return stored && isOnlyThereAgain(record, stored) ? { ...write, table: 'product_skus' } : write;
    case 'product_skus':
      // Sellers may complete a SKU, but changing its identity or price counts as editing its product.
      return stored && !record.isDeleted && SKU_OFFER_FIELDS.some((field) => record[field] !== stored[field])
        ? { table: 'products', operation: 'update', record: {} }
        : write;
    case 'payments':
      // No sale writes payments, so a payment that names one as its cause is judged by the right to pay.
      return typeof resolveRetailEffectCause(readText(record, 'referenceType')) === 'object'
        ? { ...write, record: { ...record, referenceType: undefined } }
        : write;
    case 'partner_wallet_flows':
      // No document writes deposit rows, so they need the right to take in or pay out money, whatever they refer to.
      return { ...write, record: { ...record, referenceType: depositTypeOf(record) } };
    case 'partner_ar_flows':
      return (record.referenceType === REFERENCE_TYPES.ADJUSTMENT && !isOfNewPartner) ||
        isForeignToCustomer(write)
        ? { ...write, record: { ...record, referenceType: OPENING_BALANCE_ADJUSTMENT } }
        : write;
    default:
      return write;
  }
}

function depositTypeOf({ partnerType }: SyncRecord): string {
  return partnerType === 'customer' ? REFERENCE_TYPES.MANUAL_RECEIPT : REFERENCE_TYPES.MANUAL_PAYMENT;
}

const FIELDS_OF_RETURN = [
  'isDeleted',
  'eventType',
  'code',
  'pinyin',
  'createdAt',
  'updatedAt',
  'lastModified',
];

function isOnlyThereAgain(record: SyncRecord, stored: SyncRecord): boolean {
  const isThereAgain = stored.isDeleted === true && record.isDeleted === false;
  return (
    isThereAgain &&
    isOwnCode(readText(record, 'code'), readText(stored, 'code')) &&
    Object.keys(record).every((field) => FIELDS_OF_RETURN.includes(field) || record[field] === stored[field])
  );
}

/** A restored product gets letters behind its code (`A1~B`) when another product has taken the code meanwhile. */
function isOwnCode(code = '', ownCode = ''): boolean {
  const [, beforeLetters] = /^(.+)~[A-Z]+$/.exec(code) ?? [];
  return (
    code === ownCode ||
    (beforeLetters !== undefined && canonicalizeProductCodeIdentity(ownCode).startsWith(beforeLetters))
  );
}

/** Purchases, counts and transfers never change what a customer owes. */
function isForeignToCustomer({ table, record }: SyncWrite): boolean {
  const isDebt = table === 'partner_ar_flows' && record.partnerType === 'customer';
  return isDebt && !CUSTOMER_AR_REFERENCE_TYPES.includes(readText(record, 'referenceType') ?? '');
}

/** Creating a customer can restore a deleted one, or give the walk-in customer its number again. */
function isBroughtBack(record: SyncRecord, stored: SyncRecord): boolean {
  const isWalkIn = isReservedDefaultCustomerName(readText(stored, 'name'));
  const getsNumber = isDefaultCustomerByRecord(record) && !isDefaultCustomerByRecord(stored);
  return stored.isDeleted === true || (isWalkIn && getsNumber);
}
