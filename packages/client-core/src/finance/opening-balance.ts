/*
 * Works out a partner's opening balance from his account flows and corrects it by adding a flow
 * for the difference, never by editing old ones. A caller reads a baseline, passes it to `create`
 * with the target, and follows the returned id with `submissionStatus` and `detail`. `create`
 * reads the baseline again in its transaction and refuses if it has moved. Each adjustment is a
 * flow plus a log entry, tied together by that id, and counts as accepted only when both are
 * synced.
 */
import { type Database, eq, generateId, type RowOf } from '@marwinto/object-store';
import type { PartnerOpeningBalance } from '@marwinto/shared/bridge';
import { DOCUMENT_PARTNER_LINKS } from '@marwinto/shared/documents';
import {
  buildOpeningBalanceAdjustment,
  buildOpeningBalanceSnapshot,
  isOpeningBalanceSource,
  OPENING_BALANCE_ADJUSTMENT,
  OPENING_BALANCE_PENDING_MESSAGE,
  OPENING_BALANCE_RESOURCE,
  OPENING_BALANCE_STALE_MESSAGE,
  type OpeningBalanceScope,
  openingBalanceLogAction,
  sameOpeningBalanceBasis,
} from '@marwinto/shared/finance';
import { amountsEqual, toCents } from '@marwinto/shared/money';
import { parseOpeningBalanceAdjustmentChanges } from '@marwinto/shared/sync';
import { assertDefaultCustomerMutable } from '@marwinto/shared/tenant';
import {
  assertCanWriteSyncTable,
  authorizeRequiredUserSyncWrite,
  dbWriteTransaction,
  findOptionalById,
  type OfflineWritePolicy,
  OperationLog,
  PartnerArFlow,
  User,
  ValidationError,
} from '../database/index.ts';
import { findActivePartner } from '../documents/index.ts';
import { OperationLogService } from '../master-data/index.ts';
import { buildPartnerAccountScopeClauses } from '../reads/index.ts';
import { confirmedRetailMode } from '../tenant-settings/index.ts';

/** The server's answer to an adjustment. */
export type OpeningBalanceSubmissionStatus = 'accepted' | 'pending' | 'rejected';

/**
 * `before` and `after` come from the log entry's changes, the time and the operator from the flow,
 * so both rows are needed to fill this.
 */
export interface OpeningBalanceAdjustmentDetail {
  readonly before: number;
  readonly after: number;
  readonly operatedAt: Date;
  readonly operatorName: string;
}

/** Reads and corrects what a partner and the shop owed each other before the shop's first documents. */
export class OpeningBalanceAdjustmentService {
  private readonly database: Database;
  private readonly offlineWrites: OfflineWritePolicy;
  private readonly operationLog: OperationLogService;

  constructor(database: Database, offlineWrites: OfflineWritePolicy) {
    this.database = database;
    this.offlineWrites = offlineWrites;
    this.operationLog = new OperationLogService(database, offlineWrites);
  }

  /**
   * An id with no flow in this scope counts as rejected. Otherwise the flow and exactly one log
   * entry must both be synced; a missing, second or unsynced entry keeps the answer at 'pending'.
   */
  async submissionStatus(scope: OpeningBalanceScope, id: string): Promise<OpeningBalanceSubmissionStatus> {
    const flow = this.findFlow(scope, id);
    if (!flow) return 'rejected';
    const [entry, ...others] = this.readLog(scope, id);
    const isAccepted = flow._status === 'synced' && entry?._status === 'synced' && others.length === 0;
    return isAccepted ? 'accepted' : 'pending';
  }

  async detail(scope: OpeningBalanceScope, id: string): Promise<OpeningBalanceAdjustmentDetail> {
    // Shows nothing rather than half a record: the flow must be an undeleted adjustment with
    // exactly one undeleted log entry.
    const flow = this.findFlow(scope, id);
    const isAdjustment = flow?.reference_type === OPENING_BALANCE_ADJUSTMENT && !flow.is_deleted;
    const [entry, ...others] = this.readLog(scope, id).filter((row) => !row.is_deleted);
    if (!isAdjustment || !entry || others.length > 0) {
      throw new ValidationError('调整详情尚未同步完整，请刷新后再试');
    }
    // Supplies both `before` and `after` through the spread below, such as 300 and 250.
    const { openingBalance } = parseOpeningBalanceAdjustmentChanges(entry.changes);
    // An operator who can't be found doesn't stop the detail from being shown; a fallback text
    // takes the place of his name.
    const operator = findOptionalById(
      this.database.collection(User),
      flow.operated_by,
      eq('tenant_id', scope.tenantId),
    );
    return {
      ...openingBalance,
      operatedAt: new Date(flow.operated_at),
      operatorName: operator?.name || '未找到操作人资料',
    };
  }

