import type { Database } from '@marwinto/object-store';
import { ValidationError } from '../database/index.ts';
import { findCustomerByPhone } from './duplicates.ts';

export const CUSTOMER_AUTO_PHONE_MAX_ATTEMPTS = 10;

/** Stands for the phone of a customer who gave none: no real number begins like it. */
export function generateUniqueCustomerPhone(
  database: Database,
  tenantId: string,
  random: () => number = Math.random,
): string {
  for (let attempt = 0; attempt < CUSTOMER_AUTO_PHONE_MAX_ATTEMPTS; attempt += 1) {
    const phone = `100${Math.floor(10_000_000 + random() * 90_000_000)}`;
    if (!findCustomerByPhone(database, tenantId, phone)) return phone;
  }
  throw new ValidationError('无法生成唯一手机号，请手动输入');
}
