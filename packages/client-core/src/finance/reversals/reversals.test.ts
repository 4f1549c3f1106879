/*
 * Runs the reversals against a test desk and looks at balances, rows and refusals. The cases cover
 * deposits with and without money, the receipt that follows a voided sale, and voids replayed from
 * elsewhere with or without the original on hand. A customer's balance rises with a sale and falls
 * with a receipt, which is the key to the expected signs.
 */
import { describe, expect, it } from 'vitest';
import {
  authorizeSystemSyncWrite,
  dbWriter,
  PartnerWalletFlow,
  Payment,
  Receipt,
  SettlementAllocation,
} from '../../database/index.ts';
import { CUSTOMER, SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { TestDesk } from '../testing/desk.ts';

const user = { tenantId: TENANT, shopId: SHOP, operatedBy: SELLER, permissions: ['*'] };

describe('a deposit', () => {
  // The columns are the money paid in, the bonus, and the number of receipt rows expected after
  // the cancel: the original and its reversal, or none if no money moved.
  it.each([
    ['with money and a bonus', 100, 20, 2],
    ['that was only credited', 0, 50, 0],
  ])('%s leaves the wallet as it came', async (_, depositAmount, creditAmount, receipts) => {
    const { money, database, counter } = await TestDesk.open();
    const deposit = {
      ...user,
      billNo: 'DP-1',
      partnerType: 'customer',
      partnerId: CUSTOMER,
      partnerName: '张三',
      paymentMethod: 'wechat',
    } as const;
    const prepare = () => ({
      ops: money.depositMoneyFlow({ ...deposit, depositAmount, creditAmount }),
      result: undefined,
    });
    // The deposit is written directly with the authority of a replay, as the setup for the cancel
    // under test.
    await dbWriter(database, prepare, authorizeSystemSyncWrite('sync_replay'));
    expect(money.getBalance(TENANT, CUSTOMER, 'customer')).toBe(depositAmount + creditAmount);

    await money.reverseDeposit({ ...user, partnerType: 'customer', billNo: 'DP-1' });
    expect(money.getBalance(TENANT, CUSTOMER, 'customer')).toBe(0);
    expect(counter.rows(PartnerWalletFlow)).toHaveLength(2);
    // Cutting the pair to the expected number gives 100 and -100 for the paid deposit and an empty
    // list for the credited one. Method and name must match although the cancel is called without
    // them, so they have to come from the stored receipt.
    expect(counter.rows(Receipt).map((row) => [row.amount, row.payment_method, row.customer_name])).toEqual(
      [depositAmount, -depositAmount].slice(0, receipts).map((amount) => [amount, 'wechat', '张三']),
    );
    // For the credited deposit there is no receipt to betray the first cancel, so here the wallet
    // flow has to stop the second.
    const again = money.reverseDeposit({ ...user, partnerType: 'customer', billNo: 'DP-1' });
    await expect(again).rejects.toThrow('已作废');
    // The same number under the other partner type must not find the customer's deposit.
    const unknown = money.reverseDeposit({ ...user, partnerType: 'supplier', billNo: 'DP-1' });
    await expect(unknown).rejects.toThrow('本门店未找到该储值单');
  });
});

describe('the receipt of a voided sale', () => {
  const ofSale = { ...user, customerId: CUSTOMER, customerName: '张三' };

  it('is reversed if it paid that sale and nothing else', async () => {
    const desk = await TestDesk.open();
    const sale = await desk.sell(CUSTOMER, 100);
    const billNo = await desk.receive(CUSTOMER, 100);
    const reverse = () => desk.money.reverseReceiptForSalesVoid({ ...ofSale, billNo, salesBillNo: sale });
    // Refused while the sale still stands, which pins down the order: first the sale, then its
    // receipt.
    await expect(reverse()).rejects.toThrow('关联收款不符合自动作废条件');
    await desk.voidSale(sale);
    // The sale of 100 is gone but its 100 of money is still booked, so the shop owes the customer
    // until the receipt is reversed.
    expect(desk.balance('customer', CUSTOMER)).toBe(-100);

    await reverse();
    expect(desk.balance('customer', CUSTOMER)).toBe(0);
    // The sale keeps the story of how it was paid.
    expect(desk.counter.rows(SettlementAllocation)).toHaveLength(1);
    await expect(reverse()).rejects.toThrow(`该单据已作废：RCT-CAN-${billNo}`);
  });

  // In the first case 20 of the 120 stay unallocated. In the second they go to the other sale, so
  // the receipt no longer belongs to one sale and the earlier check refuses it.
  it.each([
    ['部分分配收款不可随销售单作废自动红冲', 120, 0],
    ['关联收款不符合自动作废条件', 120, 50],
  ])('stays when it holds more: %s', async (message, amount, otherSale) => {
    const desk = await TestDesk.open();
    const sale = await desk.sell(CUSTOMER, 100);
    if (otherSale) await desk.sell(CUSTOMER, otherSale);
    const billNo = await desk.receive(CUSTOMER, amount);
    await desk.voidSale(sale);
    const reverse = desk.money.reverseReceiptForSalesVoid({ ...ofSale, billNo, salesBillNo: sale });
    await expect(reverse).rejects.toThrow(message);
  });
});

describe('a void that was made elsewhere', () => {
  it('takes the receipt as it is stored here', async () => {
    const desk = await TestDesk.open();
    const sale = await desk.sell(CUSTOMER, 100);
    const billNo = await desk.receive(CUSTOMER, 60);
    // Amount and customer are wrong on purpose: the stored receipt has to win over both.
    const told = { ...user, billNo, amount: 1, customerId: SELLER };
    await desk.money.reconcileReverseManualReceipt(told);
    // The sale of 100 less the receipt of 60 left 40, and taking back the full 60 leads to 100
    // again. Had the told amount of 1 been used, it would be 41.
    expect(desk.balance('customer', CUSTOMER)).toBe(100);
    expect(desk.factsOf('sales_orders', sale).settled).toBe(0);
  });

  it('is written from what is told where the money is unknown', async () => {
    const desk = await TestDesk.open();
    const supplierId = await desk.addPartner('supplier');
    const told = { ...user, amount: 30 };
    await desk.money.reconcileReverseManualReceipt({ ...told, billNo: 'RC-1', customerId: CUSTOMER });
    await desk.money.reconcileReverseManualPayment({ ...told, billNo: 'PM-1', supplierId });
    // Only the reversal exists, without an original beside it, and its amount is negative although
    // the told one is positive.
    expect(desk.counter.rows(Receipt)).toMatchObject([{ bill_no: 'RCT-CAN-RC-1', amount: -30 }]);
    expect(desk.counter.rows(Payment)).toMatchObject([{ bill_no: 'PMT-CAN-PM-1', amount: -30 }]);
    // Both balances start at 0, so taking back 30 that was never booked here leaves 30 open on
    // each side.
    expect([desk.balance('customer', CUSTOMER), desk.balance('supplier', supplierId)]).toEqual([30, 30]);
  });
});
