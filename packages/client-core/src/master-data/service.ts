/*
 * Creates, changes and deletes entries of four kinds of lists along one path, with `DICTIONARIES`
 * supplying what differs between them. Each write obtains an offline permit, then checks the
 * user's rights, and only then opens a transaction whose callback reads the current rows and adds
 * its changes to `tx`. Deleting only flags a row, so a lookup by id can meet deleted rows while a
 * lookup by name skips them. Customers hold tags by name, which is why renaming a tag also
 * rewrites customers, whereas SKUs are counted by the id of their colour or size.
 */
import { type Database, eq, type ModelClass } from '@marwinto/object-store';
import type { DictionaryType } from '@marwinto/shared/bridge';
import { cleanAttributeName, type SpecAxisLabelsInput, specAxisNoun } from '@marwinto/shared/sku';
import { assertSystemSeedMasterDataMutable, isSystemSeedMasterDataName } from '@marwinto/shared/tenant';
import {
  assertCategoryForPersistence,
  assertColorForPersistence,
  assertSizeForPersistence,
} from '@marwinto/shared/validation';
import {
  assertCanWriteSyncTable,
  authorizeUserSyncWrite,
  Color,
  CustomerTag,
  dbWriteTransaction,
  findOptionalById,
  type OfflineWritePolicy,
  ProductCategory,
  Size,
} from '../database/index.ts';
import { countSkusOfAttribute } from './attributes.ts';
import {
  fetchCustomersReferencingTagName,
  normalizeCustomerTagName,
  prepareCustomerTagRenameCustomerUpdates,
} from './customer-tags.ts';
import { findActiveByName } from './named-rows.ts';

/** The fields of an entry of the tenant's lists. Those that its type doesn't have are ignored. */
export interface MasterDataFields {
  /**
   * On an update undefined leaves the stored name alone. On creation it is treated as an empty
   * name.
   */
  readonly name?: string | undefined;
  readonly sortOrder?: number | undefined;
  /**
   * Here and in the fields below null is a value that gets stored, while undefined means that the
   * field wasn't given.
   */
  readonly parentId?: string | null | undefined;
  readonly hexCode?: string | null | undefined;
  readonly color?: string | null | undefined;
  readonly description?: string | null | undefined;
}

export interface MasterDataWriteContext {
  readonly tenantId: string;
  readonly userId: string;
  readonly permissions: readonly string[];
  /**
   * Used here to word messages about colours and sizes in the tenant's own terms.
   */
  readonly specAxisLabels?: SpecAxisLabelsInput;
}

export type DictionaryModel = ProductCategory | Color | Size | CustomerTag;

interface Dictionary {
  readonly model: ModelClass<DictionaryModel>;
  /** The fields of an entry besides its name and its place in the list. */
  readonly fields: readonly (keyof MasterDataFields)[];
  /**
   * Must run before any lookup by name, because names are compared exactly. Without it `VIP `
   * would pass as a new tag beside `VIP`.
   */
  readonly toStoredName: (name: string) => string;
  /**
   * Throws when the entry can't be stored. What it returns is ignored.
   */
  readonly assertStorable: (entry: object) => unknown;
}

/**
 * The `Record` over `DictionaryType` makes the compiler demand an entry here for each new type.
 */
export const DICTIONARIES: Readonly<Record<DictionaryType, Dictionary>> = {
  category: {
    model: ProductCategory,
    fields: ['parentId'],
    toStoredName: (name) => name.trim(),
    assertStorable: assertCategoryForPersistence,
  },
  color: {
    model: Color,
    fields: ['hexCode'],
    toStoredName: cleanAttributeName,
    assertStorable: assertColorForPersistence,
  },
  size: {
    model: Size,
    fields: [],
    toStoredName: cleanAttributeName,
    assertStorable: assertSizeForPersistence,
  },
  customer_tag: {
    model: CustomerTag,
    fields: ['color', 'description'],
    toStoredName: normalizeCustomerTagName,
    assertStorable: assertTagName,
  },
};

/**
 * Gets the name after normalisation, so a name made of blanks is refused like a missing one.
 */
