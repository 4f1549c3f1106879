/*
 * Books the sale of a counter form and keeps the cashier's screen in step with it. `submitSale`
 * checks the rights, brings the projections up to date and hands the form to `bookOnce`, which
 * runs `createSale` under `executeCommandAttempt` so that a repeated form gets the earlier result.
 * A sale booked here is shown before it is created, one booked by the server only afterwards. From
 * the booking on, trouble with the screen no longer fails the submission.
 */
import type { Database } from '@marwinto/object-store';
import type { CashSaleInput, CatalogScope, SaleAttempt } from '@marwinto/shared/bridge';
import { ATTEMPT_BOOKED, ATTEMPT_OPEN } from '@marwinto/shared/documents';
import {
  assertCanWriteSyncTable,
  findLatestHeaderByBillNo,
  type OfflineWritePolicy,
  SalesOrder,
} from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';
import { bringProjectionsUpToDate, type TradeProjections } from '../../projections/index.ts';
import {
  assertMatchingCreatedBillNo,
  type BookedCommand,
  CommandAttemptConflict,
  type CommandAttemptOptions,
  CommandAttemptPendingConflictError,
  executeCommandAttempt,
} from '../../trading/index.ts';
import type { SalesOrderService } from '../sales-order-service.ts';
import { resolveCashSalePayload } from './payload.ts';
import { forgetLostSale, readSaleAttempt, readShownSale, showSale } from './shown-sale.ts';

export interface CashSaleRuntime extends TradeProjections {
  readonly offlineWrites: Pick<OfflineWritePolicy, 'assertOfflineWriteAllowed'>;
  readonly sales: Pick<SalesOrderService, 'create' | 'isOnlineV2CreateEnabled'>;
}

const log = createLogger('CashSale');

/** Books the sale of the counter's form once, however often the form is sent. */
export async function submitSale(
  database: Database,
  scope: CatalogScope,
  input: CashSaleInput,
  runtime: CashSaleRuntime,
  options: CommandAttemptOptions = {},
): Promise<SaleAttempt> {
  const { tenantId, permissions } = scope;
  await runtime.offlineWrites.assertOfflineWriteAllowed('sales.order.create');
  assertCanWriteSyncTable(permissions, {
    table: 'sales_orders',
    operation: 'create',
    record: { eventType: 'created' },
    label: '创建销售单',
  });
  await bringProjectionsUpToDate(runtime, tenantId);

  const { requestId } = input;
  // Read before booking, because it has to tell how the request stood before this submission.
  const earlier = readSaleAttempt(database, scope, requestId);
  forgetLostSale(database, scope);
  const { billNo, reused } = await bookOnce({ database, scope, input, runtime, options });
  // A reused result vouches for an order booked earlier, so that order must be readable here
  // before the sale is reported as done.
  if (reused && !findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo })) {
    throw new Error('原单无法读取，请核对本地数据');
  }
  // A request that was complete before is not shown again: the cashier may have left that sale
  // already.
  if (!earlier?.completed) showBookedSale(database, scope, requestId);
  // A repeat returns the input first stored, even if the new form words the same sale differently.
  return { input: earlier?.input ?? input, billNo, completed: true };
}

/** The bill was changed after it had been sent: taking the money again would charge the customer twice. */
class SaleContentError extends Error {
  override readonly name = 'SaleContentError';
  readonly userMessage: string;

  constructor(cause: CommandAttemptConflict) {
    super('该请求已关联另一份成交内容', { cause });
    const { originalSummary, billNo } = cause;
    // A pending conflict means that the outcome of the first submission is unknown; any other
    // conflict means that it was booked. The cashier is told which, with the earlier bill's
    // number.
    const state = cause instanceof CommandAttemptPendingConflictError ? ATTEMPT_OPEN : ATTEMPT_BOOKED;
    this.userMessage = `刚才那笔${originalSummary}（单号 ${billNo}）${state}，请不要再收一次款`;
  }
}

interface Sale {
  readonly database: Database;
  readonly scope: CatalogScope;
  readonly input: CashSaleInput;
  readonly runtime: CashSaleRuntime;
  readonly options: CommandAttemptOptions;
}

async function bookOnce(sale: Sale): Promise<BookedCommand> {
  const { database, scope, input, options } = sale;
  // The number comes from the attempt and is not chosen here, so a resumed attempt can keep the
  // one it had.
  const create = (billNo: string) => createSale(sale, billNo);
  try {
    return await executeCommandAttempt(database, scope, 'createSale', input, create, options);
  } catch (error) {
    // Only a conflict of content gets the cashier's wording. Other failures reach the caller
    // unchanged.
    if (!(error instanceof CommandAttemptConflict)) throw error;
    throw new SaleContentError(error);
  }
}

async function createSale({ database, scope, input, runtime }: Sale, billNo: string) {
  const { sales } = runtime;
  const { params } = await resolveCashSalePayload(database, scope, input, billNo);
  // Decided once from the resolved sale, because two steps depend on it: whether the sale is shown
  // in advance, and whose bill number counts.
  const isOnline = sales.isOnlineV2CreateEnabled(params);
  // Shown first, so that after a crash the cashier sees that this sale was under way.
  if (!isOnline) showSale(database, scope, input.requestId);
  const created = await sales.create(params);
  // The server may assign its own number, which then replaces the given one. A sale booked here
  // has to carry the number it was given, or the attempt would point to another bill.
  return { billNo: isOnline ? created.billNo : assertMatchingCreatedBillNo('销售单', billNo, created) };
}

/** A failure is only logged: the sale is booked, and the next submission finds it. */
function showBookedSale(database: Database, scope: CatalogScope, requestId: string): void {
  // A sale booked here was shown by `createSale` already, so this saves a second write.
  if (readShownSale(database, scope)?.input.requestId === requestId) return;
  try {
    showSale(database, scope, requestId);
  } catch (error) {
    log.error('A booked sale could not be shown', { requestId, error });
  }
}
