/*
 * Brings the stock balances in line with the movements in one of three ways. A full rebuild adds
 * up the ledger once and replaces the balances of product after product from these sums. Known
 * changes are traced to their products, which are then recounted. New ledger rows are only added
 * to what is stored.
 */
import type { Database } from '@marwinto/object-store';
import type { LedgerRows, Pause, ProjectionScope } from '../database/index.ts';
import { writeDerivedChunks } from './derived-rows.ts';
import { ProjectionEngine } from './engine/engine.ts';
import {
  readProductIdsOfSkus,
  readProjectedProductIds,
  sumAllStock,
  sumStockOfRows,
} from './inventory-queries.ts';
import { addStock, recountStock, replaceStock } from './stock-balances.ts';
import { updateStockCosts } from './stock-costs.ts';

/** Bounds for how long others wait for one write. Products whose movements are read in it take longer. */
const PRODUCTS_PER_WRITE = 500;
const RECOUNTED_PRODUCTS_PER_WRITE = 20;

/** The stock of every SKU and every product, by shop. */
export class InventoryProjectionService extends ProjectionEngine {
  constructor(database: Database) {
    super(database, 'inventory');
  }

  protected async projectAll(tenantId: string, pause: Pause): Promise<number> {
    const { database } = this;
    // All chunks share these sums, so no write has to read movements again.
    const sums = await sumAllStock(database, tenantId, pause);
    const productIds = readProjectedProductIds(database, tenantId);
    const replace = (chunk: readonly string[]) =>
      replaceStock(database, { tenantId, productIds: chunk }, sums);
    return writeDerivedChunks(database, productIds, PRODUCTS_PER_WRITE, replace, pause);
  }

  protected async projectScopes(tenantId: string, scopes: readonly ProjectionScope[]): Promise<void> {
    const { database } = this;
    const idsOf = (type: ProjectionScope['type']) =>
      scopes.filter((scope) => scope.type === type).map(({ id }) => id);
    // The id of a movement scope is that of a SKU. Once catching up has succeeded, the movements
    // are accounted for and only the products named directly remain.
    const moved = (await this.catchUp(tenantId))
      ? []
      : readProductIdsOfSkus(database, tenantId, idsOf('movement'));
    // A SKU that has changed names its products too.
    const changed = new Set([...idsOf('product'), ...moved]);
    await writeDerivedChunks(database, [...changed], RECOUNTED_PRODUCTS_PER_WRITE, (productIds) =>
      recountStock(database, { tenantId, productIds }),
    );
  }

  /**
   * This adds to the stored stock, so a row that is passed twice counts twice.
   */
  protected addRows(tenantId: string, rows: LedgerRows): void {
    for (const [shopId, added] of sumStockOfRows(this.database, tenantId, rows)) {
      addStock(this.database, tenantId, shopId, added);
      // Only SKUs that occur in the new rows have their costs updated.
      updateStockCosts(this.database, { tenantId, shopId, skuBusinessIds: [...added.keys()] });
    }
  }
}
