/*
 * Builds the intent for a change that the server refused. The conflict is first completed with
 * what the pushed or stored row tells about its product or document. The scope resolved from that
 * decides whether the row stands alone or joins an entity, and the details of the refusal are
 * added last.
 */
import type { AnyRow, Database } from '@marwinto/object-store';
import {
  isProductRejectedMutation,
  type RejectedMutation,
  readProductAggregateBusinessId,
  resolveRejectedMutationIntentScope,
  type SyncEntityKey,
} from '@marwinto/shared/sync';
import { textOf } from '@marwinto/shared/text';
import { buildConflictKey } from '../../sync/index.ts';
import { isOrderTable } from '../orders/aggregate/index.ts';
import { tenantIdOf } from '../orders/cases/index.ts';
import { buildSingleConflictIntent } from './identities.ts';
import type { PendingIntent } from './types.ts';

export function buildRejectedMutationIntent(database: Database, conflict: RejectedMutation): PendingIntent {
  // Completing has to come first: the scope is resolved from the entity key that may be filled in
  // here.
  const completed = enrichRejectedMutation(database, conflict);
  const scope = resolveRejectedMutationIntentScope(completed);
  // For a product or document, the copy takes over the resolved entity, because the single intent
  // builder chooses the identity by the entity type.
  const intent =
    scope.kind === 'lww'
      ? buildLwwRejectedMutationIntent(completed)
      : buildSingleConflictIntent(
          { ...completed, entityType: scope.kind, entityKey: scope.entityKey },
          scope.kind,
        );
  return withRejectedMutationFacts(intent, completed);
}

/**
 * Lone rows are built by hand, since the shared builder makes "lww" intents only from unique
 * constraint merges. The one record id serves as both the local and the server id.
 */
function buildLwwRejectedMutationIntent(conflict: RejectedMutation): PendingIntent {
  const { table, recordId } = conflict;
  return {
    kind: 'lww',
    aggregateKey: `lww:${table}:${recordId}`,
    conflictKeys: [buildConflictKey(conflict)],
    conflicts: [conflict],
    localFacts: { localId: recordId },
    serverFacts: {},
    dirtyScope: { kind: 'lww', table, localId: recordId, serverId: recordId },
  };
}

function withRejectedMutationFacts(
  intent: PendingIntent,
  { operation, code }: RejectedMutation,
): PendingIntent {
  const facts = { isRejectedMutation: true, rejectedOperation: operation, rejectionCode: code };
  // Earlier local facts are kept, and the refusal's details are laid over them.
  return { ...intent, localFacts: { ...intent.localFacts, ...facts } };
}

/** Looks up here to which product or document the row belongs, if the server doesn't say it. */
export function enrichRejectedMutation(database: Database, conflict: RejectedMutation): RejectedMutation {
  const { table, recordId, entityKey } = conflict;
  // A key that is already there is trusted over the store, and the same conflict object is
  // returned.
  if (textOf(entityKey?.value)) return conflict;
  const stored = database.collectionNamed(table).findRow(recordId);
  if (isProductRejectedMutation(conflict)) return withProduct(conflict, stored);
  const value = textOf(stored?.bill_no);
  // Only a stored row of a document header table with a number can name its document here.
  // Otherwise the conflict goes back unchanged.
  if (!stored || !isOrderTable(table) || !value) return conflict;
  // The stored tenant and number overwrite those of the pushed record, so both parts of the
  // document's name come from one row.
  return {
    ...conflict,
    entityType: 'order',
    entityKey: { field: 'bill_no', value },
    localRecord: { ...conflict.localRecord, id: recordId, tenant_id: stored.tenant_id, bill_no: value },
  };
}

function withProduct(conflict: RejectedMutation, stored: AnyRow | null): RejectedMutation {
  const { table, recordId, localRecord } = conflict;
  // The pushed record is asked before the stored one. The first that yields a business id also
  // supplies the tenant, so the two always match.
  const source = [localRecord, stored].find((record) => readProductAggregateBusinessId(table, record));
  const value = readProductAggregateBusinessId(table, source);
  // With no business id in either record, the conflict stays as it was.
  if (!value) return conflict;
  const tenantId = tenantIdOf(source);
  const entityKey: SyncEntityKey = { field: 'business_id', value };
  // Both spellings of each name are written after the spread, so a reader of either finds the same
  // value and no older one remains.
  return {
    ...conflict,
    entityType: 'product',
    entityKey,
    localRecord: {
      ...localRecord,
      id: recordId,
      tenant_id: tenantId,
      tenantId,
      business_id: value,
      businessId: value,
      product_business_id: value,
      productBusinessId: value,
    },
  };
}
