import { join } from 'node:path';
import { openSecrets, type SecretStore } from '@marwinto/desktop-host';
import { type CatalogReader, createCatalogReader } from '../catalog-host/index.ts';
import type { CredentialStore } from '../services/index.ts';
import { restoreLogin } from '../session/index.ts';
import { readDeviceId } from './device-id.ts';

/** The parts of the account that belong to this machine, whoever is signed in. */
export interface LocalParts {
  readonly deviceId: string;
  /** Undefined if there is no key to encrypt with. Then nobody can sign in, and the page says why. */
  readonly secrets: SecretStore | undefined;
  readonly readCatalog: CatalogReader;
}

export interface LocalPartsOptions {
  /** The application's data directory. */
  readonly directory: string;
  readonly workerProgram: string;
}

/** None of it needs the window or the server. The worker of the last user starts too, but opens nothing yet. */
export async function openLocalParts({ directory, workerProgram }: LocalPartsOptions): Promise<LocalParts> {
  const deviceId = readDeviceId(directory);
  const secrets = await openSecrets(join(directory, 'credentials')).catch(() => undefined);
  const readCatalog = createCatalogReader({ program: workerProgram });
  const stored = restoreLogin(credentialStore(secrets, 'login'));
  if (stored?.verified) {
    const { tenantId, id: userId, shopId } = stored.data.user;
    readCatalog.prepare(directory, { tenantId, userId, shopId });
    // The first request of all loads Node's client, and the page would have to wait for that. The worker goes first.
    setImmediate(() => void fetch('data:,').catch(() => undefined));
  }
  return { deviceId, secrets, readCatalog };
}

export function credentialStore(
  secrets: SecretStore | undefined,
  name: 'login' | 'settings',
): CredentialStore {
  return {
    read: () => secrets?.read(name),
    write: (text) => secrets?.write(name, text),
    clear: () => secrets?.clear(name),
  };
}
