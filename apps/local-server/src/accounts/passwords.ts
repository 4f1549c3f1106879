import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';

const SALT_BYTES = 16;
const KEY_BYTES = 32;

export function hashPassword(password: string): string {
  const salt = randomBytes(SALT_BYTES);
  return `${salt.toString('base64url')}.${keyOf(password, salt).toString('base64url')}`;
}

/** Stands in place of a hash for those who only ever sign in by code. */
export const NO_PASSWORD = '';

export function isPassword(password: string, hash: string): boolean {
  if (hash === NO_PASSWORD) return false;
  const [salt = '', key = ''] = hash.split('.');
  return timingSafeEqual(keyOf(password, Buffer.from(salt, 'base64url')), Buffer.from(key, 'base64url'));
}

function keyOf(password: string, salt: Buffer): Buffer {
  return scryptSync(password, salt, KEY_BYTES);
}
