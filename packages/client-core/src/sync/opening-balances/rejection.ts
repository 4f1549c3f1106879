import { type Database, eq, type Model, type ModelClass } from '@marwinto/object-store';
import { OPENING_BALANCE_ADJUSTMENT, OPENING_BALANCE_RESOURCE } from '@marwinto/shared/finance';
import {
  keysToCamelPlain,
  keysToSnakePlain,
  parseOpeningBalanceAdjustmentChanges,
  parseSyncRecord,
  type RejectedMutation,
  type SyncRecord,
} from '@marwinto/shared/sync';
import { isRecord } from '@marwinto/shared/text';
import { OperationLog, PartnerArFlow } from '../../database/index.ts';
import { toStoredRecord } from '../helpers/index.ts';
import {
  applyServerRecordToRaw,
  commitPreparedMutationBatch,
  runSyncMutationWrite,
} from '../mutation-plan/index.ts';
import { isPartnerType } from './adjustments.ts';

type Rejection = Pick<RejectedMutation, 'table' | 'recordId' | 'context' | 'localRecord' | 'serverRecord'>;

/** Takes back an adjustment that the server refuses, or replaces it by the one that the server has accepted. */
export async function resolveRejectedOpeningBalanceAdjustment(
  database: Database,
  conflict: Rejection,
): Promise<void> {
  if (!conflict.serverRecord) return discardOpeningBalanceAdjustment(database, conflict);
  const { flow, audit } = readAcceptedAdjustment(conflict);
  await runSyncMutationWrite(database, () => {
    const logs = findLogs(database, flow.id).filter(({ raw }) => raw.tenant_id === flow.tenantId);
    const extra = logs.filter(({ id }) => id !== audit.id);
    if (extra.some(isSynced)) throw new Error('不能删除已接受的期初日志');
    commitPreparedMutationBatch(database, [
      ...extra.map((log) => log.prepareDestroyPermanently()),
      prepareServerRow(database, PartnerArFlow, flow),
      prepareServerRow(database, OperationLog, audit),
    ]);
  });
}

export function discardOpeningBalanceAdjustment(database: Database, conflict: Rejection): Promise<void> {
  const { table, recordId, context, localRecord } = conflict;
  const named = context?.openingBalanceAdjustmentId ?? localRecord?.resourceId ?? '';
  const id = table === 'partner_ar_flows' ? recordId : String(named);
  if (!id) throw new Error('期初调整冲突缺少记录 ID');
  return runSyncMutationWrite(database, () => {
    const flow = database.collection(PartnerArFlow).findOptional(id);
    if (flow && (isSynced(flow) || flow.raw.reference_type !== OPENING_BALANCE_ADJUSTMENT)) {
      throw new Error('不能撤销已接受的期初调整');
    }
    const logs = findLogs(database, id);
    if (logs.some((log) => isSynced(log) || (flow && log.raw.tenant_id !== flow.raw.tenant_id))) {
      throw new Error('不能撤销已接受或不属于该期初调整的日志');
    }
    const rows: readonly Model[] = [...(flow ? [flow] : []), ...logs];
    commitPreparedMutationBatch(
      database,
      rows.map((row) => row.prepareDestroyPermanently()),
    );
  });
}

interface ServerRow extends SyncRecord {
  readonly id: string;
}

/** The accepted flow and its log in wire form, checked to belong together. */
function readAcceptedAdjustment({ recordId, serverRecord, context }: Rejection): {
  readonly flow: ServerRow;
  readonly audit: ServerRow;
} {
  const accepted = context?.openingBalanceAcceptedAudit;
  if (!isRecord(accepted)) throw new Error('已接受的期初调整缺少服务端日志快照');
  const flow = parseSyncRecord('partner_ar_flows', keysToCamelPlain(serverRecord));
  const audit: ServerRow & { readonly changes?: unknown } = parseSyncRecord(
    'operation_logs',
    keysToCamelPlain(accepted),
  );
  const isPair =
    flow.id === recordId &&
    flow.referenceType === OPENING_BALANCE_ADJUSTMENT &&
    audit.resourceType === OPENING_BALANCE_RESOURCE &&
    audit.resourceId === flow.id &&
    audit.tenantId === flow.tenantId &&
    !flow.isDeleted &&
    !audit.isDeleted &&
    isPartnerType(flow.partnerType);
  if (!isPair) throw new Error('服务端期初调整快照未完整配对');
  const changes = JSON.stringify(parseOpeningBalanceAdjustmentChanges(audit.changes));
  return { flow, audit: { ...audit, changes } };
}

function prepareServerRow<M extends Model>(
  database: Database,
  model: ModelClass<M>,
  record: ServerRow,
): Model {
  const collection = database.collectionNamed(model.table.name);
  const local = collection.findOptional(record.id);
  if (!local) {
    const { row } = toStoredRecord(collection, keysToSnakePlain(record));
    return collection.prepareCreateFromRaw({ ...row, _status: 'synced', _changed: '' });
  }
  return local.prepareUpdate((row) => {
    applyServerRecordToRaw(row, record);
    row.raw._status = 'synced';
    row.raw._changed = '';
  });
}

function findLogs(database: Database, flowId: string): OperationLog[] {
  return database
    .collection(OperationLog)
    .query(eq('resource_type', OPENING_BALANCE_RESOURCE), eq('resource_id', flowId))
    .models();
}

function isSynced({ raw }: Model): boolean {
  return raw._status === 'synced';
}
