import { matchesPermission } from '@marwinto/shared/access';
import type { CatalogScope, OperationLogEntry, OperationLogOptions } from '@marwinto/shared/bridge';
import type { OperationLogService } from '../master-data/index.ts';
import { resolveAdminListWindow } from '../reads/index.ts';

/** Who changed what in all shops, the newest first. */
export function listOperationLogsAdmin(
  log: Pick<OperationLogService, 'getLogs'>,
  { tenantId, permissions }: CatalogScope,
  { module, userId, limit }: OperationLogOptions = {},
): OperationLogEntry[] {
  if (!matchesPermission(permissions, '*')) throw new Error('仅超级管理员可查看操作日志');
  const window = resolveAdminListWindow({ limit: limit || undefined });
  return log.getLogs({ tenantId, module, userId, limit: window.limit }).map((entry) => ({
    id: entry.id,
    userId: entry.user_id,
    module: entry.module,
    action: entry.action,
    operationType: entry.operation_type,
    resourceType: entry.resource_type,
    resourceId: entry.resource_id,
    operatedAt: new Date(entry.operated_at).toISOString(),
    changes: entry.changes ?? undefined,
  }));
}
