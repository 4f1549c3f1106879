import { createLogger } from '@marwinto/client-core/diagnostics';
import { assertVoidedForCopy, readRoomForCopy } from '@marwinto/client-core/documents';
import { carryOverSettlements, type Succession } from '@marwinto/client-core/finance';
import { SETTLED_DOCUMENTS } from '@marwinto/client-core/reads';
import type { CatalogScope } from '@marwinto/shared/bridge';
import type { HandlerDeps } from './family.ts';
import { noteDoubt } from './voids-in-doubt.ts';

const log = createLogger('BookInPlace');

type Deps = Pick<HandlerDeps, 'database' | 'runtime' | 'syncAfterOnlineWrite'>;

/** Books a bill that may take the place of a voided one. */
export async function bookInPlace<Booked extends { readonly billNo: string }>(
  deps: Deps,
  scope: CatalogScope,
  table: Succession['table'],
  from: string | undefined,
  book: () => Promise<Booked>,
): Promise<Booked> {
  if (!from) return await book();
  const { model } = SETTLED_DOCUMENTS[table];
  const key = { tenantId: scope.tenantId, billNo: from };
  await assertVoidedForCopy(deps.database, model, key, deps.syncAfterOnlineWrite);
  const booked = await book();
  const succession = { table, from, to: booked.billNo };
  if (!readRoomForCopy(deps.database, model, key).isSettled) noteDoubt(deps.database, succession);
  try {
    await carryOver(deps, scope, succession);
  } catch (error) {
    // The bill is booked, and the money stays to its partner's credit, where anybody may allocate it.
    log.warn('Money of a voided bill could not be carried over', { ...succession, error });
  }
  return booked;
}

/** What the voided bill was paid with later goes on to the one that is booked in its place. */
export function carryOver(
  { runtime }: Pick<Deps, 'runtime'>,
  { tenantId, shopId, userId: operatedBy, permissions }: CatalogScope,
  succession: Succession,
): Promise<void> {
  return carryOverSettlements(runtime, { tenantId, shopId, operatedBy, permissions, ...succession });
}
