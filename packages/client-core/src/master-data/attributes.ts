import { type Database, eq, type RowOf } from '@marwinto/object-store';
import {
  cleanAttributeName,
  DEFAULT_SKU_IDENTIFIERS,
  type SpecAxis,
  type SpecAxisLabelsInput,
  specAxisNoun,
} from '@marwinto/shared/sku';
import { assertSystemSeedAttributeMutable } from '@marwinto/shared/tenant';
import { assertColorForPersistence } from '@marwinto/shared/validation';
import {
  assertCanWriteSyncTable,
  authorizeUserSyncWrite,
  Color,
  dbWriteTransaction,
  findOptionalById,
  latestByTenant,
  type OfflineWritePermit,
  type OfflineWritePolicy,
  ProductSku,
  Size,
} from '../database/index.ts';
import { prepareNewRow } from '../documents/index.ts';
import { findActiveByName, getMaxSortOrder } from './named-rows.ts';

/** Waits for records that may still arrive from the server, before they are created a second time. */
export interface SyncSettledGate {
  readonly awaitSyncSettled: () => Promise<void>;
  readonly awaitSyncSettledOnLocalMiss: (isFound: boolean) => Promise<void>;
}

export const NOOP_SYNC_SETTLED_GATE: SyncSettledGate = {
  awaitSyncSettled: async () => undefined,
  awaitSyncSettledOnLocalMiss: async () => undefined,
};

export interface AttributeServiceDependencies {
  readonly database: Database;
  readonly offlineWrites: OfflineWritePolicy;
  readonly syncSettledGate?: SyncSettledGate | undefined;
}

/** The user who changes the colours and sizes, and the tenant's names for them. */
export interface AttributeWriteContext {
  readonly tenantId: string;
  readonly userId: string;
  readonly permissions: readonly string[];
  readonly specAxisLabels?: SpecAxisLabelsInput;
}

export interface AttributeResolveParams extends AttributeWriteContext {
  readonly name: string;
  readonly permit: OfflineWritePermit;
  /** The place of a new row in the list. By default it comes last. */
  readonly sortOrder?: number | undefined;
}

export type AttributeRow = RowOf<Color | Size>;

export interface DefaultAttributes {
  readonly defaultColor: AttributeRow;
  readonly defaultSize: AttributeRow;
}

const MODELS = { color: Color, size: Size } as const satisfies Record<SpecAxis, unknown>;

/** The colours and sizes that SKUs are made of. */
export class AttributeService {
  private readonly database: Database;
  private readonly offlineWrites: OfflineWritePolicy;
  private readonly gate: SyncSettledGate;

  constructor({
    database,
    offlineWrites,
    syncSettledGate = NOOP_SYNC_SETTLED_GATE,
  }: AttributeServiceDependencies) {
    this.database = database;
    this.offlineWrites = offlineWrites;
    this.gate = syncSettledGate;
  }

  /** The colour or size of a name, created when the tenant has none. */
  async resolveRecord(axis: SpecAxis, params: AttributeResolveParams): Promise<AttributeRow> {
    const { tenantId, permit, sortOrder } = params;
    const name = cleanAttributeName(params.name);
    assertColorForPersistence({ name });
    await this.gate.awaitSyncSettledOnLocalMiss(this.find(axis, tenantId, name) !== null);
    return dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, params),
      writeSync: (_, tx) => {
        const existing = this.find(axis, tenantId, name);
        if (existing) return existing;
        const last = getMaxSortOrder<Color | Size>(this.database, MODELS[axis], tenantId);
        const created = prepareNewRow<Color | Size>(this.database, MODELS[axis], {
          tenantId,
          name,
          sortOrder: sortOrder ?? last + 1,
          isDeleted: false,
        });
        tx.add(created);
        return created.raw;
      },
    });
  }

  async createImmediately(
    axis: SpecAxis,
    name: string,
    context: AttributeWriteContext,
  ): Promise<AttributeRow> {
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('masterdata.create');
    assertSystemSeedAttributeMutable(axis, name, 'create');
    const label = `新建${specAxisNoun(context.specAxisLabels, axis)}「${name}」`;
    const { name: table } = MODELS[axis].table;
    assertCanWriteSyncTable(context.permissions, { table, operation: 'create', label });
    return this.resolveRecord(axis, { ...context, name, permit });
  }

  /** Deletes a colour or size. An unknown id is no failure. */
  async deleteById(axis: SpecAxis, id: string, context: AttributeWriteContext): Promise<void> {
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('masterdata.delete');
    const { tenantId, permissions, specAxisLabels } = context;
    const noun = specAxisNoun(specAxisLabels, axis);
    const { name: table } = MODELS[axis].table;
    assertCanWriteSyncTable(permissions, { table, operation: 'delete', label: `删除${noun}` });
    await dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      writeSync: (_, tx) => {
        const collection = this.database.collection<Color | Size>(MODELS[axis]);
        const row = findOptionalById(collection, id, eq('tenant_id', tenantId));
        if (!row) return;
        assertSystemSeedAttributeMutable(axis, row.name, 'delete');
        const uses = countSkusOfAttribute(this.database, tenantId, axis, id);
        if (uses > 0) throw new Error(`该${noun}被 ${uses} 个商品SKU使用中，无法删除`);
        tx.add(
          row.prepareUpdate((deleted) => {
            deleted.isDeleted = true;
          }),
        );
      },
    });
  }

  /** The colour and size of products without any of their own; null until they have come from the server. */
  getDefaultAttributes(tenantId: string): DefaultAttributes | null {
    const defaultColor = this.find('color', tenantId, DEFAULT_SKU_IDENTIFIERS.COLOR_NAME);
    const defaultSize = this.find('size', tenantId, DEFAULT_SKU_IDENTIFIERS.SIZE_NAME);
    return defaultColor && defaultSize ? { defaultColor, defaultSize } : null;
  }

  ensureDefaultAttributes(tenantId: string): DefaultAttributes {
    const attributes = this.getDefaultAttributes(tenantId);
    if (!attributes) throw new Error('默认属性尚未同步，请先完成基础资料同步后重试');
    return attributes;
  }

  private find(axis: SpecAxis, tenantId: string, name: string): AttributeRow | null {
    return findActiveByName<Color | Size>(this.database, MODELS[axis], tenantId, name);
  }
}

export function countSkusOfAttribute(
  database: Database,
  tenantId: string,
  axis: SpecAxis,
  id: string,
): number {
  const column = axis === 'color' ? 'color_id' : 'size_id';
  return latestByTenant(database, ProductSku, tenantId, eq(column, id)).count();
}
