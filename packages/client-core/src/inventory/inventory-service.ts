import { eq, type RowOf, sortBy } from '@marwinto/object-store';
import {
  assertCanWriteSyncTable,
  authorizeCancelSyncWrite,
  authorizeRequiredUserSyncWrite,
  COUNTER_TABLES,
  dbWriteTransaction,
  InventoryCheck,
  type OfflineWritePolicy,
  StockMovement,
  ValidationError,
} from '../database/index.ts';
import { BaseOrderService } from '../documents/index.ts';
import {
  BusinessReadContext,
  fetchProductPackContext,
  queryInventoryBySkuBusinessIds,
  readEffectiveRows,
} from '../reads/index.ts';
import {
  addNewCheck,
  type InventoryCheckDependencies,
  type InventoryCheckHeaderInput,
  type InventoryCheckSource,
} from './checks/create.ts';
import { readCheckToVoid, writeCheckVoid } from './checks/void.ts';
import {
  type EnrichedStockMovement,
  enrichStockMovements,
  type StockMovementView,
} from './reads/movement-view.ts';

export interface InventoryServiceDependencies extends InventoryCheckDependencies {
  readonly offlineWrites: OfflineWritePolicy;
}

export interface InventoryCheckVoid {
  readonly reason: string;
  readonly operatedBy: string;
  readonly permissions?: readonly string[] | undefined;
}

/** Reads the stock of a shop and its movements, and writes the counts that correct it. */
export class InventoryService extends BaseOrderService {
  private readonly dependencies: InventoryServiceDependencies;
  private readonly reads: BusinessReadContext;

  constructor(
    dependencies: InventoryServiceDependencies,
    reads = new BusinessReadContext(dependencies.database),
  ) {
    super(dependencies.database, dependencies.eventStore, 'InventoryService');
    this.dependencies = dependencies;
    this.reads = reads;
  }

  /** Everything that the service given to `work` reads is of one state of the database. */
  withConsistentRead<Result>(work: (service: InventoryService) => Result | Promise<Result>): Promise<Result> {
    return this.reads.withConsistentRead((reads) => work(new InventoryService(this.dependencies, reads)));
  }

  async getSkuInventory(tenantId: string, shopId: string, skuBusinessId: string): Promise<number> {
    return (await this.getBatchInventory(tenantId, shopId, [skuBusinessId])).get(skuBusinessId) ?? 0;
  }

  getBatchInventory(
    tenantId: string,
    shopId: string,
    skuBusinessIds: readonly string[],
  ): Promise<Map<string, number>> {
    return this.reads.withConsistentRead(() =>
      queryInventoryBySkuBusinessIds(this.database, tenantId, shopId, skuBusinessIds),
    );
  }

  /** All movements that were ever written, with the cancelled ones and their cancellations. */
  readRawStockMovementsForAudit(
    tenantId: string,
    shopId: string,
    skuBusinessId: string,
  ): RowOf<StockMovement>[] {
    return this.database
      .collection(StockMovement)
      .query(eq('tenant_id', tenantId), eq('is_deleted', false), ...movementsOf(shopId, skuBusinessId))
      .rows();
  }

  /** The movements that still count, the newest first. */
  getStockMovements(
    tenantId: string,
    shopId: string,
    skuBusinessId: string,
  ): Promise<readonly RowOf<StockMovement>[]> {
    return this.reads.withConsistentRead(() =>
      readEffectiveRows(this.database, {
        model: StockMovement,
        tenantId,
        clauses: movementsOf(shopId, skuBusinessId),
      }),
    );
  }

  getEnrichedStockMovements(
    tenantId: string,
    shopId: string,
    skuBusinessId: string,
  ): Promise<EnrichedStockMovement[]> {
    return this.withConsistentRead(async (service) => {
      const rows = await service.getStockMovements(tenantId, shopId, skuBusinessId);
      return enrichStockMovements(this.database, { tenantId, shopId }, rows);
    });
  }

  readStockMovementView(
    tenantId: string,
    shopId: string,
    skuBusinessId: string,
    productBusinessId?: string,
  ): Promise<StockMovementView> {
    return this.withConsistentRead(async (service) => ({
      movements: await service.getEnrichedStockMovements(tenantId, shopId, skuBusinessId),
      currentStock: await service.getSkuInventory(tenantId, shopId, skuBusinessId),
      ...(productBusinessId && {
        catalog: fetchProductPackContext(this.database, tenantId, productBusinessId),
      }),
    }));
  }

  /** Corrects the books by a count, and answers the check's header. */
  async createCheck(
    tenantId: string,
    header: InventoryCheckHeaderInput,
    source: InventoryCheckSource,
  ): Promise<InventoryCheck> {
    const { database, offlineWrites } = this.dependencies;
    const { shopId, operatedBy: userId, permissions = [] } = header;
    const permit = await offlineWrites.assertOfflineWriteAllowed('inventory.check.create');
    assertCanWriteSyncTable(permissions, {
      table: 'inventory_checks',
      operation: 'create',
      record: { eventType: 'created' },
      label: '创建库存盘点单',
    });
    return dbWriteTransaction(database, {
      authority: authorizeRequiredUserSyncWrite(permit, { tenantId, shopId, userId, permissions }),
      // A sale doesn't change the cost of goods, and the stock is compared again before the write.
      neverReads: COUNTER_TABLES,
      read: (transaction) =>
        addNewCheck({ ...this.dependencies, service: this }, tenantId, header, source, transaction),
      writeSync: ({ check, assertBooksStillUnchanged }) => {
        assertBooksStillUnchanged();
        return check;
      },
    });
  }

  /** The costs of goods that a count finds or misses. SKUs without any cost are left out. */
  loadInventoryCheckCosts(
    tenantId: string,
    shopId: string,
    skuBusinessIds: readonly string[],
  ): Map<string, number> {
    return this.dependencies.costPolicy.getBatchFallbackUnitCosts({ tenantId, shopId, skuBusinessIds });
  }

  async voidCheckByBillNo({
    billNo,
    tenantId,
    ...cancellation
  }: InventoryCheckVoid & { readonly billNo: string; readonly tenantId: string }): Promise<InventoryCheck> {
    const head = this.eventStore.getLatestState(InventoryCheck, billNo, tenantId);
    if (!head) throw new ValidationError('盘点单不可作废');
    return this.voidCheck(head.id, cancellation);
  }

  /** `checkId` names the check's latest version. Answers the cancelled one. */
  async voidCheck(checkId: string, cancellation: InventoryCheckVoid): Promise<InventoryCheck> {
    const { database, offlineWrites } = this.dependencies;
    const { operatedBy: userId, permissions = [] } = cancellation;
    const permit = await offlineWrites.assertOfflineWriteAllowed('inventory.check.cancel');
    assertCanWriteSyncTable(permissions, {
      table: 'inventory_checks',
      operation: 'create',
      record: { eventType: 'cancelled', status: 'cancelled' },
      label: '作废库存盘点单',
    });
    return dbWriteTransaction(database, {
      read: () => readCheckToVoid(this.dependencies, checkId),
      authority: ({ head: { tenantId, shopId } }) =>
        authorizeCancelSyncWrite(permit, { tenantId, shopId, userId, permissions }),
      writeSync: (stored, transaction) =>
        writeCheckVoid(this.dependencies, stored, cancellation, transaction),
    });
  }
}

function movementsOf(shopId: string, skuBusinessId: string) {
  return [
    eq('shop_id', shopId),
    eq('sku_business_id', skuBusinessId),
    sortBy('operated_at', 'desc'),
  ] as const;
}
