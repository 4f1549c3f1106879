/*
 * Voids receipts in three situations: by a user, as a replay of a void made elsewhere, and along
 * with a voided sale. Each one reads the receipt, brings it into the shape of `ReversedReceipt`
 * and lets `prepareReversal` compile a cancelling ledger, whose models are added in one
 * transaction. Top-ups of stored value leave this path: a user's void of one is sent to the server
 * as a command. A receipt counts as voided once a row with its reverse number exists, and each
 * local path checks for that before it writes.
 */
import { type Database, getPullSchema, type Model, type RowOf } from '@marwinto/object-store';
import { formatDate } from '@marwinto/shared/calendar';
import {
  buildReceiptBillNo,
  isDocumentTerminalCancelled,
  normalizeReceiptSourceBillNo,
} from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD, resolveExclusiveReceiptSale } from '@marwinto/shared/finance';
import { compileCancelReceiptLedger } from '@marwinto/shared/ledger';
import { amountsEqual, safeAdd } from '@marwinto/shared/money';
import { STORED_VALUE_TOP_UP } from '@marwinto/shared/retail';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import {
  assertCanWriteSyncTable,
  authorizeSystemSyncWrite,
  dbWriteTransaction,
  findLatestHeaderByBillNo,
  type Receipt,
  SalesOrder,
  ValidationError,
} from '../../database/index.ts';
import {
  isCancelledRow,
  type LinkedCancelRollbackTarget,
  loadReceiptAllocationHistory,
  readLinkedCancelRollbackTargets,
  toSettlementLedgerRow,
} from '../../reads/index.ts';
import {
  OnlineWriteRequiredError,
  requireOnlineTrade,
  resolveDomainTransactionWriter,
} from '../../trading/index.ts';
import { applyCompiledLedgerToWdb } from '../ledger-writer.ts';
import { authorizeMoneyWrite, type MoneyAccess, type MoneyUser } from '../money-access.ts';
import { assertReverseBillNoAvailable, findReceiptBySourceBillNo } from './guards.ts';

export interface ReverseReceiptParams extends MoneyUser {
  /** With or without the prefix that the receipt's row carries. */
  readonly billNo: string;
  readonly billDate?: Date | undefined;
  readonly remark?: string | null | undefined;
  /** A repeated request with the same id is the same void. */
  readonly clientRequestId?: string | undefined;
}

/** The fields below stand in for a receipt that isn't on this device. */
export interface ReplayReceiptReversalParams extends ReverseReceiptParams {
  /**
   * Counts only when the receipt isn't stored here; a stored amount replaces it.
   */
  readonly amount: number;
  readonly customerId: string;
  readonly customerName?: string | null | undefined;
  readonly paymentMethod?: string | null | undefined;
  readonly receiptKind?: string | null | undefined;
}

/**
 * The customer given here only fills gaps in the stored receipt, while `salesBillNo` has to match
 * the sale that the receipt paid.
 */
export interface SalesVoidReceiptParams extends ReverseReceiptParams {
  readonly salesBillNo: string;
  readonly customerId: string;
  readonly customerName?: string | null | undefined;
}

type ReceiptRow = RowOf<Receipt>;

