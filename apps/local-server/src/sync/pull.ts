import {
  readRetailPointsSettingsFromTenantSettings,
  readRetailSettlementSettingsFromTenantSettings,
} from '@marwinto/shared/server-api';
import {
  buildSyncPullPlanKey,
  decodeSyncPullCursor,
  encodeSyncPullCursor,
  normalizeSyncPullPageSize,
  type SyncPullCursor,
  type SyncPullRequest,
} from '@marwinto/shared/sync';
import { getSyncTablesForMobileSchemaVersion } from '@marwinto/shared/tables';
import { resolveMigrationFullBackfillTables } from '@marwinto/shared/tenant';
import type { Backend } from '../backend.ts';
import { Refusal } from '../http/refusal.ts';
import { loadSettings } from '../settings/handlers.ts';
import type { SqlRow } from '../store/index.ts';

interface PulledRow {
  readonly stamp: number;
  readonly born: number;
  /** Null for what was removed for good. */
  readonly body: string | null;
  readonly id: string;
}

interface Range {
  readonly tenantId: string;
  readonly after: number;
  readonly until: number;
  /** A client without any rows has none to remove. */
  readonly withTombstones: boolean;
}

const CURSOR_EXPIRED = 'CATALOG_CURSOR_EXPIRED';
const ROW_COLUMNS = 'stamp, born, body, id';

/** One page of all that has changed in the tenant's shops, as JSON text: rows go out as they are stored. */
export function pullPage(
  backend: Backend,
  tenantId: string,
  request: SyncPullRequest,
  pageSize = normalizeSyncPullPageSize(request.page?.limit),
): string {
  const { lastPulledAt, schemaVersion, migration } = request;
  const { rows } = backend;
  const isForgotten = lastPulledAt > 0 && lastPulledAt < rows.oldestKnownStamp;
  if (isForgotten || lastPulledAt > rows.newestStamp) throw new Refusal(410, CURSOR_EXPIRED, CURSOR_EXPIRED);

  const tables = getSyncTablesForMobileSchemaVersion(schemaVersion);
  const planKey = buildSyncPullPlanKey(tables);
  const place = request.page?.cursor
    ? readCursor(request.page.cursor, { tenantId, schemaVersion, planKey })
    : undefined;
  const until = place?.until ?? rows.newestStamp;
  const whole = new Set(migration ? resolveMigrationFullBackfillTables(migration, schemaVersion) : []);

  const pages: string[] = [];
  let room = pageSize;
  let next: Pick<SyncPullCursor, 'table' | 'afterLastModifiedMs'> | undefined;
  for (const table of tables.slice(place ? tables.indexOf(place.table) : 0)) {
    const start = table === place?.table ? place.afterLastModifiedMs : null;
    const range: Range = {
      tenantId,
      after: start ?? (whole.has(table) ? 0 : lastPulledAt),
      until: whole.has(table) ? Number.MAX_SAFE_INTEGER : until,
      withTombstones: lastPulledAt > 0,
    };
    const found = readRows(backend, table, range, room + 1);
    const taken = found.slice(0, room);
    if (taken.length > 0) pages.push(`${JSON.stringify(table)}:${changesOf(taken, lastPulledAt)}`);
    if (found.length > room) {
      next = { table, afterLastModifiedMs: taken.at(-1)?.stamp ?? start };
      break;
    }
    room -= taken.length;
  }

  const nextCursor = next
    ? encodeSyncPullCursor({ v: 3, tenantId, until: Math.max(until, 1), schemaVersion, planKey, ...next })
    : null;
  const end = { timestamp: until, page: { nextCursor }, ...(next ? {} : readRetail(backend, tenantId)) };
  return `{"changes":{${pages.join(',')}},${JSON.stringify(end).slice(1)}`;
}

function readCursor(
  text: string,
  expected: Pick<SyncPullCursor, 'tenantId' | 'schemaVersion' | 'planKey'>,
): SyncPullCursor {
  const cursor = decodeSyncPullCursor(text);
  const isOfThisPull =
    cursor?.tenantId === expected.tenantId &&
    cursor.schemaVersion === expected.schemaVersion &&
    cursor.planKey === expected.planKey;
  if (isOfThisPull) return cursor;
  throw rejectedCursor();
}

export function rejectedCursor(): Refusal {
  return new Refusal(409, 'PULL_CURSOR_REJECTED', '同步进度已失效，请重新同步');
}

function readRows({ database }: Backend, table: string, range: Range, limit: number): PulledRow[] {
  const { tenantId, after, until } = range;
  const rows = `select ${ROW_COLUMNS} from ${table} where tenant_id = ? and stamp > ? and stamp <= ?`;
  // What was removed and came back is there.
  const tombstones = `select stamp, 0, null, id from tombstones as gone
    where tenant_id = ? and stamp > ? and stamp <= ? and table_name = ?
    and not exists (select 1 from ${table} as back where back.id = gone.id and back.tenant_id = gone.tenant_id)`;
  const found = range.withTombstones
    ? database.all(
        `${rows} union all ${tombstones} order by stamp limit ?`,
        ...[tenantId, after, until],
        ...[tenantId, after, until, table],
        limit,
      )
    : database.all(`${rows} order by stamp limit ?`, tenantId, after, until, limit);
  return found.map(readRow);
}

function readRow({ stamp, born, body, id }: SqlRow): PulledRow {
  return {
    stamp: Number(stamp),
    born: Number(born),
    body: body === null ? null : String(body),
    id: String(id),
  };
}

function changesOf(rows: readonly PulledRow[], lastPulledAt: number): string {
  const created: string[] = [];
  const updated: string[] = [];
  const deleted: string[] = [];
  for (const { born, body, id } of rows) {
    if (body === null) deleted.push(id);
    else (born > lastPulledAt ? created : updated).push(body);
  }
  return `{"created":[${created.join(',')}],"updated":[${updated.join(',')}],"deleted":${JSON.stringify(deleted)}}`;
}

function readRetail(backend: Backend, tenantId: string) {
  const settings = loadSettings(backend, tenantId);
  return {
    retailSettlement: readRetailSettlementSettingsFromTenantSettings(settings),
    retailPoints: readRetailPointsSettingsFromTenantSettings(settings),
  };
}