function assertTagName({ name }: MasterDataFields): void {
  if (!name) throw new Error('请填写标签名称');
}

/**
 * The verbs for the label of a refused write. The keys double as the operations passed to the
 * permission check.
 */
const ACTIONS = { create: '新建', update: '修改', delete: '删除' } as const;
type Action = keyof typeof ACTIONS;

/** Keeps the tenant's categories, colours, sizes and customer tags. */
export class MasterDataService {
  private readonly database: Database;
  private readonly offlineWrites: OfflineWritePolicy;

  constructor(database: Database, offlineWrites: OfflineWritePolicy) {
    this.database = database;
    this.offlineWrites = offlineWrites;
  }

  /**
   * Refuses reserved names, invalid entries and duplicates, in that order. It doesn't choose a
   * place in the list: without a `sortOrder` in the input it sets none.
   */
  async createMasterData(
    type: DictionaryType,
    input: MasterDataFields,
    context: MasterDataWriteContext,
  ): Promise<DictionaryModel> {
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('masterdata.create');
    const { model, assertStorable } = DICTIONARIES[type];
    const { tenantId } = context;
    // A missing name is turned into an empty one, so that the check for storable entries sees a
    // name in any case.
    const fields = storedFields(type, { ...input, name: input.name ?? '' });
    const { name = '' } = fields;
    assertCanWrite(type, 'create', context, name);
    if (isSystemSeedMasterDataName(type, name)) throw new Error(`「${name}」是系统保留名称，不可添加`);
    assertStorable(fields);
    return dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      writeSync: (_, tx) => {
        // The lookup sits in the transaction beside the insert. Made earlier, it could miss an
        // entry of that name stored while the permit was awaited.
        if (this.findByName(type, tenantId, name)) throw new Error(`「${name}」已存在，不可重复添加`);
        const created = this.database.collection(model).prepareCreate((row) => {
          // `fields` holds only what the type has, and the tenant and the flag are assigned after
          // it, so the input can't set them.
          Object.assign(row, fields, { tenantId, isDeleted: false });
        });
        tx.add(created);
        return created;
      },
    });
  }

  /** Changes only the fields given. An id that isn't there is no failure. */
  async updateMasterData(
    type: DictionaryType,
    id: string,
    input: MasterDataFields,
    context: MasterDataWriteContext,
  ): Promise<void> {
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('masterdata.update');
    const { tenantId } = context;
    const fields = storedFields(type, input);
    const { name } = fields;
    assertCanWrite(type, 'update', context, name);
    // This stops an entry from taking a reserved name. Changing the seeded entry itself is stopped
    // further down, by its old name.
    if (isSystemSeedMasterDataName(type, name)) throw new Error(`「${name}」是系统保留名称，不可使用`);
    // A change without a name skips the check, since `assertTagName` would refuse it for the
    // missing name.
    if (name !== undefined) DICTIONARIES[type].assertStorable(fields);
    await dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      writeSync: (_, tx) => {
        const row = this.findById(type, tenantId, id);
        if (!row) return;
        // Read before the update is prepared, because the old name is still needed afterwards to
        // find the customers that carry it.
        const { name: oldName } = row;
        if (row.isDeleted) throw new Error(`「${oldName}」刚在别处删除了，本次修改未保存`);
        assertSystemSeedMasterDataMutable(type, oldName, 'update');
        // The entry itself is excepted, so saving it under its present name is no duplicate.
        if (name !== undefined && this.findByName(type, tenantId, name, id)) {
          throw new Error(`「${name}」已存在，不可重复`);
        }
        tx.add(
          row.prepareUpdate((changed) => {
            Object.assign(changed, fields);
          }),
        );
        // Only a tag whose name really changes concerns customers. A new colour or description of
        // a tag ends here.
        if (type !== 'customer_tag' || name === undefined || name === oldName) return;
        const customers = fetchCustomersReferencingTagName(this.database, tenantId, oldName);
        // Renaming 老客 to 批发 turns a customer's `["老客","批发"]` into `["批发"]`. Tag and customers
        // change in one transaction, so no customer is left with a name that the list no longer
        // has.
        tx.add(prepareCustomerTagRenameCustomerUpdates(customers, oldName, name));
      },
    });
  }

  /** Deletes an entry. An unknown id is no failure. */
  async deleteMasterData(type: DictionaryType, id: string, context: MasterDataWriteContext): Promise<void> {
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('masterdata.delete');
    assertCanWrite(type, 'delete', context);
    await dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      writeSync: (_, tx) => {
        const row = this.findById(type, context.tenantId, id);
        if (!row) return;
        assertSystemSeedMasterDataMutable(type, row.name, 'delete');
        // Counted inside the transaction, so that the count and the deletion work on the same
        // state.
        this.assertUnused(type, row, context);
        tx.add(
          row.prepareUpdate((deleted) => {
            // The row stays in the database. Its name is free again at once, because `findByName`
            // ignores flagged rows.
            deleted.isDeleted = true;
          }),
        );
      },
    });
  }

  /**
   * Also returns rows flagged as deleted, which lets an update report the deletion. An id of
   * another tenant gives null.
   */
  private findById(type: DictionaryType, tenantId: string, id: string): DictionaryModel | null {
    const collection = this.database.collection(DICTIONARIES[type].model);
    return findOptionalById(collection, id, eq('tenant_id', tenantId));
  }

  private findByName(type: DictionaryType, tenantId: string, name: string, exceptId?: string) {
    return findActiveByName(this.database, DICTIONARIES[type].model, tenantId, name, exceptId);
  }

  /**
   * Throws while something still refers to the entry. Tags are looked for by name among customers,
   * colours and sizes by id among SKUs.
   */
  private assertUnused(
    type: DictionaryType,
    { id, name }: DictionaryModel,
    { tenantId, specAxisLabels }: MasterDataWriteContext,
  ): void {
    if (type === 'customer_tag') {
      const customers = fetchCustomersReferencingTagName(this.database, tenantId, name).length;
      if (customers > 0) throw new Error(`该标签被 ${customers} 个客户使用中，无法删除`);
    }
    if (type === 'color' || type === 'size') {
      const skus = countSkusOfAttribute(this.database, tenantId, type, id);
      if (skus > 0)
        throw new Error(`该${specAxisNoun(specAxisLabels, type)}被 ${skus} 个SKU使用中，无法删除`);
    }
  }
}

