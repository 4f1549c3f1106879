/*
 * Adjusts a customer's points by an online command instead of a local write. A request has to pass
 * the offline-write gate, the permission check and the retail settings, and only then is it
 * normalised and sent. The returned flow joins the server's answer with values known here, and it
 * is not stored.
 */
import { formatDate } from '@marwinto/shared/calendar';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { assertCanWriteSyncTable, ValidationError } from '../database/index.ts';
import { confirmedRetailMode, confirmedRetailPointsSettings } from '../tenant-settings/index.ts';
import { type OnlineTradeCommandClient, requireOnlineTrade } from '../trading/index.ts';
import type { MoneyAccess, MoneyUser } from './money-access.ts';

export interface AdjustPointsParams extends MoneyUser {
  readonly customerId: string;
  /** A negative delta takes points away. */
  readonly delta: number;
  /** The reason for the adjustment. */
  readonly remark: string;
  /** A repeated request with the same id is the same adjustment. */
  readonly clientRequestId?: string | undefined;
  readonly billDate?: Date | undefined;
}

/** An adjustment that the server has booked. Its row comes with the next synchronisation. */
export interface AcceptedPointsFlow {
  readonly id: string;
  readonly tenantId: string;
  readonly shopId: string;
  readonly customerId: string;
  readonly assetType: 'points';
  readonly flowType: 'adjust';
  /**
   * The change that the server reports, which can differ from the requested one: a request for
   * -2.9 is sent as -2.
   */
  readonly delta: number;
  readonly referenceType: string;
  readonly referenceNo: string;
  readonly remark: string;
  readonly operatedBy: string;
  readonly occurredAt: Date;
  readonly operatedAt: Date;
}

/** The server holds the points, so it also adjusts them. */
export class PointsService {
  /**
   * The type leaves out the database, so the service can't write a flow row through it.
   */
  private readonly access: Omit<MoneyAccess, 'database'>;

  constructor(access: Omit<MoneyAccess, 'database'>) {
    this.access = access;
  }

  requireOnlineTrade(): OnlineTradeCommandClient {
    return requireOnlineTrade(this.access);
  }

  async adjustCustomerPoints(params: AdjustPointsParams): Promise<AcceptedPointsFlow> {
    const { tenantId, shopId, operatedBy, customerId, clientRequestId, billDate } = params;
    const kind = {
      assetType: 'points',
      flowType: 'adjust',
      referenceType: REFERENCE_TYPES.POINTS_MANUAL_ADJUST,
    } as const;
    // This and the two checks below throw before the command is sent, so a refused adjustment
    // never reaches the server.
    await this.access.offlineWrites.assertOfflineWriteAllowed('customer.points_adjust');
    assertCanWriteSyncTable(params.permissions, {
      table: 'customer_asset_flows',
      operation: 'create',
      record: kind,
      label: '调整客户积分',
    });
    // Both switches are needed: retail mode without points, or points without retail mode, is
    // refused.
    if (!confirmedRetailMode(tenantId) || !confirmedRetailPointsSettings(tenantId).enabled) {
      throw new ValidationError('当前未开启零售积分功能');
    }
    const remark = params.remark.trim();
    // Points are whole numbers. Truncation goes towards zero in both directions, so 2.9 becomes 2
    // and -2.9 becomes -2.
    const command = {
      clientRequestId: clientRequestId || undefined,
      customerId,
      delta: Math.trunc(params.delta),
      remark,
      businessDate: billDate && formatDate(billDate),
    };
    const result = await this.requireOnlineTrade().executeCommand(params, 'retail.adjustPoints', command, {
      clientRequestId,
    });
    // Taken from the local clock after the server has answered. It also serves as the time of
    // occurrence when no bill date is given.
    const operatedAt = new Date();
    return {
      ...kind,
      id: result.flowId,
      tenantId,
      shopId,
      customerId: result.customerId,
      delta: result.delta,
      referenceNo: result.referenceNo,
      remark,
      operatedBy,
      occurredAt: billDate ?? operatedAt,
      operatedAt,
    };
  }
}
