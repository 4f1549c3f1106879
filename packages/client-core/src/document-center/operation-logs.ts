import { type Database, eq, oneOf, type RowOf, sortBy } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  OperationLogEntry,
  OperationLogOptions,
  OperatorName,
} from '@marwinto/shared/bridge';
import { toDate } from '@marwinto/shared/calendar';
import { OPENING_BALANCE_RESOURCE } from '@marwinto/shared/finance';
import { Customer, type OperationLog, PartnerArFlow, Product, User } from '../database/index.ts';
import type { OperationLogService } from '../master-data/index.ts';
import { readSupplierNames, resolveAdminListWindow } from '../reads/index.ts';

/** The changes in all shops, the newest first, with the names of those users that this till knows. */
export function listOperationLogsAdmin(
  database: Database,
  log: Pick<OperationLogService, 'getLogs'>,
  { tenantId, permissions }: CatalogScope,
  { module, userId, limit }: OperationLogOptions = {},
): OperationLogEntry[] {
  assertMayReadLog(permissions);
  const window = resolveAdminListWindow({ limit: limit || undefined });
  const entries = log.getLogs({ tenantId, module, userId, limit: window.limit });
  const userNames = namesOf(
    database
      .collection(User)
      .query(oneOf('id', idsOf(entries, 'user_id')))
      .rows(),
  );
  const resourceNames = readResourceNames(database, tenantId, entries);
  return entries.map((entry) => ({
    id: entry.id,
    userId: entry.user_id,
    userName: userNames.get(entry.user_id),
    module: entry.module,
    action: entry.action,
    operationType: entry.operation_type,
    resourceType: entry.resource_type,
    resourceId: entry.resource_id,
    resourceName: resourceNames.get(entry.resource_id),
    operatedAt: toDate(entry.operated_at)?.toISOString() ?? '',
    changes: entry.changes ?? undefined,
  }));
}

/** All users who ever worked here: the one that is looked for may have left. */
export function listOperatorNames(
  database: Database,
  { tenantId, permissions }: CatalogScope,
): readonly OperatorName[] {
  assertMayReadLog(permissions);
  const users = database.collection(User).query(eq('tenant_id', tenantId), sortBy('name')).rows();
  return users.map(({ id, name }) => ({ id, name }));
}

function assertMayReadLog(permissions: readonly string[]): void {
  if (!matchesPermission(permissions, '*')) throw new Error('仅超级管理员可查看操作日志');
}

type Entry = RowOf<OperationLog>;

function readResourceNames(
  database: Database,
  tenantId: string,
  entries: readonly Entry[],
): ReadonlyMap<string, string> {
  const ids = idsOf(entries, 'resource_id');
  const products = database
    .collection(Product)
    .query(eq('tenant_id', tenantId), oneOf('business_id', ids), eq('is_latest', true))
    .rows();
  const adjustments = entries.filter(({ resource_type }) => resource_type === OPENING_BALANCE_RESOURCE);
  const flows = database
    .collection(PartnerArFlow)
    .query(oneOf('id', idsOf(adjustments, 'resource_id')))
    .rows();
  const partnerIds = [...ids, ...flows.map(({ partner_id }) => partner_id)];
  const customers = database.collection(Customer).query(oneOf('id', partnerIds)).rows();
  const names = namesOf([...customers, ...readSupplierNames(database, partnerIds)]);
  return new Map([
    ...names,
    ...products.map(({ business_id, code }) => [business_id, code] as const),
    ...flows.flatMap(({ id, partner_id }) => {
      const name = names.get(partner_id);
      return name ? [[id, name] as const] : [];
    }),
  ]);
}

function idsOf(entries: readonly Entry[], field: 'user_id' | 'resource_id'): readonly string[] {
  return [...new Set(entries.map((entry) => entry[field]))];
}

function namesOf(rows: readonly { readonly id: string; readonly name: string }[]): Map<string, string> {
  return new Map(rows.map(({ id, name }) => [id, name]));
}
