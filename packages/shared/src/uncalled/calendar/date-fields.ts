/** The date columns of stored records. */
export const DATE_FIELDS = {
  created_at: { name: 'created_at', required: true },
  last_modified: { name: 'last_modified', required: true },
  receipt_date: { name: 'receipt_date', required: true },
  payment_date: { name: 'payment_date', required: true },
  expense_date: { name: 'expense_date', required: true },
  flow_date: { name: 'flow_date', required: true },
  check_date: { name: 'check_date', required: true },
  bill_date: { name: 'bill_date', required: true },
  operated_at: { name: 'operated_at', required: false },
  expires_at: { name: 'expires_at', required: false },
  deleted_at: { name: 'deleted_at', required: false },
  cancelled_at: { name: 'cancelled_at', required: false },
  completed_at: { name: 'completed_at', required: false },
  effective_at: { name: 'effective_at', required: false },
  last_login_at: { name: 'last_login_at', required: false },
  birthday: { name: 'birthday', required: false },
} as const;

/** A stored record holds no date where it must hold one. */
export class DateConversionError extends Error {
  override readonly name = 'DateConversionError';
  readonly fieldName: string;
  readonly value: unknown;
  readonly recordId: string | undefined;

  constructor(fieldName: string, value: unknown, recordId?: string) {
    const record = recordId ? ` (record: ${recordId})` : '';
    super(`Invalid date value for required field "${fieldName}": ${JSON.stringify(value)}${record}`);
    this.fieldName = fieldName;
    this.value = value;
    this.recordId = recordId;
  }
}