/** Voids a receipt, and takes its money back from the documents that it settles. */
export async function reverseManualReceipt(money: MoneyAccess, params: ReverseReceiptParams): Promise<void> {
  const { database, offlineWrites, onlineTrade } = money;
  const { tenantId, shopId } = params;
  const permit = await offlineWrites.assertOfflineWriteAllowed('finance.receipt.cancel');
  const sourceBillNo = normalizeReceiptSourceBillNo(params.billNo);
  const reverseBillNo = buildReceiptBillNo(sourceBillNo, 'cancel');
  // This first read only picks the route, top-up or ordinary receipt. The transaction reads the
  // receipt again, as it may have changed while the writer was being resolved. A missing receipt
  // isn't reported here but by the second read.
  const found = findReceiptBySourceBillNo(database, tenantId, sourceBillNo, shopId);
  // Receipts of an older version don't tell top-ups apart: until the server has sent them again, each may be one.
  if (found?.receipt_kind === null && getPullSchema(database).migration) {
    throw new ValidationError('程序升级后尚未同步，请联网同步后再作废收款单');
  }
  // Returns before any local transaction is opened, so a top-up leaves no reversal written by this
  // device.
  if (found && isTopUp(found)) return cancelTopUp(money, params, found, reverseBillNo);

  // The writer depends on the receipt kind seen in the first read, which is why the kind is tested
  // once more inside the transaction.
  const write = await resolveDomainTransactionWriter({
    spec: { kind: 'top-up.cancel', receiptKind: found?.receipt_kind },
    scope: params,
    input: { billNo: reverseBillNo },
    onlineTrade,
  });
  await write(database, {
    read: () => {
      const receipt = findReceiptBySourceBillNo(database, tenantId, sourceBillNo, shopId);
      if (!receipt || receipt.amount <= 0 || receipt.reference_type !== REFERENCE_TYPES.MANUAL_RECEIPT) {
        throw new ValidationError('本门店未找到该收款单');
      }
      // Reached when the receipt became known as a top-up only after the route was picked; the
      // local path must not void it.
      if (isTopUp(receipt)) throw new OnlineWriteRequiredError('top-up.cancel');
      // The original row stays as it is, so only the taken reverse number shows that the void was
      // already made.
      assertReverseBillNoAvailable(database, 'receipts', tenantId, reverseBillNo);
      return { receipt, holders: readHolders(database, tenantId, sourceBillNo) };
    },
    authority: authorizeMoneyWrite(permit, params),
    writeSync: ({ receipt, holders }, transaction) =>
      transaction.add(prepareReversal(database, params, toReversed(receipt), holders)),
  });
}

/** The server holds the stored value, so it cancels the top-up. The rows come with the next synchronisation. */
async function cancelTopUp(
  money: MoneyAccess,
  { clientRequestId, billDate, remark, ...scope }: ReverseReceiptParams,
  receipt: ReceiptRow,
  reverseBillNo: string,
): Promise<void> {
  // Names the receipt by id and by the number on its row, prefix included. An empty or null remark
  // is left out, and so is the date when none was given.
  const command = {
    clientRequestId,
    receiptId: receipt.id,
    billNo: receipt.bill_no,
    businessDate: billDate && formatDate(billDate),
    remark: remark || undefined,
  };
  // The reverse number goes along as the number of the document that the command brings about,
  // while the command itself carries that of the receipt.
  const options = { clientRequestId, billNo: reverseBillNo };
  await requireOnlineTrade(money).executeCommand(scope, 'retail.cancelReceipt', command, options);
}

