/*
 * Checks what the page sends for receipts, payments, expenses and settlement previews, and passes
 * it to the catalog. An operation pairs a schema with a function: the schema types the arguments,
 * and serve packs them into a named object for catalog.run. The records are built from shared
 * groups of fields, so a change to a group reaches several of them.
 */
import type {
  DocumentSettlementTarget,
  ExpenseInput,
  FinanceOperations,
  PaymentInput,
  ReceiptInput,
} from '@marwinto/shared/bridge';
import { z } from 'zod';
import type { CatalogClient } from './catalog-client.ts';
import { documentListSchema } from './document-list.ts';
import {
  amountSchema,
  billNoSchema,
  clientRequestIdSchema,
  idSchema,
  paymentMethodSchema,
  textSchema,
} from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

const targetSchema = recordOf<DocumentSettlementTarget>({
  orderTable: z.enum(['sales_orders', 'sales_exchanges', 'purchase_orders']),
  orderId: idSchema,
  billNo: billNoSchema,
  expectedUnpaid: amountSchema,
});

/**
 * Spread into receipt, payment and expense alike. The request id is required in all three, while
 * the payment method may be missing.
 */
const moneyFields = {
  amount: amountSchema,
  paymentMethod: paymentMethodSchema.optional(),
  clientRequestId: clientRequestIdSchema,
};

const settlementFields = {
  remark: textSchema.optional(),
  allocationMode: z.literal('auto').optional(),
  documentTarget: targetSchema.optional(),
};

/**
 * recordOf demands an entry for each field of ReceiptInput, with the optional ones wrapped in
 * optional(). A field added to that type therefore stops the compiler here until the schema has it
 * too.
 */
const receiptSchema = recordOf<ReceiptInput>({
  customerId: idSchema,
  isStoredValueTopUp: z.boolean().optional(),
  ...moneyFields,
  ...settlementFields,
});

const paymentSchema = recordOf<PaymentInput>({ supplierId: idSchema, ...moneyFields, ...settlementFields });

/**
 * An expense settles no document, so it goes without settlementFields. A remark sent along would
 * be stripped by z.object.
 */
const expenseSchema = recordOf<ExpenseInput>({
  expenseType: textSchema,
  payee: textSchema.optional(),
  description: textSchema.optional(),
  ...moneyFields,
});

export function financeOperations(catalog: CatalogClient): Served<FinanceOperations> {
  return {
    listFinance: {
      input: documentListSchema('资金单据搜索内容无效'),
      serve: (keyword, options) => catalog.run('listFinance', { keyword, options }),
    },
    createReceipt: {
      input: z.tuple([receiptSchema]),
      serve: (input) => catalog.run('createReceipt', { input }),
    },
    createPayment: {
      input: z.tuple([paymentSchema]),
      serve: (input) => catalog.run('createPayment', { input }),
    },
    createExpense: {
      input: z.tuple([expenseSchema]),
      serve: (input) => catalog.run('createExpense', { input }),
    },
    voidReceiptDoc: {
      input: z.tuple([billNoSchema]),
      serve: (billNo) => catalog.run('voidReceiptDoc', { billNo }),
    },
    voidPaymentDoc: {
      input: z.tuple([billNoSchema]),
      serve: (billNo) => catalog.run('voidPaymentDoc', { billNo }),
    },
    voidExpenseDoc: {
      input: z.tuple([billNoSchema]),
      serve: (billNo) => catalog.run('voidExpenseDoc', { billNo }),
    },
    settlementPreview: {
      input: z.tuple([z.enum(['receipt', 'payment']), idSchema]),
      // Receipts take a customerId and payments a supplierId, so the id is passed on together with
      // its direction.
      serve: (direction, partnerId) => catalog.run('settlementPreview', { direction, partnerId }),
    },
  };
}
