import type { Database } from '@marwinto/object-store';
import { spellPartner } from '@marwinto/shared/naming';
import { ChangeNotes } from './change-notes.ts';
import type { PartnerEntity } from './partner-sql.ts';

export type PartnerName = { readonly id: string; readonly tenantId: string; readonly name: string };

const NAMES_PER_STEP = 200;

/** The names of all customers or suppliers in memory, because a search by sound goes through them with every key. */
class PartnerNames {
  private readonly database: Database;
  private readonly entity: PartnerEntity;
  private readonly changes: ChangeNotes;
  private names: readonly PartnerName[] = [];

  constructor(database: Database, entity: PartnerEntity) {
    this.database = database;
    this.entity = entity;
    const columns = ['tenant_id', 'name', 'is_deleted'];
    this.changes = new ChangeNotes(database, `changed_${entity}`, [{ table: entity, noted: 'id', columns }]);
  }

  read(): readonly PartnerName[] {
    if (this.changes.take()?.length !== 0) {
      this.names = this.database.storage.all<PartnerName>(
        `SELECT id, tenant_id AS tenantId, name FROM ${this.entity} WHERE is_deleted = 0`,
      );
    }
    return this.names;
  }
}

const namesOf = {
  customers: new WeakMap<Database, PartnerNames>(),
  suppliers: new WeakMap<Database, PartnerNames>(),
};

export function readPartnerNames(database: Database, entity: PartnerEntity): readonly PartnerName[] {
  const names = namesOf[entity].get(database) ?? new PartnerNames(database, entity);
  namesOf[entity].set(database, names);
  return names.read();
}

/** Finds out how the names are spelled, so that the first search needn't wait for it. */
export async function preparePartnerNames(database: Database, pause: () => Promise<unknown>): Promise<void> {
  const names = [...readPartnerNames(database, 'customers'), ...readPartnerNames(database, 'suppliers')];
  for (let start = 0; start < names.length; start += NAMES_PER_STEP) {
    for (const { name } of names.slice(start, start + NAMES_PER_STEP)) spellPartner(name);
    await pause();
  }
}
