import type { LoginData } from '@marwinto/client-core/server';
import { authLoginResponseDataSchema } from '@marwinto/shared/server-api';
import type { CredentialStore } from '../services/index.ts';

export interface RestoredLogin {
  readonly data: LoginData;
  readonly verified: boolean;
}

/**
 * Without `verified` the login is as the server has just given it. Every check of a login ends here, and as a rule
 * nothing has changed: a sale must not wait for the disk then, nor fail with it.
 */
export function storeLogin(storage: CredentialStore, data: LoginData, verified?: boolean): void {
  const text = JSON.stringify({ ...data, catalogVerified: verified });
  if (text !== storage.read()) storage.write(text);
}

/** The login of the last time, or nothing. What can't be read is removed. */
export function restoreLogin(storage: CredentialStore): RestoredLogin | null {
  try {
    const text = storage.read();
    if (!text) return null;
    const stored = JSON.parse(text);
    return { data: authLoginResponseDataSchema.parse(stored), verified: stored.catalogVerified === true };
  } catch {
    storage.clear();
    return null;
  }
}
