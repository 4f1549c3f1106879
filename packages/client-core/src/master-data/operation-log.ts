/*
 * Builds log rows about what users did to records, stores them and lists them. A write that
 * changes a record puts the unsaved row from `prepareLogOp` into its own transaction. `log` builds
 * its row with the same method, but checks the user's rights and the offline policy itself and
 * then writes the row alone. `getLogs` reads the stored rows and checks no rights.
 */
import { type Database, eq, type RowOf, sortBy, take } from '@marwinto/object-store';
import {
  assertCanWriteSyncTable,
  authorizeUserSyncWrite,
  dbWriter,
  type OfflineWritePolicy,
  OperationLog,
} from '../database/index.ts';
import { prepareNewRow } from '../documents/index.ts';

/** A change of a record by a user. */
export interface OperationLogParams {
  readonly tenantId: string;
  readonly userId: string;
  readonly operationType: 'create' | 'update' | 'delete';
  readonly module: string;
  readonly action: string;
  readonly resourceType: string;
  readonly resourceId: string;
  readonly changes?: Readonly<Record<string, unknown>> | undefined;
  readonly remark?: string | undefined;
}

export interface OperationLogQuery {
  readonly tenantId: string;
  readonly resourceType?: string | undefined;
  readonly resourceId?: string | undefined;
  readonly module?: string | undefined;
  readonly userId?: string | undefined;
  /**
   * Left out, 0 or negative, it sets no limit.
   */
  readonly limit?: number | undefined;
}

/**
 * The remark is stored inside the JSON of `changes`, under this key.
 */
const REMARK_KEY = '_remark';

/** The tenant's record of changes. Entries are only ever added. */
export class OperationLogService {
  private readonly database: Database;
  private readonly offlineWrites: OfflineWritePolicy;

  constructor(database: Database, offlineWrites: OfflineWritePolicy) {
    this.database = database;
    this.offlineWrites = offlineWrites;
  }

  /** Prepares an entry for the write that makes the change, so that none is stored without its entry. */
  prepareLogOp({ changes, remark, ...entry }: OperationLogParams): OperationLog {
    // `{ price: 3 }` with the remark 改价 becomes `{"price":3,"_remark":"改价"}`. The remark is spread
    // last, so it wins over a change of the same key, and an empty one adds nothing. With neither
    // changes nor remark the column holds null instead of `{}`.
    const details = { ...changes, ...(remark && { [REMARK_KEY]: remark }) };
    return prepareNewRow(this.database, OperationLog, {
      ...entry,
      changes: Object.keys(details).length > 0 ? JSON.stringify(details) : null,
      isDeleted: false,
    });
  }

  /** Stores an entry by itself, for an action that changes nothing else. */
  async log(
    params: OperationLogParams,
    { permissions }: { readonly permissions: readonly string[] },
  ): Promise<OperationLog> {
    const { tenantId, userId, operationType, module, action, resourceType } = params;
    // Rights are checked first, so a user without them is refused before the offline policy is
    // asked.
    assertCanWriteSyncTable(permissions, {
      table: 'operation_logs',
      operation: 'create',
      record: { operationType, module, action, resourceType },
      label: '记录操作日志',
    });
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('masterdata.update');
    // `dbWriter` gets a function and not a finished row, so the entry is built as part of the
    // write. Its `result` is what `log` returns.
    const prepare = () => {
      const entry = this.prepareLogOp(params);
      return { ops: [entry], result: entry };
    };
    return dbWriter(
      this.database,
      prepare,
      authorizeUserSyncWrite(permit, { tenantId, userId, permissions }),
    );
  }

  /** The entries, the newest first. */
  getLogs(query: OperationLogQuery): RowOf<OperationLog>[] {
    // A filter that is undefined or empty is left out of the query, so a blank choice in a form
    // matches every row and not just those with a blank column.
    const { tenantId, resourceType, resourceId, module, userId, limit = 0 } = query;
    return this.database
      .collection(OperationLog)
      .query(
        eq('tenant_id', tenantId),
        eq('is_deleted', false),
        ...(resourceType ? [eq('resource_type', resourceType)] : []),
        ...(resourceId ? [eq('resource_id', resourceId)] : []),
        ...(module ? [eq('module', module)] : []),
        ...(userId ? [eq('user_id', userId)] : []),
        sortBy('operated_at', 'desc'),
        ...(limit > 0 ? [take(limit)] : []),
      )
      .rows();
  }
}
