import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';

export interface TypedLine {
  readonly code: string;
  readonly quantity: number;
  readonly price: number;
}

/** All that a cashier types for one bill. */
export interface TypedBill {
  readonly lines: readonly TypedLine[];
  readonly customer: string;
  readonly method: string;
  /** Less than the total of the bill. Without it the bill is paid in full. */
  readonly paid?: number;
  readonly points?: number;
  readonly remark: string;
}

/** What the counter shows: the recorded sale, the bill that is still to be sold, or nothing. */
export type Sight =
  | { readonly kind: 'sold'; readonly billNo: string }
  | { readonly kind: 'draft'; readonly bill: TypedBill; readonly due: number; readonly says: string }
  | { readonly kind: 'empty'; readonly says: string };

const BILL_NO = /SO-[\w-]+/;

/** Works at the counter by what it shows alone. */
export class Cashier {
  private readonly findPage: () => Page;

  constructor(findPage: () => Page) {
    this.findPage = findPage;
  }

  async openCounter(): Promise<void> {
    const page = this.findPage();
    await page.getByRole('region', { name: '首页销售预览' }).first().waitFor();
    await page.keyboard.press('Control+1');
    await page.getByLabel('扫码或搜索商品').waitFor();
  }

  async type({ lines, customer, method, paid, points, remark }: TypedBill): Promise<void> {
    const page = this.findPage();
    for (const { code } of lines) await this.search(code);
    if (customer !== '散户') {
      await this.bill.getByRole('button', { name: '选择客户' }).click();
      await page.getByLabel('搜索客户').fill(customer);
      await page.getByRole('list', { name: '客户列表' }).getByText(customer).click();
    }
    for (const { code, quantity, price } of lines) {
      await this.bill.getByLabel(`${code}数量`).fill(String(quantity));
      await this.bill.getByLabel(`${code}单价`).fill(String(price));
    }
    await this.foot.getByRole('radio', { name: method }).click();
    if (paid !== undefined) await this.foot.getByLabel('实收').fill(String(paid));
    if (points !== undefined) await this.foot.getByLabel('积分').fill(String(points));
    await this.foot.getByLabel('备注').fill(remark);
  }

  /** Goods that a walk-in customer brings back without their bill. */
  async typeReturn({ code, quantity }: Pick<TypedLine, 'code' | 'quantity'>, remark: string): Promise<void> {
    await this.openReturns();
    await this.search(code);
    await this.bill.getByLabel(`${code}数量`).fill(String(quantity));
    await this.foot.getByLabel('备注').fill(remark);
  }

  async openReturns(): Promise<void> {
    await this.openTab('退换货');
  }

  async openSales(): Promise<void> {
    await this.openTab('收银');
  }

  /** Reads the return that is still to be booked: the quantity by its label, and the other fields. */
  async readReturn(): Promise<Readonly<Record<string, string>>> {
    while ((await this.foot.getByText('正在开单').count()) > 0) await sleep(10);
    return { ...(await readFields(this.bill)), 备注: await this.foot.getByLabel('备注').inputValue() };
  }

  async bookReturn(): Promise<void> {
    const corner = this.foot.getByRole('button', { name: '应退款' });
    await corner.press('Control+Enter', { timeout: 1000 }).catch(() => undefined);
  }

  async changeQuantity(code: string, quantity: number): Promise<void> {
    await this.bill.getByLabel(`${code}数量`).fill(String(quantity));
  }

  /** Puts the bill aside as a preorder, and takes it up again. */
  async pickUpAgain(): Promise<void> {
    await this.bill.getByRole('button', { name: '存为预订单' }).click();
    await this.bill.getByText('预订单已保存').waitFor();
    await this.bill.getByRole('button', { name: '取单' }).click();
    const orders = this.findPage().getByRole('list', { name: '待取单列表' });
    await orders.getByRole('button', { name: '取单', exact: true }).first().click();
    await this.bill.getByText('已取单').waitFor();
  }

  /** Presses the key that books the money. On a bill that was sold meanwhile it does nothing. */
  async pay(): Promise<void> {
    const corner = this.foot.getByRole('button', { name: '应收' });
    await corner.press('Control+Enter', { timeout: 1000 }).catch(() => undefined);
  }

  /** Waits until the counter has come to rest. */
  async look(): Promise<Sight> {
    for (;;) {
      const isBusy = await this.foot.getByText(/正在(收银|保存|取单)|报价加载中/).count();
      const sight = isBusy === 0 ? await this.read() : undefined;
      // A field shows no price either while that is on its way.
      const isPriced = sight?.kind !== 'draft' || sight.bill.lines.every(({ price }) => price >= 0);
      if (sight && isPriced) return sight;
      await sleep(10);
    }
  }

  private async openTab(name: string): Promise<void> {
    await this.findPage().getByRole('tab', { name }).click();
  }

  private async search(code: string): Promise<void> {
    const search = this.findPage().getByLabel('扫码或搜索商品');
    await search.fill(code);
    await search.press('Enter');
    await this.bill.getByLabel(`${code}数量`).waitFor();
  }

  private get bill(): Locator {
    return this.findPage().getByRole('region', { name: '本单' });
  }

  private get foot(): Locator {
    return this.findPage().getByRole('region', { name: '结算' });
  }

  private async read(): Promise<Sight> {
    const says = await this.bill.innerText();
    const fields = await readFields(this.bill);
    const lines = Object.entries(fields).flatMap(([label, quantity]) => {
      const [, code] = /^(.+)数量$/.exec(label) ?? [];
      return code ? [{ code, quantity: Number(quantity), price: Number(fields[`${code}单价`]) }] : [];
    });
    if (lines.length === 0) {
      const isSold = /销售开单已记账并保存|预订单已核对成交/.test(says);
      return isSold ? { kind: 'sold', billNo: BILL_NO.exec(says)?.[0] ?? '' } : { kind: 'empty', says };
    }
    const settlement = await readFields(this.foot);
    const { 实收: paid, 备注: remark = '' } = settlement;
    // The amount that the points pay stands beside their name.
    const [, points] = Object.entries(settlement).find(([label]) => label.startsWith('积分')) ?? [];
    const bill = {
      lines,
      customer: /客户\s+(\S+)/.exec(says)?.[1] ?? '',
      // Below the name of stored value stands what is left of it.
      method: (await this.foot.getByRole('radio', { checked: true }).innerText()).split('\n')[0] ?? '',
      ...(paid && { paid: Number(paid.replaceAll(',', '')) }),
      ...(points && { points: Number(points) }),
      remark,
    };
    const due = await this.foot.getByRole('button', { name: '应收' }).innerText();
    return { kind: 'draft', bill, due: Number(/¥([\d.,]+)/.exec(due)?.[1]?.replaceAll(',', '')), says };
  }
}

function readFields(place: Locator): Promise<Readonly<Record<string, string>>> {
  return place.getByRole('textbox').evaluateAll((fields) =>
    Object.fromEntries(
      fields.map((field) => {
        const { labels, value } = field as HTMLInputElement;
        return [field.getAttribute('aria-label') ?? labels?.[0]?.textContent ?? '', value];
      }),
    ),
  );
}
