import type { SyncChangeSet, SyncRecord } from '@marwinto/shared/sync';
import { parseSyncRecord } from '@marwinto/shared/sync';
import { getSyncStrategy } from '@marwinto/shared/tables';
import { isNonBlankText } from '@marwinto/shared/text';
import { validateAppendOnlyPushChanges } from '@marwinto/shared/write-policy';

/** A row that the server would refuse whatever the state of its books. */
export interface PushFault {
  readonly table: string;
  readonly id: string;
  readonly message: string;
}

/** The records that break their contract. Throws for master data: bills may name them, and couldn't go without them. */
export function findInvalidRecords(changes: SyncChangeSet): PushFault[] {
  return Object.entries(changes).flatMap(([table, { created, updated }]) =>
    [...created, ...updated].flatMap((record) => {
      const message = findSchemaFault(table, record);
      if (message === undefined) return [];
      if (getSyncStrategy(table) !== 'LWW') return [{ table, id: String(record.id), message }];
      throw new Error(`[PUSH] Schema validation failed for table ${table}: ${message} (${nameOf(record)})`);
    }),
  );
}

function findSchemaFault(table: string, record: SyncRecord): string | undefined {
  try {
    parseSyncRecord(table, record);
    return undefined;
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}

function nameOf({ name, code, sku, id }: SyncRecord): string {
  return [name, code, sku, id].find(isNonBlankText) ?? '';
}

/** Money and stock that would arrive without the document that moves them. */
export function findRowsWithoutCause(changes: SyncChangeSet): PushFault[] {
  return validateAppendOnlyPushChanges(changes).map(({ table, id = '', reason }) => ({
    table,
    id,
    message: reason,
  }));
}