/** The fields given that an entry of the type has, with its name as it is stored. */
function storedFields(type: DictionaryType, input: MasterDataFields): MasterDataFields {
  const { fields, toStoredName } = DICTIONARIES[type];
  // For a size given `sortOrder` 3 and a `hexCode`, only `sortOrder` remains. The test is for
  // undefined and not for truthiness, so 0 and null are kept.
  const given = (['sortOrder', ...fields] as const).filter((field) => input[field] !== undefined);
  // A name that wasn't given leaves no key at all. A key holding undefined would overwrite the
  // stored name in `Object.assign`.
  return {
    ...(input.name !== undefined && { name: toStoredName(input.name) }),
    ...Object.fromEntries(given.map((field) => [field, input[field]])),
  };
}

function assertCanWrite(
  type: DictionaryType,
  operation: Action,
  { permissions, specAxisLabels }: MasterDataWriteContext,
  name?: string,
): void {
  const table = DICTIONARIES[type].model.table.name;
  const noun = nounOf(type, specAxisLabels);
  // Creating the category 上衣 gives 新建分类「上衣」. A deletion passes no name, so its label ends with the
  // noun.
  const label = `${ACTIONS[operation]}${noun}${name ? `「${name}」` : ''}`;
  assertCanWriteSyncTable(permissions, { table, operation, label });
}

/**
 * Colours and sizes go by the tenant's labels, so a shop that calls its colours 口味 reads that word
 * in messages.
 */
function nounOf(type: DictionaryType, labels: SpecAxisLabelsInput): string {
  if (type === 'category') return '分类';
  return type === 'customer_tag' ? '客户标签' : specAxisNoun(labels, type);
}
