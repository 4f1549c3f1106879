/*
 * Creates, finds, changes and deletes the customers of a tenant. A write first obtains a permit
 * from the offline policy, and all writes but the delete then wait at the sync gate. Inside the
 * transaction the stored rows are looked at again, because they may have changed during the waits.
 * The customer, missing tags, log entry and opening balance are added to the same transaction, so
 * they are stored together or not at all.
 */
import { eq, type RowOf } from '@marwinto/object-store';
import { toCents } from '@marwinto/shared/money';
import { buildDeletedCustomerMemberNo, buildDeletedCustomerPhone } from '@marwinto/shared/statements';
import {
  assertDefaultCustomerCreatable,
  assertDefaultCustomerMutable,
  DEFAULT_CUSTOMER,
  isDefaultCustomer,
} from '@marwinto/shared/tenant';
import { assertCustomerForPersistence } from '@marwinto/shared/validation';
import { CUSTOMER_CREATE_FLOW_RESTORE_ACTION } from '@marwinto/shared/write-policy';
import {
  assertCanWriteSyncTable,
  authorizeUserSyncWrite,
  Customer,
  type DbTransaction,
  dbWriteTransaction,
  type SyncWriteContext,
  ValidationError,
} from '../database/index.ts';
import { prepareNewRow } from '../documents/index.ts';
import {
  appendMissingCustomerTagCreates,
  resolveMissingCustomerTagDefinitions,
} from '../master-data/index.ts';
import { confirmedRetailMode } from '../tenant-settings/index.ts';
import { hasPhone } from '../text-search/index.ts';
import { ContactWrites } from './contact-writes.ts';
import { assertCustomerNameUnique, assertCustomerPhoneUnique, findCustomerByName } from './duplicates.ts';
import { assertNothingOpen } from './open-amount.ts';
import { generateUniqueCustomerPhone } from './placeholder-phone.ts';
import {
  type CustomerProfile,
  customerProfileFields,
  type NewCustomer,
  normalizeCustomerInput,
  withNamePinyin,
} from './profiles.ts';

export interface CustomerCreateOrGetInput extends CustomerProfile {
  /** The amount in yuan that the customer owes from before. It belongs to the shop of the write. */
  readonly openingReceivable?: number | undefined;
  /**
   * Lets an input without a phone through the first check; completeNew then generates one.
   */
  readonly autoGeneratePhoneIfMissing?: boolean | undefined;
}

/**
 * Has no tags on purpose of use: a new walk-in customer gets the default tags separately, and a
 * repaired one only if it has none.
 */
const WALK_IN = {
  phone: DEFAULT_CUSTOMER.PHONE,
  mobile: DEFAULT_CUSTOMER.PHONE,
  name: DEFAULT_CUSTOMER.NAME,
  pinyin: DEFAULT_CUSTOMER.PINYIN,
} as const;

/** Keeps the customers of a tenant, each known by its phone. */
export class CustomerService extends ContactWrites {
  protected readonly partnerType = 'customer';