/** Repeats a void that was made elsewhere, where the user's permissions were checked. */
export async function reconcileReverseManualReceipt(
  { database }: Pick<MoneyAccess, 'database'>,
  params: ReplayReceiptReversalParams,
): Promise<void> {
  const { tenantId, shopId, operatedBy: userId, permissions } = params;
  const sourceBillNo = normalizeReceiptSourceBillNo(params.billNo);
  await dbWriteTransaction(database, {
    read: () => {
      const reverseBillNo = buildReceiptBillNo(sourceBillNo, 'cancel');
      // Checked even if the receipt is unknown here, because an earlier replay may have written
      // the reversal without it.
      assertReverseBillNoAvailable(database, 'receipts', tenantId, reverseBillNo);
      const receipt = findReceiptBySourceBillNo(database, tenantId, sourceBillNo, shopId);
      // Allocations are rolled back only for a receipt that is stored; for an unknown one just the
      // reversal itself is written.
      return { receipt, holders: receipt ? readHolders(database, tenantId, sourceBillNo) : [] };
    },
    authority: authorizeSystemSyncWrite('sync_replay', {
      mode: 'systemReconcile',
      syncContext: { tenantId, shopId, userId, permissions },
    }),
    writeSync: ({ receipt, holders }, transaction) => {
      // The reference type is set to undefined on purpose: the params don't tell it, and only a
      // stored receipt can fill it in.
      const told = { ...params, sourceBillNo, referenceType: undefined };
      const stored = receipt && toReversed(receipt);
      // Later spreads win, so stored values replace told ones, and the last four fields fall back
      // to the told value where the stored one is empty. If 60 is stored and the void says 1, then
      // 60 is reversed. Without a stored receipt the second spread adds nothing and the told
      // values remain.
      const reversed = {
        ...told,
        ...stored,
        customerId: stored?.customerId || told.customerId,
        customerName: stored?.customerName || told.customerName,
        paymentMethod: stored?.paymentMethod || told.paymentMethod,
        receiptKind: stored?.receiptKind || told.receiptKind,
      };
      transaction.add(prepareReversal(database, params, reversed, holders));
    },
  });
}

/** Voids the receipt that paid a voided sale in full, and nothing else. */
export async function reverseReceiptForSalesVoid(
  { database, offlineWrites }: Pick<MoneyAccess, 'database' | 'offlineWrites'>,
  params: SalesVoidReceiptParams,
): Promise<void> {
  const permit = await offlineWrites.assertOfflineWriteAllowed('finance.receipt.cancel');
  // Asked on top of the permit: the user also needs the right to create a receipt of the automatic
  // cancellation type. Both come before the transaction, so a refusal leaves nothing written.
  assertCanWriteSyncTable(params.permissions, {
    table: 'receipts',
    operation: 'create',
    record: { referenceType: REFERENCE_TYPES.AUTO_RECEIPT_CANCELLATION },
    label: '自动作废关联收款',
  });
  await dbWriteTransaction(database, {
    read: () => readReceiptOfVoidedSale(database, params),
    authority: authorizeMoneyWrite(permit, params),
    // The receipt has passed all checks of `readReceiptOfVoidedSale`, so the write only fills in a
    // missing customer id or name.
    writeSync: (receipt, transaction) => {
      const reversed = toReversed(receipt);
      const { customerId, customerName } = params;
      const ofCustomer = {
        ...reversed,
        customerId: reversed.customerId || customerId,
        customerName: reversed.customerName || customerName,
      };
      // The empty list of holders leaves the allocation to the sale in place, as the sale is void
      // already; `true` marks the reversal as automatic.
      transaction.add(prepareReversal(database, params, ofCustomer, [], true));
    },
  });
}

/**
 * Throws unless the receipt paid exactly this sale, in full and with nothing left over. The checks
 * run from the sale to the receipt, and the first that fails decides the message.
 */
function readReceiptOfVoidedSale(database: Database, params: SalesVoidReceiptParams): ReceiptRow {
  const { tenantId, shopId, salesBillNo } = params;
  const sourceBillNo = normalizeReceiptSourceBillNo(params.billNo);
  // The history serves two tests: which sale the receipt belongs to, and how much of it was
  // allocated.
  const history = loadReceiptAllocationHistory(database, tenantId, [sourceBillNo]);
  const sale = findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo: salesBillNo });
  const isItsSale =
    resolveExclusiveReceiptSale(history.map(toSettlementLedgerRow), sourceBillNo) === salesBillNo;
  // The sale has to be cancelled before its receipt, so callers must void the sale first. A
  // receipt that was split between two sales fails here as well.
  if (!sale || sale.shop_id !== shopId || !isCancelledRow(sale) || !isItsSale) {
    throw new ValidationError('关联收款不符合自动作废条件');
  }
  assertReverseBillNoAvailable(database, 'receipts', tenantId, buildReceiptBillNo(sourceBillNo, 'cancel'));
  // Searched without a shop, since the shop is compared with that of the sale just below.
  const receipt = findReceiptBySourceBillNo(database, tenantId, sourceBillNo);
  const isUsable =
    receipt &&
    receipt.shop_id === sale.shop_id &&
    receipt.customer_id === sale.customer_id &&
    receipt.reference_type === REFERENCE_TYPES.MANUAL_RECEIPT &&
    receipt.amount > 0 &&
    !isTopUp(receipt);
  if (!isUsable) throw new ValidationError('原收款单不可用');
  // Compares the sum of all allocations with the amount received. A receipt of 120 that settled a
  // sale of 100 is refused, because reversing it would also take back the 20 that never belonged
  // to the sale.
  if (!amountsEqual(safeAdd(...history.map(({ amount }) => amount)), receipt.amount)) {
    throw new ValidationError('部分分配收款不可随销售单作废自动红冲');
  }
  return receipt;
}

