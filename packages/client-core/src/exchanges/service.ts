import { stripLinkedSettlementProtocolRemark } from '@marwinto/shared/finance';
import { safeAdd, safeSubtract } from '@marwinto/shared/money';
import { STORED_VALUE_METHOD } from '@marwinto/shared/retail';
import { assertSalesExchangeForPersistence } from '@marwinto/shared/validation';
import type { StockWriteCostPolicyService } from '../cost/index.ts';
import {
  assertCanWriteSyncTable,
  findLatestHeaderByBillNo,
  findOptionalById,
  listLatestDetailsByBillNo,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrder,
  ValidationError,
} from '../database/index.ts';
import {
  buildPrefillItems,
  type PrefillItem,
  querySaleOrderPointsSummary,
  querySalesExchangePointsSummary,
} from '../reads/index.ts';
import { readRetailReturnSource } from '../return-sources/index.ts';
import { type TradeCancelParams, TradeService, type TradeServiceDependencies } from '../sales/index.ts';
import type { SkuMaterializer } from '../sku-materialisation/index.ts';
import {
  confirmedRetailMode,
  confirmedRetailPointsSettings,
  wasRetailEverEnabled,
} from '../tenant-settings/index.ts';
import {
  type DomainWriteRoute,
  type DomainWriteSpec,
  type PendingTrade,
  resolveDomainTransactionWriter,
  resolveDomainWriteChannel,
} from '../trading/index.ts';
import { executeLocalExchangeCancel } from './cancel-local.ts';
import type { SalesExchangeCreateParams } from './create-input.ts';
import { executeLocalExchangeCreate } from './create-local.ts';
import {
  type AcceptedExchange,
  type CancelledExchange,
  executeOnlineExchangeCancel,
  executeOnlineExchangeCreate,
} from './online-exchange.ts';

export interface SalesExchangeServiceDependencies extends TradeServiceDependencies {
  readonly skuMaterializer: Pick<SkuMaterializer, 'ensureSkuEntities' | 'materializeSkuLines'>;
  readonly costPolicy: Pick<StockWriteCostPolicyService, 'getBatchPreciseCosts'>;
}

/** The fields of an exchange that decide whether the server books it. */
export type ExchangeRoutingParams = Pick<
  SalesExchangeCreateParams,
  | 'tenantId'
  | 'shopId'
  | 'customerId'
  | 'originalOrderId'
  | 'paymentMethod'
  | 'exchangeItems'
  | 'discountAmount'
> &
  Partial<Pick<SalesExchangeCreateParams, 'outTotalAmount' | 'returnTotalAmount' | 'netAmount'>>;

export interface CreateExchangeRouting {
  readonly exchangeSpec: DomainWriteSpec;
  readonly route: DomainWriteRoute;
}

export interface SalesExchangePrefill {
  readonly order: {
    readonly customerId?: string;
    readonly customerName?: string;
    readonly remark?: string;
    readonly originalOrderId?: string;
  };
  readonly returnItems: readonly PrefillItem[];
  readonly outItems: readonly PrefillItem[];
}

const ORIGINAL_GONE = '本门店找不到退货原单，请重新选择原单';

export class SalesExchangeService extends TradeService<SalesExchangeServiceDependencies> {
  constructor(dependencies: SalesExchangeServiceDependencies) {
    super(dependencies, 'SalesExchangeService');
  }

  /** Books an exchange in the local books, or has the server do so, and answers its header. */
  async create(
    params: SalesExchangeCreateParams,
    options: { readonly skipDuplicateCheck?: boolean | undefined } = {},
  ): Promise<SalesExchange | AcceptedExchange> {
    const { offlineWrites, onlineTrade, skuMaterializer } = this.dependencies;
    const { billNo, tenantId } = params;
    const permit = await offlineWrites.assertOfflineWriteAllowed('sales.exchange.create');
    assertSalesExchangeForPersistence(params);
    assertCanWriteSyncTable(params.permissions ?? [], {
      table: 'sales_exchanges',
      operation: 'create',
      record: { eventType: 'created' },
      label: '创建销售换货单',
    });
    this.logger.info('Creating sales exchange', { billNo });

    const originalBillNo = this.findOriginalOrder(params)?.billNo;
    if (originalBillNo) await this.assertNoOtherReturnPending(params, originalBillNo);
    const { route, exchangeSpec } = this.resolveCreateExchangeRouting(params);
    if (route.channel === 'online') {
      return executeOnlineExchangeCreate({
        onlineTrade: this.requireOnlineTrade(),
        goods: this.dependencies,
        skuMaterializer,
        input: params,
        permit,
        originalBillNo,
      });
    }
    const write = await resolveDomainTransactionWriter({
      spec: exchangeSpec,
      scope: params,
      input: params,
      onlineTrade,
    });
    return executeLocalExchangeCreate(
      { ...this.dependencies, write },
      {
        params,
        permit,
        assertBillNoIsFree: options.skipDuplicateCheck
          ? undefined
          : () => this.checkDuplicateBillNo(SalesExchange, billNo, tenantId),
      },
    );
  }

