import type { Database } from '@marwinto/object-store';
import type { CatalogScope, SaleAttempt } from '@marwinto/shared/bridge';
import { storeLocalTexts } from '../../database/index.ts';
import { buildAttemptKey } from '../../trading/index.ts';

export type Cashier = Pick<CatalogScope, 'tenantId' | 'shopId' | 'userId'>;

/** The key of the attempt that the cashier's screen shows until she goes on to the next customer. */
function pointerOf({ tenantId, shopId, userId }: Cashier): string {
  return `cashSale.active.${JSON.stringify([tenantId, shopId, userId])}`;
}

export function readSaleAttempt(
  database: Database,
  cashier: Cashier,
  requestId: string,
): SaleAttempt | undefined {
  return read(database, buildAttemptKey(cashier, 'createSale', requestId));
}

/** Undefined when the shown attempt is no longer stored: it has sold nothing. */
export function readShownSale(database: Database, cashier: Cashier): SaleAttempt | undefined {
  return read(database, database.storage.getLocal(pointerOf(cashier)));
}

function read({ storage }: Database, key: string | null): SaleAttempt | undefined {
  const json = key && storage.getLocal(key);
  return json ? (JSON.parse(json) as SaleAttempt) : undefined;
}

export function showSale(database: Database, cashier: Cashier, requestId: string): void {
  const key = buildAttemptKey(cashier, 'createSale', requestId);
  storeLocalTexts(database, new Map([[pointerOf(cashier), key]]));
}

/** Clears the pointer to a forgotten sale, so that a later try of it isn't shown before its turn. */
export function forgetLostSale(database: Database, cashier: Cashier): void {
  if (database.storage.getLocal(pointerOf(cashier)) && !readShownSale(database, cashier)) {
    hideSale(database, cashier);
  }
}

export function hideSale({ storage }: Database, cashier: Cashier): void {
  storage.removeLocal(pointerOf(cashier));
}