/**
 * The common form of a receipt to reverse, whether it comes from a row or from replay params.
 * `sourceBillNo` is without the prefix.
 */
interface ReversedReceipt {
  readonly tenantId: string;
  readonly shopId: string;
  readonly sourceBillNo: string;
  readonly customerId: string;
  readonly customerName?: string | null | undefined;
  readonly amount: number;
  readonly paymentMethod?: string | null | undefined;
  readonly receiptKind?: string | null | undefined;
  readonly referenceType: string | undefined;
}

function toReversed(receipt: ReceiptRow): ReversedReceipt {
  return {
    tenantId: receipt.tenant_id,
    shopId: receipt.shop_id,
    sourceBillNo: normalizeReceiptSourceBillNo(receipt.bill_no),
    customerId: receipt.customer_id,
    customerName: receipt.customer_name,
    amount: receipt.amount,
    paymentMethod: receipt.payment_method,
    receiptKind: receipt.receipt_kind,
    referenceType: receipt.reference_type,
  };
}

function prepareReversal(
  database: Database,
  { operatedBy, billDate, remark }: ReverseReceiptParams,
  receipt: ReversedReceipt,
  holders: readonly LinkedCancelRollbackTarget[],
  automatic = false,
): Model[] {
  // One moment serves as operation time, as occurrence time and, if the caller gave none, as bill
  // date.
  const now = new Date();
  // Targets that are already cancelled for good get no deallocation. Each of the others gives back
  // its net amount, meaning what is still allocated to it.
  const { receipt: reversal, ...ledger } = compileCancelReceiptLedger({
    ...receipt,
    customerName: receipt.customerName ?? '',
    paymentMethod: receipt.paymentMethod || DEFAULT_PAYMENT_METHOD,
    receiptKind: receipt.receiptKind ?? undefined,
    operatedBy,
    billDate: billDate ?? now,
    operatedAt: now,
    remark: remark ?? undefined,
    automatic,
    // The customer's balance was checked where the void was made, so the check always passes here.
    storedValueBalance: receipt.amount,
    deallocations: holders
      .filter(({ head }) => !isDocumentTerminalCancelled(head))
      .map(({ orderTable, orderBillNo, netAmount }) => ({
        orderTable,
        orderBillNo,
        allocatedAmount: netAmount,
      })),
  });
  // The compiler returns one receipt while the writer takes a list, hence the renaming above and
  // the wrapping here.
  return applyCompiledLedgerToWdb(
    database,
    { ...ledger, receipts: [reversal] },
    { operatedAt: now, occurredAt: now },
  );
}

function readHolders(
  database: Database,
  tenantId: string,
  sourceBillNo: string,
): LinkedCancelRollbackTarget[] {
  return readLinkedCancelRollbackTargets({ database, tenantId, direction: 'receipt', sourceBillNo });
}

function isTopUp({ receipt_kind: kind }: ReceiptRow): boolean {
  return kind === STORED_VALUE_TOP_UP;
}