  /**
   * Being async, this turns an error from `readBaseline`, such as an unknown partner, into a
   * rejected promise.
   */
  async read(scope: OpeningBalanceScope): Promise<PartnerOpeningBalance> {
    return this.readBaseline(scope);
  }

  /**
   * Books the difference to the target and returns the adjustment's id. Refuses when the balance has changed since the
   * snapshot, or when `canCommit`, asked right before the write, says no.
   */
  async create(
    { snapshot }: PartnerOpeningBalance,
    target: number,
    userId: string,
    permissions: readonly string[],
    canCommit: () => boolean = () => true,
  ): Promise<string> {
    const { database } = this;
    const { tenantId, shopId, partnerType, partnerId } = snapshot;
    // The offline policy and the user's permission are checked first, so a user without the right
    // is refused before any amount is worked out.
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('finance.opening_balance.adjust');
    assertCanWriteSyncTable(permissions, {
      table: 'partner_ar_flows',
      operation: 'create',
      record: { referenceType: OPENING_BALANCE_ADJUSTMENT, partnerType },
      label: '期初调整',
    });
    // The id is made before the rows because the flow and the log entry both need it: it is the
    // flow's key and the entry's `resourceId`.
    const id = generateId();
    // The difference is taken from the caller's snapshot, so it is right only while that snapshot
    // still holds; the check inside the transaction makes sure of that. For a customer going from
    // 300 to 250 it is -50.
    const { changes, ...draft } = buildOpeningBalanceAdjustment(snapshot, target, id);
    await dbWriteTransaction(database, {
      // Reads the balance afresh for the checks below. The snapshot can serve as the scope because
      // it carries the same four fields.
      read: () => this.readBaseline(snapshot),
      authority: authorizeRequiredUserSyncWrite(permit, { tenantId, shopId, userId, permissions }),
      writeSync: (current, transaction) => {
        if (!canCommit()) throw new ValidationError('门店或操作权限已变化，请重新打开期初调整');
        // This comes before the comparison so that a user whose own adjustment is still waiting is
        // told to synchronise, not that another device changed the balance.
        if (current.hasUnsyncedSources) throw new ValidationError(OPENING_BALANCE_PENDING_MESSAGE);
        const { openingBalance, flowIds } = current.snapshot;
        // Comparing the amount alone isn't enough: new flows of 50 and -50 would leave the total
        // as it was, though its sources have changed.
        const isUnchanged =
          sameOpeningBalanceBasis(flowIds, snapshot.flowIds) &&
          amountsEqual(openingBalance, snapshot.openingBalance);
        if (!isUnchanged) throw new ValidationError(OPENING_BALANCE_STALE_MESSAGE);
        const isRetail = confirmedRetailMode(tenantId);
        // In retail mode a customer's opening balance may rise but not fall: 300 to 250 is refused
        // just as 0 to -1 is. Comparing in cents keeps rounding errors of decimal fractions out of
        // the decision. Suppliers aren't affected.
        if (isRetail && partnerType === 'customer' && toCents(target) < toCents(openingBalance)) {
          throw new ValidationError('零售模式下不可通过期初调整增加储值，请使用客户充值');
        }
        // One reading of the clock serves all three times of the flow, so they can't differ by a
        // few milliseconds.
        const now = Date.now();
        const flow = database.collection(PartnerArFlow).prepareCreateFromRaw({
          id,
          tenant_id: tenantId,
          shop_id: shopId,
          partner_type: partnerType,
          partner_id: partnerId,
          flow_type: draft.flowType,
          amount: draft.amount,
          reference_type: draft.referenceType,
          reference_no: draft.referenceNo,
          remark: '期初调整',
          operated_by: userId,
          occurred_at: now,
          operated_at: now,
          created_at: now,
        });
        // The entry keeps the balance before and after, which the flow doesn't: it holds only the
        // difference.
        const entry = this.operationLog.prepareLogOp({
          tenantId,
          userId,
          module: partnerType,
          operationType: 'update',
          action: openingBalanceLogAction(partnerType),
          resourceType: OPENING_BALANCE_RESOURCE,
          resourceId: id,
          changes: { ...changes },
        });
        // The two rows go into one transaction because neither is enough alone: without the entry
        // the status would stay 'pending' and `detail` would throw.
        transaction.add(flow, entry);
      },
    });
    return id;
  }

