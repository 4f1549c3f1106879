import type { CatalogScope } from '@marwinto/shared/bridge';
import { openShop } from '@marwinto/tools/shop';
import { createDatabaseLocalStorage, createOfflineWritePolicy } from '../../database/index.ts';
import { createClientRuntime } from '../client-runtime.ts';

interface Place {
  readonly shopId: string;
  readonly userId: string;
  readonly supplierId: string;
}

const unreachable = () => Promise.reject(new Error('There is no server'));

/** A shop with years of history whose owner writes documents, one of its suppliers, and all services but a server. */
export async function openLargeShop() {
  const { database, tenantId, close } = openShop({ skus: 100_000, movements: 1_000_000 });
  const runtime = createClientRuntime({
    database,
    storage: createDatabaseLocalStorage(database),
    offlineWrites: createOfflineWritePolicy({
      salesOnly: true,
      pending: () => false,
      isOffline: async () => false,
    }),
    transport: { pull: unreachable, push: unreachable },
    syncOptions: { tenantId },
    v2Executor: unreachable,
  });
  const place = database.storage.first<Place>(
    `select shop_id as shopId, created_by as userId, supplier_id as supplierId from purchase_orders
    where supplier_id in (select id from suppliers where is_deleted = 0) limit 1`,
  );
  if (!place) throw new Error('The shop has never bought anything');
  const { supplierId, ...user } = place;
  const scope: CatalogScope = { online: true, tenantId, ...user, permissions: ['*'] };
  await runtime.inventory.ensureProjectionReadyForTenant(tenantId);
  return {
    database,
    runtime,
    scope,
    supplierId,
    close() {
      runtime.dispose();
      close();
    },
  };
}
