import type { Database } from '@marwinto/object-store';
import type { CashSaleInput, CatalogScope } from '@marwinto/shared/bridge';
import { generateBillNo } from '@marwinto/shared/documents';
import {
  assertCanWriteSyncTable,
  findLatestHeaderByBillNo,
  type OfflineWritePolicy,
  SalesOrder,
} from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';
import type { ProjectionEngine } from '../../projections/index.ts';
import { assertMatchingCreatedBillNo, type IsExternallyPending } from '../../trading/index.ts';
import type { SalesOrderService } from '../sales-order-service.ts';
import { assertDocumentSubmitValid, validateSalesSubmitParams } from '../submit-checks.ts';
import { type SaleAttemptRecord, SaleAttemptStore } from './attempt-store.ts';
import { resolveCashSalePayload } from './payload.ts';
import { sameSaleInput } from './same-sale.ts';

type Projection = Pick<ProjectionEngine, 'ensureProjectionReadyForTenant'>;

export interface SaleProjections {
  readonly inventory: Projection;
  readonly accounts: Projection;
}

export interface CashSaleRuntime extends SaleProjections {
  readonly offlineWrites: Pick<OfflineWritePolicy, 'assertOfflineWriteAllowed'>;
  readonly sales: Pick<SalesOrderService, 'create'> &
    Partial<Pick<SalesOrderService, 'isOnlineV2CreateEnabled'>>;
}

export interface CashSaleOptions {
  /** Whether the server may still book the sale. */
  readonly isExternallyPending?: IsExternallyPending | undefined;
}

const log = createLogger('CashSale');

/** Sells what the counter's form holds, once, and answers the receipt. */
export function submitSale(
  database: Database,
  scope: CatalogScope,
  input: CashSaleInput,
  runtime: CashSaleRuntime,
  options: CashSaleOptions = {},
): Promise<SaleAttemptRecord> {
  return commitSale(database, scope, input, runtime, options);
}

/**
 * The attempt is stored before the sale, and its bill number with it. So whatever stops the program, the next submission
 * of the same form finds the sale or books it under the same number.
 */
export async function commitSale(
  database: Database,
  scope: CatalogScope,
  input: CashSaleInput,
  runtime: CashSaleRuntime,
  options: CashSaleOptions = {},
): Promise<SaleAttemptRecord> {
  await runtime.offlineWrites.assertOfflineWriteAllowed('sales.order.create');
  assertCanWriteSyncTable(scope.permissions, {
    table: 'sales_orders',
    operation: 'create',
    record: { eventType: 'created' },
    label: '创建销售单',
  });
  const store = new SaleAttemptStore(database, scope);
  const key = store.saleRequestStorageKey(input.requestId);
  const stored = store.read(key);
  if (stored && !sameSaleInput(stored.input, input)) throw new Error('该请求已关联另一份成交内容');

  const attempt = stored ?? { input, billNo: generateBillNo('SO'), completed: false };
  await bringProjectionsUpToDate(runtime, scope.tenantId);
  const order = findOwnSale(database, scope, attempt.billNo);
  if (order && !stored) throw new Error('销售单号冲突');
  if (!order && attempt.completed) throw new Error('原单无法读取，请核对本地数据');

  const billNo = order
    ? attempt.billNo
    : await createSale({ database, scope, input, runtime, options, store, key, attempt });
  const receipt = { ...attempt, billNo, completed: true };
  if (!attempt.completed || billNo !== attempt.billNo) completeAttempt(store, key, receipt);
  return receipt;
}

interface SaleInProgress {
  readonly database: Database;
  readonly scope: CatalogScope;
  readonly input: CashSaleInput;
  readonly runtime: CashSaleRuntime;
  readonly options: CashSaleOptions;
  readonly store: SaleAttemptStore;
  readonly key: string;
  readonly attempt: SaleAttemptRecord;
}

/** Answers the number under which the sale is booked. */
async function createSale(sale: SaleInProgress): Promise<string> {
  const { database, scope, input, runtime, options, store, key, attempt } = sale;
  try {
    const { params } = await resolveCashSalePayload(database, scope, input, attempt.billNo);
    assertDocumentSubmitValid(await validateSalesSubmitParams(params));
    const isOnline = runtime.sales.isOnlineV2CreateEnabled?.(params) ?? false;
    // After a crash the cashier must see that this sale was under way.
    store.save(key, attempt, { isActive: !isOnline });
    const created = await runtime.sales.create(params);
    return isOnline
      ? created.billNo || attempt.billNo
      : assertMatchingCreatedBillNo('销售单', attempt.billNo, created);
  } catch (error) {
    if (isOwnSaleBooked(database, scope, attempt.billNo)) {
      log.error('A sale was booked before its command failed', { billNo: attempt.billNo, error });
      return attempt.billNo;
    }
    const { isExternallyPending } = options;
    await cleanupSaleAttemptIfUncommitted(
      database,
      scope,
      key,
      attempt.billNo,
      isExternallyPending,
      attempt.input.requestId,
    );
    throw error;
  }
}

/** The sale is booked by now. If this can't be noted, the next submission finds out. */
function completeAttempt(store: SaleAttemptStore, key: string, receipt: SaleAttemptRecord): void {
  try {
    store.save(key, receipt, { isActive: true });
  } catch (error) {
    log.error('A booked sale could not be marked', { billNo: receipt.billNo, error });
  }
}

/** Without them stock and balances are added up from the ledgers, so a failure must not stop anybody from selling. */
export async function bringProjectionsUpToDate(
  { inventory, accounts }: SaleProjections,
  tenantId: string,
): Promise<void> {
  for (const projection of [inventory, accounts]) {
    try {
      await projection.ensureProjectionReadyForTenant(tenantId);
    } catch (error) {
      log.error('A projection is behind', { tenantId, error });
    }
  }
}

/** The cashier's own sale of that number. Anybody else's is a conflict. */
export function findOwnSale(
  database: Database,
  { tenantId, shopId, userId }: Pick<CatalogScope, 'tenantId' | 'shopId' | 'userId'>,
  billNo: string,
) {
  const order = findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo });
  if (order && (order.shop_id !== shopId || order.created_by !== userId)) throw new Error('销售单号冲突');
  return order;
}

function isOwnSaleBooked(
  database: Database,
  { tenantId, shopId, userId }: CatalogScope,
  billNo: string,
): boolean {
  const order = findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo });
  return order?.shop_id === shopId && order.created_by === userId;
}

/** Forgets an attempt that has certainly sold nothing. While that is in doubt it stays. */
export async function cleanupSaleAttemptIfUncommitted(
  database: Database,
  scope: CatalogScope,
  key: string,
  billNo: string,
  isExternallyPending?: IsExternallyPending,
  requestId?: string,
): Promise<boolean> {
  try {
    if (await isExternallyPending?.(billNo, requestId)) return false;
    const { tenantId } = scope;
    if (billNo && findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo })) return false;
    new SaleAttemptStore(database, scope).remove(key, billNo);
    return true;
  } catch (error) {
    log.warn('A failed sale could not be forgotten', { billNo, error });
    return false;
  }
}
