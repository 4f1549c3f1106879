import { findLatestSettledDocument } from '@marwinto/client-core/reads';
import { acknowledgeSyncNotices, readUnseenSyncNotices } from '@marwinto/client-core/sync';
import { findConfirmedRetailSettlement } from '@marwinto/client-core/tenant-settings';
import type { CatalogScope, SyncNotice } from '@marwinto/shared/bridge';
import { isDocumentTerminalCancelled, VOIDED_TWICE } from '@marwinto/shared/documents';
import type { HandlerDeps } from './family.ts';

/** Refuses to void what another till has voided. Checked first, because the server answers both tills alike. */
export async function assertStillStands(
  deps: HandlerDeps,
  scope: CatalogScope,
  table: 'sales_orders' | 'sales_exchanges',
  billNo: string,
): Promise<void> {
  const { tenantId } = scope;
  const { database, syncAfterOnlineWrite } = deps;
  if (!findConfirmedRetailSettlement(tenantId)?.everEnabled) return;
  // This till has asked for the void before, and only the answer was lost.
  if (await deps.isRetailPendingForBill(scope)(billNo)) return;
  await syncAfterOnlineWrite();
  const document = findLatestSettledDocument(database, table, { tenantId, billNo });
  if (document && isDocumentTerminalCancelled(document)) throw new Error(VOIDED_TWICE);
}

/** Another till may have been faster: nobody must hand out money or goods for what the server has just refused. */
export function assertAccepted(
  { database }: HandlerDeps,
  scope: CatalogScope,
  document: string,
  since: number,
): void {
  const isRefusal = ({ label, at }: SyncNotice) => label === document && at >= since;
  const refusal = readUnseenSyncNotices(database, scope).find(isRefusal);
  if (!refusal) return;
  acknowledgeSyncNotices(database, scope, [refusal.id]);
  throw new Error(refusal.reason);
}