  /**
   * Serves both the public `read` and the check inside `create`, so the two judge by the same
   * rules. It is synchronous and throws if the partner can't be used.
   */
  private readBaseline(scope: OpeningBalanceScope): PartnerOpeningBalance {
    const { database } = this;
    const partnerName = this.requirePartnerName(scope);
    // The query narrows the flows to the partner's account; which of them make up the opening
    // balance is decided by the shared filter, which is why the rows are first mapped to its field
    // names.
    const sources = database
      .collection(PartnerArFlow)
      .query(...buildPartnerAccountScopeClauses(scope), eq('is_deleted', false))
      .rows()
      .map((row) => ({
        id: row.id,
        tenantId: row.tenant_id,
        shopId: row.shop_id,
        partnerType: row.partner_type,
        partnerId: row.partner_id,
        referenceType: row.reference_type,
        referenceNo: row.reference_no,
        amount: row.amount,
        isSynced: row._status === 'synced',
      }))
      .filter(isOpeningBalanceSource);
    const unsynced = sources.filter(({ isSynced }) => !isSynced);
    // Any unsynced source blocks an adjustment, but only an unsynced adjustment gets reported as
    // `pendingId`.
    const pending = unsynced.find(({ referenceType }) => referenceType === OPENING_BALANCE_ADJUSTMENT);
    const { tenantId, shopId, partnerType, partnerId } = scope;
    // The four scope fields are picked out because `create` passes a whole snapshot as the scope;
    // its old balance and flow ids must stay out of the new one.
    return {
      snapshot: buildOpeningBalanceSnapshot({ tenantId, shopId, partnerType, partnerId }, sources),
      partnerName,
      ...(pending && { pendingId: pending.id }),
      hasUnsyncedSources: unsynced.length > 0,
    };
  }

  /**
   * Customers are looked up through the link of receipts, suppliers through that of payments. The
   * preset walk-in customer is refused here, so his balance can be neither read nor adjusted. As
   * `create` comes through here again, a partner deleted since the first read is caught too.
   */
  private requirePartnerName({ tenantId, partnerType, partnerId }: OpeningBalanceScope): string {
    const { receipts, payments } = DOCUMENT_PARTNER_LINKS;
    const link = partnerType === 'customer' ? receipts : payments;
    const partner = findActivePartner(this.database, tenantId, link, partnerId);
    if (!partner) throw new ValidationError('往来单位不存在或已删除');
    if (partnerType === 'customer') assertDefaultCustomerMutable(partner, 'update');
    return partner.name;
  }

  /**
   * The whole scope is part of the search, so an id from another shop or partner finds nothing.
   */
  private findFlow(
    { tenantId, shopId, partnerType, partnerId }: OpeningBalanceScope,
    id: string,
  ): RowOf<PartnerArFlow> | undefined {
    return findOptionalById(
      this.database.collection(PartnerArFlow),
      id,
      eq('tenant_id', tenantId),
      eq('shop_id', shopId),
      eq('partner_type', partnerType),
      eq('partner_id', partnerId),
    )?.raw;
  }

  /**
   * Searches by tenant and adjustment id, without shop or partner. Deleted entries aren't filtered
   * out here; `detail` does that itself.
   */
  private readLog({ tenantId }: OpeningBalanceScope, id: string): RowOf<OperationLog>[] {
    return this.database
      .collection(OperationLog)
      .query(eq('tenant_id', tenantId), eq('resource_type', OPENING_BALANCE_RESOURCE), eq('resource_id', id))
      .rows();
  }
}
