import { OPENING_BALANCE_ADJUSTMENT } from '../finance/opening-balance.ts';
import type { SyncRecord } from '../sync/payload.ts';
import { isDefaultCustomerByRecord, isReservedDefaultCustomerName } from '../tenant/walk-in-customer.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';
import { readText, type SyncWrite } from './decision.ts';
import { CUSTOMER_AR_REFERENCE_TYPES, resolveRetailEffectCause } from './retail-effects.ts';

/** What only the receiver of a row knows of it. */
export interface WriteSurroundings {
  /** The row that gives way to it. */
  readonly stored: SyncRecord | undefined;
  /** What that one becomes, each value in the form in which it is stored. */
  readonly result: SyncRecord | undefined;
  /** Whether the customer or supplier whom it names is created together with it. */
  readonly isOfNewPartner: boolean;
}

/** By what a SKU is found, and at what price it is sold. */
const SKU_OFFER_FIELDS = [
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
 * The write that a pushed row comes to. Some rights are given for what a till does on the way of a sale, and a row by
 * itself can claim to be part of that.
 */
export function resolveActualWrite(
  write: SyncWrite,
  { stored, result, isOfNewPartner }: WriteSurroundings,
): SyncWrite {
  const { record } = write;
  switch (write.table) {
    case 'customers':
      if (!stored || isBroughtBack(record, stored)) return write;
      return { ...write, record: { ...record, syncWriteAction: undefined } };
    case 'product_skus':
      // Whoever sells completes SKUs. What they are and cost is the product's.
      return !record.isDeleted && SKU_OFFER_FIELDS.some((field) => result?.[field] !== stored?.[field])
        ? { table: 'products', operation: 'update', record: {} }
        : write;
    case 'payments':
      // No sale pays anybody: the right to sell isn't the one to pay.
      return typeof resolveRetailEffectCause(readText(record, 'referenceType')) === 'object'
        ? { ...write, record: { ...record, referenceType: undefined } }
        : write;
    case 'partner_ar_flows':
    case 'partner_wallet_flows':
      return (record.referenceType === REFERENCE_TYPES.ADJUSTMENT && !isOfNewPartner) ||
        isForeignToCustomer(write)
        ? { ...write, record: { ...record, referenceType: OPENING_BALANCE_ADJUSTMENT } }
        : write;
    default:
      return write;
  }
}

/** No purchase, count or transfer changes what a customer owes. */
function isForeignToCustomer({ table, record }: SyncWrite): boolean {
  const isDebt = table === 'partner_ar_flows' && record.partnerType === 'customer';
  return isDebt && !CUSTOMER_AR_REFERENCE_TYPES.includes(readText(record, 'referenceType') ?? '');
}

/** Creating a customer brings a deleted one back, and gives the walk-in customer his number again. */
function isBroughtBack(record: SyncRecord, stored: SyncRecord): boolean {
  const isWalkIn = isDefaultCustomerByRecord(stored) || isReservedDefaultCustomerName(String(stored.name));
  return stored.isDeleted === true || (isWalkIn && isDefaultCustomerByRecord(record));
}
