import type { Database, ModelClass } from '@marwinto/object-store';
import {
  authorizeSystemSyncWrite,
  type DbTransaction,
  dbWriteTransaction,
  PurchaseOrder,
  PurchaseReturn,
} from '../../database/index.ts';
import { SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { type DocumentVersion, EventStore, prepareNewRow } from '../../documents/index.ts';
import { readLinkedCancelRollbackTargets } from '../../reads/index.ts';
import {
  buildReturnCreditRollbackOps,
  buildSupplierReturnCreditAllocationOps,
  type MoneyFlowService,
  readSupplierReturnCreditAllocations,
} from '../index.ts';
import { nextBillNo } from './desk.ts';

const shop = { tenantId: TENANT, shopId: SHOP } as const;
const authority = authorizeSystemSyncWrite('sync_replay', { mode: 'systemReconcile' });

/** The money side of purchases and returns, without their goods. */
export class TestPurchases {
  private readonly database: Database;
  private readonly money: MoneyFlowService;
  private readonly events: EventStore;

  constructor(money: MoneyFlowService) {
    this.database = money.database;
    this.money = money;
    this.events = new EventStore(money.database);
  }

  async order(supplierId: string, finalAmount: number, paidAmount = 0): Promise<string> {
    const billNo = nextBillNo('PO');
    await dbWriteTransaction(this.database, {
      authority,
      writeSync: (_, transaction) => {
        const now = new Date();
        const header = prepareNewRow(this.database, PurchaseOrder, {
          ...firstVersion(billNo),
          supplierId,
          billDate: now,
          finalAmount,
          paidAmount,
        });
        const flow = { ...shop, billNo, supplierId, finalAmount, paidAmount, operatedBy: SELLER };
        transaction.add(header, this.money.purchaseMoneyFlow(flow));
      },
    });
    return billNo;
  }

  async voidOrder(billNo: string): Promise<void> {
    await dbWriteTransaction(this.database, {
      authority,
      writeSync: (_, transaction) => {
        const order = this.cancel(PurchaseOrder, billNo, transaction);
        const { supplierId, finalAmount, paidAmount } = order;
        const flow = { ...shop, billNo, supplierId, finalAmount, paidAmount, operatedBy: SELLER };
        transaction.add(this.money.purchaseMoneyFlow({ ...flow, action: 'cancel' }));
      },
    });
  }

  /** What the supplier owes for the goods settles the shop's open orders, `preferredOrderBillNo` first. */
  async giveBack(supplierId: string, totalAmount: number, preferredOrderBillNo?: string): Promise<string> {
    const billNo = nextBillNo('PR');
    await dbWriteTransaction(this.database, {
      authority,
      read: () =>
        readSupplierReturnCreditAllocations({
          ...shop,
          database: this.database,
          supplierId,
          sourceBillNo: billNo,
          creditAmount: totalAmount,
          preferredOrderBillNo,
        }),
      writeSync: (items, transaction) => {
        const header = prepareNewRow(this.database, PurchaseReturn, {
          ...firstVersion(billNo),
          supplierId,
          billDate: new Date(),
          totalAmount,
        });
        transaction.add(
          header,
          this.money.purchaseReturnMoneyFlow({
            ...shop,
            billNo,
            supplierId,
            totalAmount,
            operatedBy: SELLER,
          }),
          buildSupplierReturnCreditAllocationOps({
            database: this.database,
            items,
            operatedBy: SELLER,
            operationId: billNo,
          }),
        );
      },
    });
    return billNo;
  }

  async voidReturn(billNo: string): Promise<void> {
    const source = {
      database: this.database,
      tenantId: TENANT,
      direction: 'payment',
      sourceBillNo: billNo,
    } as const;
    await dbWriteTransaction(this.database, {
      authority,
      read: () => readLinkedCancelRollbackTargets(source),
      writeSync: (targets, transaction) => {
        const { supplierId, totalAmount } = this.cancel(PurchaseReturn, billNo, transaction);
        const flow = {
          ...shop,
          billNo,
          supplierId,
          totalAmount,
          operatedBy: SELLER,
          action: 'cancel',
        } as const;
        const rollback = { database: this.database, targets, sourceBillNo: billNo, operatedBy: SELLER };
        transaction.add(
          this.money.purchaseReturnMoneyFlow(flow),
          buildReturnCreditRollbackOps({ ...rollback, occurredAt: new Date() }),
        );
      },
    });
  }

  private cancel<M extends DocumentVersion>(
    model: ModelClass<M>,
    billNo: string,
    transaction: DbTransaction,
  ): M {
    const current = this.events.getLatestState(model, billNo, TENANT);
    if (!current) throw new Error(`${billNo} is not there`);
    const cancelled = this.database.collection(model).prepareCreateFromRaw({
      ...current.raw,
      id: undefined,
      _status: 'created',
      sequence: current.sequence + 1,
      event_id: crypto.randomUUID(),
      event_type: 'cancelled',
      status: 'cancelled',
      cancelled_at: Date.now(),
    });
    transaction.add(cancelled, this.events.prepareDeactivateOps([current]));
    return cancelled;
  }
}

function firstVersion(billNo: string) {
  return {
    ...shop,
    billNo,
    sequence: 1,
    eventType: 'created',
    eventId: crypto.randomUUID(),
    isLatest: true,
    status: 'confirmed',
    createdBy: SELLER,
    operatedBy: SELLER,
  } as const;
}
