import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { fromAdminProduct } from '../../bills/index.ts';
import { findProduct } from '../../bills/testing/goods.ts';
import { openDesk, settled } from '../testing/desk.ts';

const WANG = { id: 'wang', name: '王', isDefaultWalkIn: false };

it('a bill that the owner’s retail mode has changed is paid once its cashier was asked', async () => {
  const desk = openDesk({}, { confirmedRetailMode: false });
  const { checkout, exchange } = desk;
  checkout.handleCustomerChange(WANG);
  exchange.handleExchangeCustomerChange(WANG);
  await desk.take('W66');
  await exchange.handleAddExchangeProduct(fromAdminProduct(findProduct('W66')), 'return');
  await settled();
  checkout.change({ paid: 10, paymentMethod: 'cash' });
  exchange.change({ paid: 10, paymentMethod: 'cash' });
  desk.desk.till.set({ confirmedRetailMode: true });

  const asked = [];
  for (const [form, submit, operation] of [
    [exchange, () => exchange.submitDualExchange(), 'createSalesExchange'],
    [checkout, () => checkout.submitPosCheckout(), 'submit'],
  ] as const) {
    const { news } = form.modeChange;
    await submit();
    asked.push([news, desk.desk.store.get().error === news, desk.calls(operation).length]);
    await sleep(600);
    await submit();
    expect([form.modeChange.news, desk.calls(operation).length]).toEqual([undefined, 1]);
  }
  expect(asked).toEqual([
    [expect.stringContaining('本单由实退 ¥10.00（现金）改为实退 ¥35.50（储值）'), true, 0],
    [expect.stringContaining('本单由实收 ¥10.00（现金）改为实收 ¥35.50（现金）'), true, 0],
  ]);
});
