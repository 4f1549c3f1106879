import type { MayPass } from '@marwinto/client-core/sync';
import type { Random } from '../../shop/random.ts';
import type { Clerk } from '../clerk.ts';
import * as counter from './counter.ts';
import { voidWhatOthersVoid } from './forms.ts';
import * as office from './office.ts';
import * as preorders from './preorders.ts';
import * as stockRoom from './stock-room.ts';
import { useAgain } from './used-again.ts';

export type Duty = (clerk: Clerk) => Promise<unknown>;

/** The duties, each with how often it is done beside the others. */
const DUTIES: readonly (readonly [times: number, duty: Duty])[] = [
  [10, counter.sell],
  [2, counter.sellByMistake],
  [3, counter.voidSale],
  [2, counter.voidPaidSale],
  [2, counter.reopenSale],
  [3, counter.reopenWhatOthersVoid],
  [2, counter.takeBack],
  [2, counter.exchange],
  [1, counter.voidExchange],
  [2, counter.collect],
  [3, counter.collectWithOlderProgram],
  [1, preorders.takeOrder],
  [4, preorders.handOver],
  [4, office.receive],
  [1, office.pay],
  [1, office.adjustPoints],
  [1, office.reconcile],
  [1, office.spend],
  [1, office.voidMoney],
  [3, office.savePartner],
  [1, office.deletePartner],
  [1, office.adjustOpeningBalance],
  [3, stockRoom.addProduct],
  [2, stockRoom.changePrice],
  [1, stockRoom.correctSupplierPrice],
  [1, stockRoom.deleteProduct],
  [1, stockRoom.changeSaleStatus],
  [2, (clerk) => stockRoom.buy(clerk)],
  [1, stockRoom.buyNewGoods],
  [1, stockRoom.reopenPurchase],
  [1, stockRoom.sendBack],
  [2, stockRoom.count],
  [1, stockRoom.transfer],
  [1, stockRoom.voidStockDocument],
  [2, useAgain],
  [3, voidWhatOthersVoid],
  [4, (clerk) => clerk.do('sync')],
];

const PLAN = DUTIES.flatMap(([times, duty]) => Array.from({ length: times }, () => duty));

/** Picks the next duty. On an unlucky day people often err. */
export function pickDuty(random: Random, isUnlucky: boolean): Duty {
  if (isUnlucky && random.chance(0.25)) return counter.sellByMistake;
  return random.chance(0.004) ? rush : random.pick(PLAN);
}

/** Sells so much at once that the other tills get it in several parts. */
async function rush(clerk: Clerk): Promise<void> {
  await stockRoom.addProduct(clerk);
  for (let sales = 0; sales < 40; sales++) await counter.sell(clerk);
}

/** Gives a business the goods, partners and first documents with which the day begins. */
export async function stockUp(clerk: Clerk): Promise<void> {
  for (let times = 0; times < 3; times++) {
    await stockRoom.addProduct(clerk);
    await office.savePartner(clerk);
  }
  await clerk.do('savePartner', { partnerType: 'supplier', name: '孙厂' });
  const { sell } = counter;
  for (const duty of [sell, sell, sell, stockRoom.buyNewGoods, office.receive, preorders.takeOrder])
    await duty(clerk);
}

/** Works during a synchronisation that gives way: reads and sales may pass more often than the rest. */
export async function pass(clerk: Clerk, mayPass: MayPass): Promise<void> {
  const { sell, voidSale, takeBack, exchange } = counter;
  const { changePrice, buyNewGoods, count } = stockRoom;
  const duties = [
    voidSale,
    takeBack,
    exchange,
    changePrice,
    buyNewGoods,
    count,
    office.savePartner,
    office.receive,
  ];
  await clerk.random.pick<Duty>(mayPass === 'counter' ? [sell] : [sell, ...duties])(clerk);
}
