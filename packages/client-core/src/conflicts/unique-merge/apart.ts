import type { AnyRow, Database } from '@marwinto/object-store';
import { deriveFullPinyin } from '@marwinto/shared/naming';
import { findSupplierByName, generateUniqueCustomerPhone } from '../../partners/index.ts';
import {
  commitPreparedMutationBatch,
  noticeOfRow,
  runSyncMutationWrite,
  writeWithSyncNotices,
} from '../../sync/index.ts';
import type { MergeConflict } from './read.ts';

/**
 * Keeps a new partner and a known one apart when one has got the number or name of the other: their accounts must not
 * become one. The new partner leaves it to the known one. Returns all other conflicts.
 */
export async function keepKnownPartnersApart<Conflict extends MergeConflict>(
  database: Database,
  conflicts: readonly Conflict[],
): Promise<readonly Conflict[]> {
  return runSyncMutationWrite(database, () => conflicts.filter((conflict) => !keepApart(database, conflict)));
}

function keepApart(database: Database, { table, localId, serverRecord }: MergeConflict): boolean {
  const findOwnIdentity = OWN_IDENTITIES[table];
  if (!findOwnIdentity) return false;
  const collection = database.collectionNamed(table);
  const partner = collection.findOptional(localId);
  const known = collection.findOptional(String(serverRecord.id));
  const isNew = partner?.raw._status === 'created';
  if (!isNew || known?.raw.is_deleted !== false) return false;
  // A customer may have been entered anew with his new number. A supplier's name was free when the new one got it.
  if (table === 'customers' && known.raw.name === partner.raw.name) return false;

  const { columns, reason } = findOwnIdentity(database, partner.raw, String(serverRecord.name));
  const change = partner.prepareUpdate((row) => {
    for (const [column, value] of Object.entries(columns)) row.setColumn(column, value);
  });
  writeWithSyncNotices(database, [noticeOfRow(table, change.raw, reason)], () =>
    commitPreparedMutationBatch(database, [change]),
  );
  return true;
}

interface OwnIdentity {
  readonly columns: Readonly<Record<string, string>>;
  /** The sentence that the user reads. */
  readonly reason: string;
}

/** The replacement for the number or name of a partner that is also that of another. */
const OWN_IDENTITIES: Readonly<
  Record<string, (database: Database, partner: Readonly<AnyRow>, otherName: string) => OwnIdentity>
> = {
  customers: (database, { tenant_id, phone, mobile }, otherName) => {
    const placeholder = generateUniqueCustomerPhone(database, String(tenant_id));
    return {
      columns: { phone: placeholder, ...(mobile === phone && { mobile: placeholder }) },
      reason: `手机号已由其他设备登记给「${otherName}」，本客户的手机号已清空，请核对`,
    };
  },
  suppliers: (database, { tenant_id, name }) => {
    let number = 2;
    while (findSupplierByName(database, String(tenant_id), `${name}~${number}`)) number++;
    const ownName = `${name}~${number}`;
    return {
      columns: { name: ownName, pinyin: deriveFullPinyin(ownName) },
      reason: `名称「${name}」已用于另一家供应商，本供应商已改为「${ownName}」，请核对`,
    };
  },
};
