export * from './deposits.ts';
export * from './expenses.ts';
export {
  findExpense,
  findMoneyRow,
  findPaymentBySourceBillNo,
  findReceiptBySourceBillNo,
} from './guards.ts';
export * from './payments.ts';
export * from './receipts.ts';
