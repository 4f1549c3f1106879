/*
 * Gathers what a merge will touch before anything is written: the server's row if it is already
 * stored, the local twin, the rows that name the twin and, for partners, opening balances to drop.
 * `readMerge` looks up the dependent columns in the dependency table and queries them within the
 * record's tenant. It changes nothing itself and throws when a conflict can't be planned, which
 * the caller turns into an error message.
 */
import { type AnyCollection, type Database, eq, type Model, notEq } from '@marwinto/object-store';
import type { SyncRecord, UniqueConstraintMerge } from '@marwinto/shared/sync';
import { textOf } from '@marwinto/shared/text';
import { ATTRIBUTE_DEPENDENCIES, type AttributeDependency, PARTNER_MERGE_TABLES } from './dependencies.ts';

const OPENING_BALANCE_REFERENCE_NO = 'OPEN';

export type MergeConflict = Pick<UniqueConstraintMerge, 'type' | 'table' | 'localId' | 'serverRecord'>;

export interface Dependants extends AttributeDependency {
  readonly rows: readonly Model[];
}

/** The rows that one merge touches. */
export interface PreparedMerge {
  readonly conflict: MergeConflict;
  readonly collection: AnyCollection;
  readonly serverId: string;
  /** The server's row, if it is here already. */
  readonly serverCopy: Model | null;
  /**
   * The local row that gives way, or null if it isn't found. The merge still goes ahead then,
   * without a twin to delete.
   */
  readonly twin: Model | null;
  readonly dependants: readonly Dependants[];
  /**
   * Local opening balances to be deleted. They are taken out of `dependants`, so that no row is
   * both updated and destroyed in one batch.
   */
  readonly openingFlows: readonly Model[];
}

export function readMerge(database: Database, conflict: MergeConflict): PreparedMerge {
  const { table, localId, serverRecord } = conflict;
  const serverId = textOf(serverRecord.id);
  // An empty id counts as missing too, since rewiring to it would leave dependants without a
  // partner or attribute.
  if (!serverId) throw new Error(`Missing serverRecord.id for ${table}/${localId}`);
  const collection = database.collections.get(table);
  if (!collection) throw new Error(`Unknown table ${table} for ${localId}`);

  const isPartner = PARTNER_MERGE_TABLES.has(table);
  // For partners, an order with status `created` moves and a `synced` one stays. For tables such
  // as colours, synced rows move as well, because their twin is deleted.
  const conditions = [
    ...tenantConditions(serverRecord),
    // Past bills stay with the partner whom they name.
    ...(isPartner ? [notEq('_status', 'synced')] : []),
  ];
  const dependants = (ATTRIBUTE_DEPENDENCIES[table] ?? []).map((dependency) => ({
    ...dependency,
    rows: database
      .collectionNamed(dependency.table)
      .query(eq(dependency.column, localId), ...conditions)
      .models(),
  }));
  // Bound to the same tenant as the dependants, so a row with this id under another tenant comes
  // back as null.
  const find = (id: string) => collection.query(eq('id', id), ...tenantConditions(serverRecord)).first();
  return {
    conflict,
    collection,
    serverId,
    serverCopy: find(serverId),
    twin: find(localId),
    ...(isPartner ? partitionLocalOpeningArFlows(dependants) : { dependants, openingFlows: [] }),
  };
}

/**
 * Accepts either key style, and `tenant_id` wins if both are present. Without a string in either,
 * no condition is added and the queries don't filter by tenant.
 */
function tenantConditions({ tenantId, tenant_id = tenantId }: SyncRecord) {
  return typeof tenant_id === 'string' ? [eq('tenant_id', tenant_id)] : [];
}

/** Splits off an opening balance that was entered here: it goes, because that of the server's partner counts. */
export function partitionLocalOpeningArFlows(
  dependants: readonly Dependants[],
): Pick<PreparedMerge, 'dependants' | 'openingFlows'> {
  const arFlows = dependants.find(({ table }) => table === 'partner_ar_flows')?.rows ?? [];
  // With flows `open` (reference `OPEN`) and `flow` (reference `SO-A`), both created here, `open`
  // is split off and `flow` stays to be moved to the server's partner.
  const openingFlows = arFlows.filter((row) => isOpeningFlow(row) && row.raw._status === 'created');
  if (openingFlows.length === 0) return { dependants, openingFlows };
  return {
    dependants: dependants.map((dependency) =>
      dependency.table === 'partner_ar_flows'
        ? { ...dependency, rows: dependency.rows.filter((row) => !isOpeningFlow(row)) }
        : dependency,
    ),
    openingFlows,
  };
}

/** Whether the flow is the opening balance of a partner. */
export function isOpeningFlow({ raw }: Model): boolean {
  return raw.reference_no === OPENING_BALANCE_REFERENCE_NO;
}
