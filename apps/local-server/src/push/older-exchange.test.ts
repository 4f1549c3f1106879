/*
 * Checks that the server takes the void of an exchange whose head has no payment method. It pushes
 * a customer with goods, a sale and a return of two pieces, then builds the void by hand from its
 * new versions and its ledger rows, empties the payment method and pushes it.
 */
import { randomUUID } from 'node:crypto';
import { compileCancelExchangeLedger } from '@marwinto/shared/ledger';
import { expect, it, onTestFinished } from 'vitest';
import { cancelVersions, RowWriter } from '../books/index.ts';
import { changesOf, created, Desk } from '../testing/desk.ts';
import { openServer } from '../testing/open-server.ts';

it('takes the void of an exchange from a program that doesn’t know how it was paid', async () => {
  const server = await openServer();
  onTestFinished(() => server.close());
  const till = await server.signIn('a');
  const desk = new Desk(till);
  const customer = desk.customer('王芳', '13900000001');
  const { goods, changes } = desk.product('A100');
  const sale = desk.sell(customer, goods, { paidAmount: 20 });
  const exchange = desk.takeBack(sale, goods, 2);
  // Pushed one after the other, because the sale needs the customer and the goods, and the
  // exchange needs the sale.
  for (const pushed of [
    { ...created({ customers: [customer] }), ...changes },
    changesOf(sale),
    changesOf(exchange),
  ]) {
    expect(await till.push(pushed)).toMatchObject({ success: true });
  }

  const write = new RowWriter({ id: randomUUID });
  const voided = { ...exchange.bill, billDate: new Date() };
  const versions = cancelVersions(write, exchange.rows, voided, '');
  const ledger = compileCancelExchangeLedger({
    ...voided,
    customerId: String(customer.id),
    customerName: String(customer.name),
    cancelledBy: till.userId,
    cancelledAt: voided.billDate,
    netAmount: -20,
    paidAmount: -20,
    storedValueBalance: 0,
    returnDetails: [{ skuBusinessId: goods.skuId, quantity: 2 }],
    outDetails: [],
  });
  // Only the head of the exchange loses its payment method. The ledger rows are made apart from
  // it, so they still book the full void.
  const rows = versions.rows.map(({ table, values }) => ({
    table,
    values: table === 'sales_exchanges' ? { ...values, payment_method: null } : values,
  }));
  const answer = await till.push(
    changesOf({ bill: voided, rows: [...rows, ...write.ledger(voided, ledger)] }),
  );
  // The exact match also rules out that the void was skipped as a repeat.
  expect(answer).toEqual({ success: true, idempotentReplays: [] });
});
