/** How the numbers of money documents begin, and those of the documents that take them back. */
export const RECEIPT_PREFIXES = { create: 'RCT-', cancel: 'RCT-CAN-' } as const;
export const PAYMENT_PREFIXES = { create: 'PMT-', cancel: 'PMT-CAN-' } as const;
export const EXPENSE_REVERSE_PREFIX = 'REV-';
