/*
 * Creates, changes and deletes suppliers, each in a single write transaction. Every operation
 * first obtains an offline-write permit, which authorizes the transaction together with the
 * caller's context. Creating and updating also wait for the sync to settle before the transaction
 * opens. The checks against stored data run inside it, ahead of the first row added, so they judge
 * the data that the write will meet.
 */
import type { RowOf } from '@marwinto/object-store';
import { buildDeletedSupplierName, SUPPLIER_DELETION } from '@marwinto/shared/statements';
import { assertSupplierForPersistence } from '@marwinto/shared/validation';
import {
  assertCanWriteSyncTable,
  authorizeUserSyncWrite,
  dbWriteTransaction,
  Supplier,
  type SyncWriteContext,
} from '../database/index.ts';
import { prepareNewRow } from '../documents/index.ts';
import { ContactWrites } from './contact-writes.ts';
import { assertSupplierNameUnique, assertSupplierPhoneUnique } from './duplicates.ts';
import { assertNothingOpen } from './open-amount.ts';
import { type SupplierProfile, supplierProfileFields, withNamePinyin } from './profiles.ts';

export interface SupplierOpeningInput {
  readonly phone?: string | undefined;
  /** The supplier's name; when absent, the end of the phone stands for it. */
  readonly name?: string | undefined;
  readonly address?: string | undefined;
  readonly remark?: string | undefined;
  /** The amount in yuan that the shop owes the supplier from before. */
  readonly openingPayable?: number | undefined;
}

/** Keeps the suppliers of a tenant, each known by its name. */
export class SupplierService extends ContactWrites {
  protected readonly partnerType = 'supplier';

  createSupplier(input: SupplierProfile, context: SyncWriteContext): Promise<RowOf<Supplier>> {
    return this.create(supplierProfileFields(input), 0, context);
  }

  createSupplierWithOpeningBalance(
    { openingPayable = 0, ...input }: SupplierOpeningInput,
    context: SyncWriteContext,
  ): Promise<RowOf<Supplier>> {
    // The empty texts stand before the spread, so they fill in only for keys that the input lacks.
    const fields = supplierProfileFields({ phone: '', name: '', address: '', ...input });
    // A given name wins. Otherwise a phone ending in 1234 yields "供应商尾号1234", cut after the phone
    // has lost its formatting. With neither, the name stays empty and is left to the validation in
    // `create`.
    const named = fields.name || !fields.phone ? fields.name : `供应商尾号${fields.phone.slice(-4)}`;
    return this.create({ ...fields, name: named }, openingPayable, context);
  }

  /** Changes only the given fields. */
  async updateSupplier(
    supplierId: string,
    updates: SupplierProfile,
    context: SyncWriteContext,
  ): Promise<RowOf<Supplier>> {
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('supplier.update');
    await this.gate.awaitSyncSettled();
    const fields = withNamePinyin(supplierProfileFields(updates));
    return dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      writeSync: (_, tx) => {
        // Read only now, after the waiting, so that the comparisons below use the row as it stands
        // at the time of the write.
        const supplier = this.findLive(Supplier, supplierId);
        const { tenantId, name, phone } = supplier;
        // A name that is absent or the same as before needs no check, so saving a supplier without
        // renaming it skips the lookup. The phone is treated alike.
        if (fields.name && fields.name !== name) {
          assertSupplierNameUnique(this.database, tenantId, fields.name, supplierId);
        }
        if (fields.phone && fields.phone !== phone) {
          assertSupplierPhoneUnique(this.database, tenantId, fields.phone, supplierId);
        }
        // Keys missing from `fields` leave the row's values alone. A given name brings its pinyin
        // along, so the two change together.
        supplier.prepareUpdate((row) => {
          Object.assign(row, fields);
        });
        tx.add(supplier);
        return supplier.raw;
      },
    });
  }

  /** Documents and products that name the supplier go on doing so. */
  async deleteSupplier(supplierId: string, context: SyncWriteContext): Promise<RowOf<Supplier>> {
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('supplier.delete');
    // Checked before the next refusal, which tells what is owed.
    assertCanWriteSyncTable(context.permissions, {
      table: 'suppliers',
      operation: 'update',
      record: { isDeleted: true },
      label: '删除供应商',
    });
    return dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      writeSync: (_, tx) => {
        const supplier = this.findLive(Supplier, supplierId);
        assertNothingOpen(this.database, 'supplier', supplier, context.shopId);
        // Taken before the update overwrites it, because the log entry has to tell which supplier
        // was deleted.
        const { name } = supplier;
        supplier.prepareUpdate((row) => {
          // The row is kept and only marked as deleted. Its name gives way to one built from the
          // id, so it no longer holds the old name, and the pinyin that belonged to that name is
          // emptied.
          row.name = buildDeletedSupplierName(supplierId);
          row.pinyin = '';
          row.isDeleted = true;
        });
        tx.add(supplier);
        // Added to the same transaction as the row, so that the deletion and its log entry are
        // written together.
        this.addLog(tx, context, supplier.raw, {
          operationType: 'delete',
          action: 'delete_supplier',
          remark: SUPPLIER_DELETION + name,
        });
        return supplier.raw;
      },
    });
  }

  /**
   * Both public ways of creating meet here; they differ only in how the profile is prepared and in
   * the opening amount, which is 0 for a plain creation.
   */
  private async create(
    profile: SupplierProfile,
    openingPayable: number,
    context: SyncWriteContext,
  ): Promise<RowOf<Supplier>> {
    const { tenantId } = context;
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('supplier.create');
    await this.gate.awaitSyncSettled();
    // Validates the profile before any pinyin is added and before the transaction opens.
    assertSupplierForPersistence(profile);
    const supplier = withNamePinyin(profile);
    return dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      writeSync: (_, tx) => {
        const { name = '', phone } = supplier;
        // The phone is optional, so it is compared only when there is one; the name is compared
        // every time.
        if (phone) assertSupplierPhoneUnique(this.database, tenantId, phone);
        assertSupplierNameUnique(this.database, tenantId, name);
        // The tenant and the deletion mark follow the spread, so a profile cannot set them.
        const created = prepareNewRow(this.database, Supplier, { ...supplier, tenantId, isDeleted: false });
        tx.add(created);
        // Needs the id of the new row, hence its place after the row is prepared. It is called for
        // an amount of 0 too, so that case is settled in there.
        this.addOpeningFlow(tx, context, created.id, openingPayable);
        return created.raw;
      },
    });
  }
}