  /** Voids an exchange in the local books, or has the server do so, and answers its cancelled version. */
  async cancel(params: TradeCancelParams): Promise<SalesExchange | CancelledExchange> {
    const route = await this.routeCancellation(params, {
      model: SalesExchange,
      kind: 'exchange.cancel',
      operation: 'sales.exchange.cancel',
      label: '作废销售换货单',
      hasMovedPoints: (exchange) => this.hasMovedPoints(exchange),
    });
    if (route.write) {
      const { permit, write } = route;
      return executeLocalExchangeCancel({ ...this.dependencies, write }, { params, permit });
    }
    return executeOnlineExchangeCancel({
      ...params,
      onlineTrade: this.requireOnlineTrade(),
      head: route.head,
    });
  }

  isOnlineV2CreateEnabled(params: ExchangeRoutingParams): boolean {
    return this.resolveCreateExchangeRouting(params).route.channel === 'online';
  }

  resolveCreateExchangeRouting(params: ExchangeRoutingParams): CreateExchangeRouting {
    const { tenantId, paymentMethod, exchangeItems = [] } = params;
    const retail = confirmedRetailMode(tenantId);
    const source = this.findOriginalOrder(params);
    const earnsPoints = retail && confirmedRetailPointsSettings(tenantId).enabled && exchangeItems.length > 0;
    const exchangeSpec = {
      kind: 'exchange',
      retail,
      paymentMethod,
      historicalRefund: source !== undefined && this.isHistoricalRefund(source, params, retail),
      hasPointsActivity: earnsPoints || (source !== undefined && this.saleHasMovedPoints(source)),
    } as const;
    return { exchangeSpec, route: resolveDomainWriteChannel(exchangeSpec) };
  }

  /** The data of an earlier exchange that a new one starts from. */
  getPrefillData(
    exchangeId: string,
    { preserveOriginalOrderLink = false }: { readonly preserveOriginalOrderLink?: boolean | undefined } = {},
  ): SalesExchangePrefill {
    const exchange = this.database.collection(SalesExchange).find(exchangeId);
    const { customerId, customerName, originalOrderId } = exchange;
    const remark = stripLinkedSettlementProtocolRemark(exchange.remark);
    return {
      order: {
        ...(customerId && { customerId }),
        ...(customerName && { customerName }),
        ...(remark && { remark }),
        ...(preserveOriginalOrderLink && originalOrderId && { originalOrderId }),
      },
      returnItems: buildPrefillItems(
        listLatestDetailsByBillNo(this.database, SalesExchangeReturnDetail, exchange),
      ),
      outItems: buildPrefillItems(listLatestDetailsByBillNo(this.database, SalesExchangeOutDetail, exchange)),
    };
  }

  getLatestByBillNo(billNo: string, tenantId: string) {
    return findLatestHeaderByBillNo(this.database, SalesExchange, { tenantId, billNo });
  }

  private findOriginalOrder({
    originalOrderId,
    tenantId,
    shopId,
    customerId,
  }: ExchangeRoutingParams): SalesOrder | undefined {
    if (!originalOrderId) return undefined;
    const source = findOptionalById(this.database.collection(SalesOrder), originalOrderId);
    if (!source) {
      throw new ValidationError(`originalOrderId ${originalOrderId} does not exist`, ORIGINAL_GONE);
    }
    if (source.tenantId !== tenantId || source.shopId !== shopId) {
      throw new ValidationError(
        'originalOrder tenantId or shopId does not match current sales exchange',
        ORIGINAL_GONE,
      );
    }
    if (source.customerId !== customerId) {
      throw new ValidationError('customerId 不属于退货原单', '原单是其他客户的，请重新选择客户或原单');
    }
    return source;
  }

  /** While the server may still refund another return of the sale, the quantity left to return isn't known. */
  private async assertNoOtherReturnPending(
    params: SalesExchangeCreateParams,
    originalBillNo: string,
  ): Promise<void> {
    const { onlineTrade } = this.dependencies;
    const pending = (await onlineTrade?.listPending(params)) ?? [];
    const isOther = ({ billNo, clientRequestId }: PendingTrade) =>
      billNo === originalBillNo && (!clientRequestId || clientRequestId !== params.clientRequestId);
    if (pending.some(isOther)) await onlineTrade?.assertBillNotPending(params, originalBillNo);
  }

  /** A sale that was made under retail settlement is refunded by its rules, even after the tenant has left it. */
  private isHistoricalRefund(source: SalesOrder, params: ExchangeRoutingParams, retail: boolean): boolean {
    if (source.paymentMethod === STORED_VALUE_METHOD) return true;
    const { tenantId, shopId } = params;
    return (
      !retail &&
      netAmountOf(params) < 0 &&
      wasRetailEverEnabled(tenantId) &&
      readRetailReturnSource(this.database, tenantId, shopId, source.id).method !== undefined
    );
  }

  private saleHasMovedPoints(sale: SalesOrder): boolean {
    const { pointsUsed, pointsEarned } = querySaleOrderPointsSummary(this.database, sale);
    return pointsUsed > 0 || pointsEarned > 0;
  }

  private hasMovedPoints(exchange: SalesExchange): boolean {
    const points = querySalesExchangePointsSummary(this.database, exchange);
    return points.pointsRefunded > 0 || points.pointsClawedBack > 0 || points.pointsEarned > 0;
  }
}

function netAmountOf(exchange: ExchangeRoutingParams): number {
  const { netAmount, outTotalAmount = 0, returnTotalAmount = 0, discountAmount = 0 } = exchange;
  return netAmount ?? safeSubtract(outTotalAmount, safeAdd(returnTotalAmount, discountAmount));
}
