import { setTimeout as sleep } from 'node:timers/promises';
import type { AccountBridge } from '@marwinto/shared/bridge';
import type { Page } from 'playwright-core';

/** Longer than the half minute after which a till tries a lost server again. */
export const PATIENCE_MS = 45_000;

const AS_A_PERSON = { delay: 70 } as const;

/** The day's figures on the home dashboard. */
export interface HomeFigures {
  readonly day: string;
  readonly amount: number;
  readonly orders: number;
}

/** Does and reads what a user can in the window. */
export class User {
  private readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  async readHome(): Promise<HomeFigures> {
    const home = this.page.getByRole('region', { name: '首页销售预览' });
    await home.getByText('今日已开').waitFor();
    const text = await home.innerText();
    const find = (pattern: RegExp) => pattern.exec(text)?.[1]?.replaceAll(',', '') ?? '';
    return {
      day: find(/(\d{4}-\d\d-\d\d)/),
      amount: Number(find(/¥([-\d,.]+)/)),
      orders: Number(find(/今日已开 (\d+) 单/)),
    };
  }

  async askForCode(phone: string): Promise<void> {
    await this.page.keyboard.type(phone);
    await this.page.keyboard.press('Enter');
    await this.page.getByText('秒后重发').waitFor();
  }

  async enterCode(code: string): Promise<void> {
    await this.page.getByLabel('验证码').fill(code);
    await this.page.keyboard.press('Enter');
  }

  /** Signs in on the login page, and waits until the home dashboard has everything. */
  async signIn(phone: string, server: { readonly lastCode: string }): Promise<void> {
    await this.page.getByRole('form', { name: '登录' }).waitFor();
    await this.askForCode(phone);
    await this.enterCode(server.lastCode);
    await this.page.getByRole('region', { name: '首页销售预览' }).first().waitFor({ timeout: 60_000 });
  }

  async openCounter(): Promise<void> {
    await this.page.keyboard.press('Control+1');
    await this.page.getByLabel('扫码或搜索商品').waitFor();
  }

  /** Puts one piece on the bill. */
  async scan(code: string): Promise<void> {
    const field = this.page.getByLabel('扫码或搜索商品');
    await field.fill(code);
    await field.press('Enter');
    // The ticket of the last bill names the goods too, but can't be paid.
    await this.page.getByRole('button', { name: '结账收银' }).waitFor();
  }

  async checkOut(): Promise<void> {
    // A sale waits for its prices. Answers come in the order of the questions, so after this one the prices are there.
    await this.ask('catalog', '');
    await this.page.keyboard.press('Control+Enter');
    await this.page.keyboard.press('Control+Enter');
    await this.page.getByText('销售开单已记账并保存').waitFor();
  }

  /** Presses one key after the other. */
  async press(...keys: readonly string[]): Promise<void> {
    for (const key of keys) await this.page.keyboard.press(key, key.length === 1 ? AS_A_PERSON : {});
  }

  /** Types as a person does, because text that comes as fast as tests type otherwise is taken for a scan. */
  async write(text: string): Promise<void> {
    await this.page.keyboard.type(text, AS_A_PERSON);
  }

  /** Types a code into the search of a bill, which leads to the field or button named by `focus`. */
  async take(code: string, focus: string): Promise<void> {
    await this.waitForFocus('扫码或搜索商品');
    await this.write(code);
    await this.press('Enter');
    await this.waitForFocus(focus);
  }

  /** The name of the focused field or button; empty while none has the focus. */
  readFocus(): Promise<string> {
    return this.page.evaluate(() => {
      const focused = document.activeElement as HTMLInputElement;
      if (focused.matches('body, dialog')) return '';
      const { ariaLabel, labels, textContent } = focused;
      // A label around a choice holds the options too.
      const label = labels?.[0]?.textContent?.replace(textContent ?? '', '');
      return ariaLabel ?? label ?? textContent ?? '';
    });
  }

  /** Waits until the application itself has moved the focus to the field or button whose name begins so. */
  async waitForFocus(name: string): Promise<void> {
    await waitFor(
      () => this.readFocus(),
      (focus) => focus.startsWith(name),
    );
  }

  /** Waits until the server has everything that was written here. */
  async waitForSync(): Promise<void> {
    await waitFor(
      () => this.ask('assertNoPendingChanges'),
      ({ ok }) => ok,
    );
  }

  /** Moves the focus with the Tab key alone until it is there. */
  async reach(name: string): Promise<void> {
    const limit = Date.now() + PATIENCE_MS;
    const passed = new Set<string>();
    for (let focus = await this.readFocus(); focus !== name; focus = await this.readFocus()) {
      if (Date.now() > limit)
        throw new Error(`Tab doesn't lead to ${name}, but to ${[...passed].join(', ')}`);
      passed.add(focus);
      await this.pressTab();
    }
  }

  /** Waits until the page has taken the key, which it may keep until a workspace is there. */
  private async pressTab(): Promise<void> {
    const taken = await this.page.evaluateHandle(() => ({
      tab: new Promise((resolve) => addEventListener('keyup', resolve, { capture: true, once: true })),
    }));
    await this.page.keyboard.press('Tab');
    await taken.evaluate(async ({ tab }) => void (await tab));
    await taken.dispose();
  }

  /** Goes to a button, an option or a field, and presses Enter there. */
  async choose(name: string): Promise<void> {
    await this.reach(name);
    await this.press('Enter');
  }

  /** Sets the shop to retail mode, with this many points for each yuan. */
  async enterRetail(earnPoints: number): Promise<void> {
    const points = { earnYuan: 1, earnPoints, redeemPoints: 10, redeemYuan: 1, maxRedeemPercent: 20 };
    await this.ask('updateBusinessOptions', { kind: 'retail', value: { enabled: true } });
    await this.ask('updateBusinessOptions', { kind: 'retailPoints', value: { enabled: true, ...points } });
    await waitFor(
      () => this.ask('readTill'),
      ({ confirmedPointsVisible }) => confirmedPointsVisible === true,
    );
  }

  /** Asks the application as the page does; a failure is answered by its message. */
  ask<Name extends keyof AccountBridge>(
    operation: Name,
    ...args: Parameters<AccountBridge[Name]>
  ): ReturnType<AccountBridge[Name]> {
    const answer = this.page.evaluate(
      ([name, ...rest]) => desktop.request('account', name, ...rest).catch((error: Error) => error.message),
      [operation, ...args],
    );
    return answer as ReturnType<AccountBridge[Name]>;
  }
}

async function waitFor<Value>(
  read: () => Promise<Value>,
  isExpected: (value: Value) => boolean,
): Promise<void> {
  const limit = Date.now() + PATIENCE_MS;
  for (let value = await read(); !isExpected(value); value = await read()) {
    if (Date.now() > limit) throw new Error(`It is still ${JSON.stringify(value)}`);
    await sleep(50);
  }
}
