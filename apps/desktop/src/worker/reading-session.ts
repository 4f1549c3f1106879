import { setTimeout as sleep } from 'node:timers/promises';
import { MOBILE_MODEL_CLASSES } from '@marwinto/client-core/database';
import { OperationLogService } from '@marwinto/client-core/master-data';
import { PartnerReportService } from '@marwinto/client-core/partner-reports';
import {
  fetchInventoryProjectionReadiness,
  registerDefaultBaseUnitReader,
} from '@marwinto/client-core/reads';
import {
  hydrateRetailPointsFromDatabase,
  hydrateRetailSettlementFromDatabase,
} from '@marwinto/client-core/tenant-settings';
import { Database, getLastPulledAt, type Storage } from '@marwinto/object-store';
import type { CatalogAction, CatalogScope, LongReadName } from '@marwinto/shared/bridge';
import type { CatalogSession } from './catalog-worker.ts';
import { createLongReads } from './handlers/index.ts';
import { offlineWrites } from './host.ts';
import { LEFT_TO_THE_TILL, type RunAnswer, type SyncTransport } from './messages.ts';
import { openCatalogForReading } from './storage.ts';
import { TenantUnits } from './tenant-settings.ts';

/** How long a read waits for the writing worker, which mostly has its work at the start done within a moment. */
const PATIENCE_MS = 2000;
const PAUSE_MS = 50;

/** Thrown where only the worker that writes can answer: it fills the file, migrates it and adds up the stock. */
class LeftToTheTillError extends Error {
  override readonly name = 'LeftToTheTillError';
  readonly code = LEFT_TO_THE_TILL;
}

/** Reads the catalog in the working directory beside the worker that writes it. */
export async function openReadingSession(_server: SyncTransport, tenantId: string): Promise<CatalogSession> {
  return new ReadingSession(tenantId, openFile());
}

function openFile(): Storage {
  try {
    return openCatalogForReading();
  } catch (error) {
    throw new LeftToTheTillError('The catalog can not be read yet', { cause: error });
  }
}

class ReadingSession implements CatalogSession {
  private readonly tenantId: string;
  private readonly storage: Storage;
  private readonly database: Database;
  private readonly units = new TenantUnits();
  private readonly handlers: ReturnType<typeof createLongReads>;

  constructor(tenantId: string, storage: Storage) {
    this.tenantId = tenantId;
    this.storage = storage;
    this.database = new Database(storage, MOBILE_MODEL_CLASSES);
    registerDefaultBaseUnitReader(this.units.readBaseUnit);
    this.handlers = createLongReads({
      database: this.database,
      runtime: {
        log: new OperationLogService(this.database, offlineWrites),
        partnerReports: new PartnerReportService(this.database),
        inventory: { ensureProjectionReadyForTenant: async () => this.assertStockIsAddedUp() },
      },
    });
  }

  async run(scope: CatalogScope, action: CatalogAction): Promise<RunAnswer> {
    if (!getLastPulledAt(this.database)) throw new LeftToTheTillError('The catalog is still empty');
    this.learnSettings(scope);
    const limit = performance.now() + PATIENCE_MS;
    while (true) {
      try {
        return { answer: await this.storage.snapshot(() => this.read(scope, action)) };
      } catch (error) {
        if (!(error instanceof LeftToTheTillError) || performance.now() > limit) throw error;
      }
      await sleep(PAUSE_MS);
    }
  }

  async close(): Promise<void> {
    this.storage.close();
  }

  /** Takes over the settings before each run, because they may have changed since the last one. */
  private learnSettings(scope: CatalogScope): void {
    this.units.learn(scope);
    hydrateRetailSettlementFromDatabase(this.database, this.tenantId);
    hydrateRetailPointsFromDatabase(this.database, this.tenantId);
  }

  private async read(scope: CatalogScope, { name, args }: CatalogAction): Promise<unknown> {
    // The table is typed by name; here a name and its arguments have travelled together.
    const handle = this.handlers[name as LongReadName] as (...given: readonly unknown[]) => unknown;
    return await handle(scope, ...args);
  }

  private assertStockIsAddedUp(): void {
    const { useProjectionTable } = fetchInventoryProjectionReadiness(this.database, this.tenantId);
    if (!useProjectionTable) throw new LeftToTheTillError('The stock is still being added up');
  }
}
