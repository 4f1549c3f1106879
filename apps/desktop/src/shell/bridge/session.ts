/*
 * Serves login, logout, the change of shop, and the small services around them, such as
 * connectivity and the clipboard. Whatever may change the account or the shop runs through one
 * helper, which reports the change after it has succeeded. Before the page leaves an account, it
 * can ask whether changes are still pending, which first tries to upload them.
 */
import type { DesktopHost } from '@marwinto/desktop-host';
import type { SESSION_OPERATIONS, SessionSnapshot } from '@marwinto/shared/bridge';
import type { DesktopSession } from '../session/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import type { FamilyServices } from './family.ts';
import { tryUpload } from './upload.ts';

export interface SessionParts {
  readonly session: DesktopSession;
  readonly deviceId: string;
  /** Whether the system can encrypt the login that is to be stored. */
  readonly canStoreCredentials: () => boolean;
  /**
   * The null is a third state beside true and false, and goes to the page unchanged.
   */
  readonly getReachable: () => boolean | null;
  readonly window: Pick<DesktopHost, 'copyText' | 'saveFile'>;
  /** Called when the account or the shop is another one. */
  readonly onSessionChange: () => void;
}

export function sessionServices(
  catalog: CatalogClient,
  { session, deviceId, canStoreCredentials, getReachable, window, onSessionChange }: SessionParts,
) {
  // The callback runs only if the change succeeds, and before the caller gets the result. A change
  // that throws leaves it uncalled.
  async function changing<Result>(change: () => Result | Promise<Result>): Promise<Result> {
    const result = await change();
    onSessionChange();
    return result;
  }

  return {
    currentSession: async () => session.snapshot(),
    sendCode: (phone) => session.sendCode(phone),
    async login(phone, code) {
      // Checked before the session is asked to log in, so no login is made that couldn't be
      // stored.
      if (!canStoreCredentials()) throw new Error('系统凭据存储不可用');
      return await changing(() => session.login(phone, code, deviceId));
    },
    setupInitialPassword: (input) => changing(() => session.setupInitialPassword(input)),
    async assertNoPendingChanges() {
      await tryUpload(catalog, getReachable);
      // The upload has asked for the rights, which may be gone.
      if (!session.snapshot()?.canReadCatalog) await tryUpload(catalog, getReachable, { action: 'handIn' });
      // Comes last, so that it judges what the upload attempts have left.
      return await catalog.run('assertNoPendingChanges', []);
    },
    logout: () => changing(() => session.logout()),
    // present stands inside the change: if the switch gives no snapshot, it throws and
    // onSessionChange isn't called.
    switchShop: (shopId) => changing(async () => present(await session.switchShop(shopId))),
    getConnectivityState: async () => getReachable(),
    async copyText(text) {
      await window.copyText(text);
      return true;
    },
    // Without a diagnostic the file holds the text null. JSON.stringify of undefined would give no
    // string to save.
    exportMigrationDiagnostic: () =>
      window.saveFile(
        'migration-diagnostic.json',
        JSON.stringify(catalog.migrationDiagnostic ?? null, null, 2),
      ),
  } satisfies FamilyServices<typeof SESSION_OPERATIONS>;
}

function present(snapshot: SessionSnapshot | null): SessionSnapshot {
  if (!snapshot) throw new Error('请先完成登录');
  return snapshot;
}
