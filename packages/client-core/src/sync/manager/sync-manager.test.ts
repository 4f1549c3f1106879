import { type Database, getLastPulledAt } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import type { Fault } from '../../../../../apps/local-server/src/index.ts';
import { changesOf, created } from '../../../../../apps/local-server/src/testing/desk.ts';
import { Branch, openBusiness } from '../testing/branch.ts';

describe('two tills and their server', () => {
  it('agree after each has synchronised, however small the pages are', async () => {
    const server = await openBusiness({ pageSize: 7 });
    const [one, other] = [await Branch.open(server, 'a'), await Branch.open(server, 'b')];
    await one.sync();
    await other.sync();
    expect(one.rows()).toEqual(other.rows());

    const customer = one.desk.customer('王芳', '13900000001');
    const { goods, changes } = one.desk.product('A100');
    const sale = one.desk.sell(customer, goods);
    await one.write(created({ customers: [customer] }), changes, changesOf(sale));
    expect(one.waiting()).toContain('sales_orders');
    await one.sync();
    expect(one.waiting()).toEqual([]);

    await other.sync();
    const ids = Object.keys(other.rows());
    expect(ids).toContain(`customers/${customer.id}`);
    expect(ids).toContain(`sales_orders/${sale.rows[0]?.values.id}`);

    await other.write(changesOf(other.desk.void(sale)));
    await other.sync();
    await one.sync();
    await other.sync();
    expect(one.rows()).toEqual(other.rows());
  });

  it('agree after an answer was lost', async () => {
    let fault: Fault | undefined;
    const server = await openBusiness({ faults: ({ path }) => (path.endsWith('/push') ? fault : undefined) });
    const [one, other] = [await Branch.open(server, 'a'), await Branch.open(server, 'b')];
    await one.sync();
    const customer = one.desk.customer('王芳', '13900000001');
    const { goods, changes } = one.desk.product('A100');
    await one.write(created({ customers: [customer] }), changes, changesOf(one.desk.sell(customer, goods)));
    fault = { kind: 'lose-answer' };
    await expect(one.sync()).rejects.toThrow();
    expect(one.waiting()).toContain('sales_orders');
    fault = undefined;
    await one.sync();
    expect(one.waiting()).toEqual([]);
    await other.sync();
    await one.sync();
    expect(one.rows()).toEqual(other.rows());
  });
});
