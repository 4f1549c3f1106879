import type { LoginData } from '@marwinto/client-core/server';
import { authLoginResponseDataSchema } from '@marwinto/shared/server-api';
import type { CredentialStore } from '../services/index.ts';

export interface RestoredLogin {
  readonly data: LoginData;
  readonly verified: boolean;
}

/**
 * Stores the login, without `verified` as the server has just given it. Each check of a login ends here, and mostly
 * nothing has changed: a sale must not wait for the disk then, nor fail with it.
 */
export function storeLogin(storage: CredentialStore, data: LoginData, verified?: boolean): void {
  const text = JSON.stringify({ ...data, catalogVerified: verified });
  if (text !== storage.read()) storage.write(text);
}

/** The login that was stored last, or null. One that can't be read is removed. */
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
