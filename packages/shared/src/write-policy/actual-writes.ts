import { OPENING_BALANCE_ADJUSTMENT } from '../finance/opening-balance.ts';
import { canonicalizeProductCodeIdentity } from '../naming/product-code.ts';
import type { SyncRecord } from '../sync/payload.ts';
import { isDefaultCustomerByRecord, isReservedDefaultCustomerName } from '../tenant/walk-in-customer.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';
import { readText, type SyncWrite } from './decision.ts';
import { CUSTOMER_AR_REFERENCE_TYPES, resolveRetailEffectCause } from './retail-effects.ts';

/** What only the receiver of a row knows of it. */
export interface WriteSurroundings {
  /** The row that gives way to it. */
  readonly stored: SyncRecord | undefined;
  /** Whether the customer or supplier whom it names is created together with it. */
  readonly isOfNewPartner: boolean;
}

/** By what a SKU is found, and at what price it is sold. */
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
 * The write that a pushed row comes to, whose record is as it will be stored. Some rights are given for what a till does on
 * the way of a sale, and a row by itself can claim to be part of that.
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
      // Goods that come back bring their product along, whoever takes them.
      return stored && isOnlyThereAgain(record, stored) ? { ...write, table: 'product_skus' } : write;
    case 'product_skus':
      // Whoever sells completes SKUs. What they are and cost is the product's.
      return stored && !record.isDeleted && SKU_OFFER_FIELDS.some((field) => record[field] !== stored[field])
        ? { table: 'products', operation: 'update', record: {} }
        : write;
    case 'payments':
      // No sale pays anybody: the right to sell isn't the one to pay.
      return typeof resolveRetailEffectCause(readText(record, 'referenceType')) === 'object'
        ? { ...write, record: { ...record, referenceType: undefined } }
        : write;
    case 'partner_wallet_flows':
      // No document moves a deposit: somebody takes it in, or pays it out.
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

/** Another product may have its code by now: then it has letters behind it. */
function isOwnCode(code = '', ownCode = ''): boolean {
  const [, beforeLetters] = /^(.+)~[A-Z]+$/.exec(code) ?? [];
  return (
    code === ownCode ||
    (beforeLetters !== undefined && canonicalizeProductCodeIdentity(ownCode).startsWith(beforeLetters))
  );
}

/** No purchase, count or transfer changes what a customer owes. */
function isForeignToCustomer({ table, record }: SyncWrite): boolean {
  const isDebt = table === 'partner_ar_flows' && record.partnerType === 'customer';
  return isDebt && !CUSTOMER_AR_REFERENCE_TYPES.includes(readText(record, 'referenceType') ?? '');
}

/** Creating a customer brings a deleted one back, and gives the walk-in customer his number again. */
function isBroughtBack(record: SyncRecord, stored: SyncRecord): boolean {
  const isWalkIn = isReservedDefaultCustomerName(readText(stored, 'name'));
  const getsNumber = isDefaultCustomerByRecord(record) && !isDefaultCustomerByRecord(stored);
  return stored.isDeleted === true || (isWalkIn && getsNumber);
}
