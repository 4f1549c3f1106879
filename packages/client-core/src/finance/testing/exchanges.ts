import type { Database } from '@marwinto/object-store';
import { getAllocatableSalesExchangeReturnCredit } from '@marwinto/shared/finance';
import { compileCancelExchangeLedger, exchangeMoneyRows } from '@marwinto/shared/ledger';
import { dbWriteTransaction, SalesExchange } from '../../database/index.ts';
import { SELLER, TENANT } from '../../database/testing/shop.ts';
import { prepareNewRow } from '../../documents/index.ts';
import { readLinkedCancelRollbackTargets } from '../../reads/index.ts';
import { applyCompiledLedgerToWdb } from '../ledger-writer.ts';
import { readCustomerReturnCreditAllocations } from '../return-credit.ts';
import { nextBillNo } from './desk.ts';
import { authority, firstVersion, prepareCancelled, shop } from './versions.ts';

/** The money side of exchanges, without their goods. */
export class TestExchanges {
  private readonly database: Database;

  constructor(database: Database) {
    this.database = database;
  }

  /** With a negative net amount the shop owes the customer. `paidAmount` has the same sign. */
  async exchange(
    customerId: string,
    netAmount: number,
    paidAmount = 0,
    preferredOrderBillNo?: string,
  ): Promise<string> {
    const { database } = this;
    const billNo = nextBillNo('EX');
    const now = new Date();
    await dbWriteTransaction(database, {
      authority,
      read: () =>
        readCustomerReturnCreditAllocations({
          ...shop,
          database,
          customerId,
          sourceBillNo: billNo,
          creditAmount: getAllocatableSalesExchangeReturnCredit({
            netAmount,
            paidAmount,
            isCancelled: false,
          }),
          preferredOrderBillNo,
        }),
      writeSync: (items, transaction) => {
        const event = { ...shop, customerId, billNo, billDate: now, operatedBy: SELLER };
        const money = exchangeMoneyRows(event, 'create', {
          customerName: '',
          netAmount,
          paidAmount,
          remark: '',
        });
        const allocations = items.map(({ orderTable, orderBillNo, step }) => ({
          ...shop,
          orderTable,
          orderBillNo,
          action: 'create' as const,
          amount: step.amount,
          sourceBillNo: billNo,
          operatedBy: SELLER,
        }));
        transaction.add(
          prepareNewRow(database, SalesExchange, {
            ...firstVersion(billNo),
            customerId,
            billDate: now,
            netAmount,
            paidAmount,
          }),
          applyCompiledLedgerToWdb(database, { ...money, allocations }, { operationId: billNo }),
        );
      },
    });
    return billNo;
  }

  async cancel(billNo: string): Promise<void> {
    const { database } = this;
    const source = { database, tenantId: TENANT, direction: 'receipt', sourceBillNo: billNo } as const;
    await dbWriteTransaction(database, {
      authority,
      read: () => readLinkedCancelRollbackTargets(source),
      writeSync: (targets, transaction) => {
        const exchange = prepareCancelled(database, SalesExchange, billNo, transaction);
        const ledger = compileCancelExchangeLedger({
          ...shop,
          billNo,
          customerId: exchange.customerId,
          customerName: '',
          cancelledBy: SELLER,
          cancelledAt: new Date(),
          netAmount: exchange.netAmount,
          paidAmount: exchange.paidAmount,
          storedValueBalance: 0,
          returnDetails: [],
          outDetails: [],
          returnCreditDeallocations: targets.map(({ netAmount: allocatedAmount, ...target }) => ({
            ...target,
            allocatedAmount,
          })),
        });
        transaction.add(applyCompiledLedgerToWdb(database, ledger));
      },
    });
  }
}
