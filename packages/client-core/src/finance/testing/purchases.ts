import type { Database } from '@marwinto/object-store';
import { dbWriteTransaction, PurchaseOrder, PurchaseReturn } from '../../database/index.ts';
import { SELLER, TENANT } from '../../database/testing/shop.ts';
import { prepareNewRow } from '../../documents/index.ts';
import { readLinkedCancelRollbackTargets } from '../../reads/index.ts';
import {
  buildReturnCreditRollbackOps,
  buildSupplierReturnCreditAllocationOps,
  type MoneyFlowService,
  readSupplierReturnCreditAllocations,
} from '../index.ts';
import { nextBillNo } from './desk.ts';
import { authority, firstVersion, prepareCancelled, shop } from './versions.ts';

/** The money side of purchases and returns, without their goods. */
export class TestPurchases {
  private readonly database: Database;
  private readonly money: MoneyFlowService;

  constructor(money: MoneyFlowService) {
    this.database = money.database;
    this.money = money;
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
        const order = prepareCancelled(this.database, PurchaseOrder, billNo, transaction);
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
        const { supplierId, totalAmount } = prepareCancelled(
          this.database,
          PurchaseReturn,
          billNo,
          transaction,
        );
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
}
