/*
 * Moves settlements from a voided document to the one that replaces it. Within one transaction it
 * finds the latest version of both, compares their partners, collects the idle settlements of the
 * old document and writes them as chained allocations on the new one. Any unmet condition yields
 * an empty list, so the caller gets no error when there is nothing to move.
 */
import { type Database, generateId } from '@marwinto/object-store';
import type { SettlementOrderTable } from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import { dbWriteTransaction } from '../../database/index.ts';
import {
  directionOf,
  findLatestSettledDocument,
  loadIdleSettlements,
  SETTLED_DOCUMENTS,
  type SettledDocument,
} from '../../reads/index.ts';
import {
  buildChainedAllocationOps,
  type ChainedAllocationItem,
  readAllocationStates,
} from '../allocation-targets.ts';
import { authorizeMoneyWrite, type MoneyAccess, type MoneyUser } from '../money-access.ts';

export interface Succession {
  readonly table: SettlementOrderTable;
  /** The voided document. */
  readonly from: string;
  /** The document that replaces it. */
  readonly to: string;
}

/** Moves money that settled a voided document later on to its replacement. A second run does nothing. */
export async function carryOverSettlements(
  { database, offlineWrites }: Pick<MoneyAccess, 'database' | 'offlineWrites'>,
  params: MoneyUser & Succession,
): Promise<void> {
  const { table, operatedBy } = params;
  // The table decides the direction of the money, and with it the permission that is needed.
  const permit = await offlineWrites.assertOfflineWriteAllowed(
    directionOf(table) === 'receipt' ? 'finance.receipt.allocate' : 'finance.payment.allocate',
  );
  await dbWriteTransaction(database, {
    read: () => readSuccessor(database, params),
    authority: authorizeMoneyWrite(permit, params),
    writeSync: (items, transaction) =>
      transaction.add(
        buildChainedAllocationOps({ database, table, items, operatedBy, operationId: generateId() }),
      ),
  });
}

function readSuccessor(
  database: Database,
  { tenantId, shopId, table, from, to }: MoneyUser & Succession,
): ChainedAllocationItem[] {
  const find = (billNo: string) => findLatestSettledDocument(database, table, { tenantId, billNo });
  const [old, successor] = [find(from), find(to)];
  // Money moves only if the old document exists and is cancelled and the replacement exists too.
  // While the old one is still valid, its settlements stay where they are.
  if (!old?.isCancelled || !successor) return [];
  // The replacement can be for another partner, who must not get this money.
  const partnerOf = ({ raw }: SettledDocument) => Reflect.get(raw, SETTLED_DOCUMENTS[table].partnerColumn);
  // The partner column differs by table, so it is looked up by name on the raw row.
  const partnerId = partnerOf(old);
  if (partnerId !== partnerOf(successor)) return [];

  const steps = loadIdleSettlements(database, table, { tenantId, billNo: from });
  // Steps of 30 and 20 are requested as one allocation of 50, but stay separate steps so that each
  // keeps its own source.
  const allocatedAmount = safeAdd(...steps.map(({ amount }) => amount));
  return readAllocationStates({
    database,
    table,
    tenantId,
    allocations: [{ id: successor.id, billNo: to, allocatedAmount }],
    expectedScope: { shopId, partnerId },
  }).map(({ currentState, effectivePaidAmount }) => ({ currentState, effectivePaidAmount, steps }));
}