  /**
   * A phone or name that is already taken is an error here, whereas createOrGetCustomerByPhone
   * would return the customer of that phone. This path writes no log entry and no opening balance.
   */
  async createCustomer(input: CustomerProfile, context: SyncWriteContext): Promise<RowOf<Customer>> {
    const { tenantId } = context;
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('customer.create');
    await this.gate.awaitSyncSettled();
    // Normalized before the checks, so that they judge the same values that are stored later.
    const customer = normalizeCustomerInput(input);
    assertCustomerForPersistence(customer);
    assertDefaultCustomerCreatable(customer);
    return dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      // Both checks run inside the transaction, right before the row is added. Done before the
      // waits, they could miss a customer who arrived in the meantime.
      writeSync: (_, tx) => {
        assertCustomerPhoneUnique(this.database, tenantId, customer.phone);
        assertCustomerNameUnique(this.database, tenantId, customer.name);
        return this.addCustomer(tx, tenantId, customer);
      },
    });
  }

  /**
   * The customer of a phone, created when the tenant has none. One who was deleted comes back as he was. Without a
   * phone the customer is always new.
   */
  async createOrGetCustomerByPhone(
    { autoGeneratePhoneIfMissing = false, openingReceivable = 0, ...input }: CustomerCreateOrGetInput,
    context: SyncWriteContext,
  ): Promise<RowOf<Customer>> {
    const { tenantId } = context;
    const customer = normalizeCustomerInput(input);
    const { phone } = customer;
    // When a phone is still to be generated, the full check has to wait until completeNew has
    // filled it in.
    if (phone || !autoGeneratePhoneIfMissing) assertCustomerForPersistence(customer);
    // A negative receivable is money held for the customer, in effect stored value, and in retail
    // mode that may only come from a recharge.
    if (confirmedRetailMode(tenantId) && toCents(openingReceivable) < 0) {
      throw new ValidationError('零售模式下不可通过期初余额直接增加储值，请使用充值');
    }
    const known = this.findByPhone(tenantId, phone);
    // A live match returns without permit, wait or transaction, so a known customer is found even
    // where creating one isn't allowed.
    if (known && !known.is_deleted) return known;

    // A sale needs the walk-in customer, also offline.
    const operation = isDefaultCustomer(phone) ? 'sales.order.create' : 'customer.create';
    const permit = await this.offlineWrites.assertOfflineWriteAllowed(operation);
    await this.gate.awaitSyncSettledOnLocalMiss(false);
    return dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      writeSync: (_, tx) => {
        // Looked up again, because a customer with this phone may have been stored during the
        // waits. Without this a second one would be created.
        const existing = this.findByPhone(tenantId, phone);
        if (existing) return existing.is_deleted ? this.restore(tx, existing, context) : existing;
        const namesake =
          isDefaultCustomer(phone) && findCustomerByName(this.database, tenantId, DEFAULT_CUSTOMER.NAME);
        // Only the walk-in phone leads to a search by name; for others namesake is false. A row
        // that has the default name but another phone is put right instead of getting a twin.
        if (namesake) return this.repairWalkIn(tx, namesake);
        const created = this.addCustomer(tx, tenantId, this.completeNew(tenantId, customer));
        this.addLog(tx, context, created, {
          operationType: 'create',
          action: 'create_customer',
          remark: `新建客户: ${created.name} (${created.phone})`,
        });
        // Uses the id of the row prepared above, which is known before the transaction is written.
        this.addOpeningFlow(tx, context, created.id, openingReceivable);
        return created;
      },
    });
  }

  /** Changes only the given fields. An empty phone is ignored, because the form shows a placeholder phone as empty. */
  async updateCustomer(
    customerId: string,
    updates: CustomerProfile,
    context: SyncWriteContext,
  ): Promise<RowOf<Customer>> {
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('customer.update');
    await this.gate.awaitSyncSettled();
    const { permissions } = context;
    assertCanWriteSyncTable(permissions, { table: 'customers', operation: 'update', label: '编辑客户' });
    const fields = withNamePinyin(customerProfileFields(updates));
    return dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      writeSync: (_, tx) => {
        const { database } = this;
        const customer = this.findLive(Customer, customerId);
        const { tenantId, name, phone, mobile } = customer;
        // With phone and mobile both 111, a new phone 222 changes both. If the mobile was 333 it
        // stays 333. A mobile among the given fields is spread later and wins in either case, and
        // the phone comes last so that an empty one can't overwrite the stored number.
        const nextPhone = fields.phone || phone;
        // The mobile number is the phone's copy, unless somebody has given another.
        const patch = { ...(mobile === phone && { mobile: nextPhone }), ...fields, phone: nextPhone };
        if (nextPhone !== phone) assertCustomerPhoneUnique(database, tenantId, nextPhone, customerId);
        // Judged by the finished patch, so the patch has to be built before this check and the row
        // changed after it.
        assertDefaultCustomerMutable(customer, 'update', patch);
        // A missing or unchanged name skips the search for namesakes.
        if (patch.name && patch.name !== name) {
          assertCustomerNameUnique(database, tenantId, patch.name, customerId);
        }
        this.addMissingTags(tx, tenantId, patch.tags);
        customer.prepareUpdate((row) => {
          Object.assign(row, patch);
        });
        tx.add(customer);
        return customer.raw;
      },
    });
  }

  /**
   * Marks the row as deleted and keeps it. Phone, mobile and member number are replaced by values
   * built from the id, which frees the old ones for another customer.
   */
  async deleteCustomer(customerId: string, context: SyncWriteContext): Promise<RowOf<Customer>> {
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('customer.delete');
    // The right asked for is that of an update which sets isDeleted, since no row is removed.
    assertCanWriteSyncTable(context.permissions, {
      table: 'customers',
      operation: 'update',
      record: { isDeleted: true },
      label: '删除客户',
    });
    return dbWriteTransaction(this.database, {
      authority: authorizeUserSyncWrite(permit, context),
      writeSync: (_, tx) => {
        const customer = this.findLive(Customer, customerId);
        assertDefaultCustomerMutable(customer, 'delete');
        // Has to pass before the row is touched, as it throws when something is still open with
        // the customer.
        assertNothingOpen(this.database, 'customer', customer, context.shopId);
        const phone = buildDeletedCustomerPhone(customerId);
        customer.prepareUpdate((row) => {
          row.phone = phone;
          row.mobile = phone;
          // A customer without a member number doesn't get one by being deleted.
          if (row.memberNo) row.memberNo = buildDeletedCustomerMemberNo(customerId);
          row.isDeleted = true;
        });
        tx.add(customer);
        this.addLog(tx, context, customer.raw, {
          operationType: 'delete',
          action: 'delete_customer',
          remark: `删除客户: ${customer.name}`,
        });
        return customer.raw;
      },
    });
  }

  /** A live customer goes before a deleted one. */
  private findByPhone(tenantId: string, phone: string): RowOf<Customer> | undefined {
    // Without this, an empty phone would be searched for like a number, and customers without one
    // could be taken for the same person.
    if (phone === '') return undefined;
    const customers = this.database
      .collection(Customer)
      .query(eq('tenant_id', tenantId), hasPhone(this.database, tenantId, 'customers', phone))
      .rows();
    // Several rows can share a phone. A deleted one is returned only if none is live, and the
    // result is undefined if nothing matched.
    return customers.find((customer) => !customer.is_deleted) ?? customers[0];
  }

  private completeNew(tenantId: string, input: NewCustomer): NewCustomer {
    // The constants are spread after the input and replace whatever name or phone it gave. The
    // walk-in customer returns here, before the checks that apply to ordinary customers.
    if (isDefaultCustomer(input.phone)) return { ...input, ...WALK_IN, tags: DEFAULT_CUSTOMER.TAGS };
    const phone = input.phone || generateUniqueCustomerPhone(this.database, tenantId);
    // The mobile defaults to the phone, generated or given. updateCustomer later takes equal
    // numbers as the sign that the mobile should follow a new phone.
    const customer = { ...input, phone, mobile: input.mobile || phone };
    assertCustomerForPersistence(customer);
    assertDefaultCustomerCreatable(customer);
    assertCustomerNameUnique(this.database, tenantId, customer.name);
    return customer;
  }

  /**
   * Doesn't look for duplicates, so the callers must have done that in the same transaction. Tag
   * definitions that the tenant lacks are added before the customer who uses them.
   */
  private addCustomer(tx: DbTransaction, tenantId: string, customer: NewCustomer): RowOf<Customer> {
    this.addMissingTags(tx, tenantId, customer.tags);
    const created = prepareNewRow(this.database, Customer, { ...customer, tenantId, isDeleted: false });
    tx.add(created);
    return created.raw;
  }

  private addMissingTags(tx: DbTransaction, tenantId: string, tags: string | undefined): void {
    const missing = resolveMissingCustomerTagDefinitions(this.database, tenantId, tags);
    appendMissingCustomerTagCreates(this.database, tx, tenantId, missing);
  }

  /**
   * Changes only the deletion mark. The profile given for the creation isn't applied and no
   * opening balance is added.
   */
  private restore(tx: DbTransaction, deleted: RowOf<Customer>, context: SyncWriteContext): RowOf<Customer> {
    const restored = this.prepareCreateFlowUpdate(tx, deleted, (row) => {
      row.isDeleted = false;
    });
    this.addLog(tx, context, restored, {
      operationType: 'update',
      action: 'restore_customer_for_create',
      remark: `恢复客户: ${restored.name} (${restored.phone})`,
    });
    return restored;
  }

  /** Repairs a walk-in customer that another device or an older version has given a phone of its own. */
  private repairWalkIn(tx: DbTransaction, namesake: RowOf<Customer>): RowOf<Customer> {
    return this.prepareCreateFlowUpdate(tx, namesake, (row) => {
      Object.assign(row, WALK_IN);
      // Tags that somebody has chosen survive the repair. Only missing tags or an empty JSON list
      // are replaced by the defaults.
      if (!row.tags || row.tags === '[]') row.tags = DEFAULT_CUSTOMER.TAGS;
    });
  }

  /** Marks the row for the writer, which else would ask for the right to edit customers. No column holds the mark. */
  private prepareCreateFlowUpdate(
    tx: DbTransaction,
    stored: RowOf<Customer>,
    change: (row: Customer) => void,
  ): RowOf<Customer> {
    // The callers hold plain rows, but changes are prepared on a model, so the row is turned back
    // into its model first. The raw row returned at the end belongs to that changed model.
    const customer = this.database.collection(Customer).modelOf(stored);
    customer.prepareUpdate((row) => {
      Object.assign(row.raw, { sync_write_action: CUSTOMER_CREATE_FLOW_RESTORE_ACTION });
      change(row);
    });
    tx.add(customer);
    return customer.raw;
  }
}
