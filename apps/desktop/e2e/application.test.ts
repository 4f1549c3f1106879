/*
 * Drives the real application through its window, from the first login over a server in trouble to
 * what is left in the server's database. The tests are one story and can't be reordered or run
 * singly: they share a home, the running application and its page, and each goes on where the one
 * before has stopped. `figures` ties them together. It is read after the first login, raised with
 * every belt sold, and compared with the home screen on the way and with the server's books at the
 * end.
 */
import { globSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import { businessDayRangeFromIso, formatBusinessCalendarDay } from '@marwinto/shared/calendar';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import {
  createHome,
  findWorker,
  type RunningApplication,
  removeHome,
  startApplication,
} from './application.ts';
import { BusinessServer } from './business-server.ts';
import { findFaintTexts } from './contrast.ts';
import { OWNER } from './open-business.ts';
import { type HomeFigures, PATIENCE_MS, User } from './user.ts';

/** Far below the time after which a request to the server is given up. */
const ANSWER_MS = 20_000;
const FIRST_TIME_MS = 50_000;
/** More than all of these tests take on a busy machine. */
const LONGEST_RUN_MS = 180_000;
const BELT = '冬1036编织腰带';
/**
 * Added to the expected amount for each belt, so it has to be the price that the counter charges
 * for this one.
 */
const BELT_PRICE = 33;

// The browser's stand-in is a shell script, and the worker is found by /proc.
describe.runIf(process.platform === 'linux')('the application', () => {
  const home = createHome();
  const data = join(home, 'lanpu');
  let application: RunningApplication;
  let page: Page;
  let user: User;
  /** The figures that the home dashboard has to show. */
  let figures: HomeFigures;

  // Replaces the application, its page and its user together, since a user is bound to one page.
  // The application before has to be closed first: the clean-up at the end knows only the latest.
  async function start(...args: readonly string[]): Promise<void> {
    application = await startApplication(home, ...args);
    page = application.page;
    page.setDefaultTimeout(ANSWER_MS);
    user = new User(page);
  }

  // Expects one belt in the bill already. The figures rise only once the checkout has succeeded:
  // 100 from 2 orders becomes 133 from 3.
  async function sellBelt(): Promise<void> {
    await user.checkOut();
    figures = { ...figures, amount: figures.amount + BELT_PRICE, orders: figures.orders + 1 };
  }

  /** The home screen shows the figures as soon as it has read them. */
  const expectFigures = () =>
    vi.waitFor(async () => expect(await user.readHome()).toEqual(figures), PATIENCE_MS);

  // The tests follow the figures of one day, so a day that is about to end is let pass first.
  beforeAll(async () => {
    const today = formatBusinessCalendarDay(new Date());
    // At 23:58 about two minutes are left, less than the three that the tests may need, so the
    // hook sleeps until just after the day's end. Its own timeout is longer than the longest such
    // sleep.
    const remainingMs = businessDayRangeFromIso(today, today).endDate.getTime() - Date.now();
    if (remainingMs < LONGEST_RUN_MS) await sleep(remainingMs + 1);
  }, LONGEST_RUN_MS + 10_000);
  afterAll(() => {
    // A failed test leaves its window open.
    application.process.kill();
    removeHome(home);
  });

  describe('started for the first time', () => {
    beforeAll(async () => {
      await start();
      // The first start also writes the demo business.
      await page.getByRole('form', { name: '登录' }).waitFor({ timeout: FIRST_TIME_MS });
    });

    it.each([
      ['light', 1024, 700],
      ['light', 1280, 800],
      ['dark', 1024, 700],
      ['dark', 1280, 800],
    ] as const)(
      'has a whole and legible login page in the %s at %i x %i',
      async (colorScheme, width, height) => {
        await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
        await page.setViewportSize({ width, height });
        const card = await page.getByRole('form', { name: '登录' }).boundingBox();
        // The card has to stand whole in the right half: at 1280 x 800 it begins beyond 640 and
        // ends before 1280 and 800. A card that isn't visible has no box, and fails here too.
        expect(
          card && card.x > width / 2 && card.x + card.width < width && card.y + card.height < height,
        ).toBe(true);
        // A page as large as its window has nothing to scroll to in either direction.
        expect(await page.evaluate(() => [document.body.scrollWidth, document.body.scrollHeight])).toEqual([
          width,
          height,
        ]);
        expect(await page.evaluate(findFaintTexts)).toEqual([]);
      },
    );

    it('says what keeps the login from succeeding', async () => {
      const alert = page.getByRole('alert');
      // Typed without a click, so the phone field must have the focus from the start. These are
      // seven digits of the eleven that are needed.
      await page.keyboard.type('138 0000');
      await page.keyboard.press('Enter');
      expect(await alert.textContent()).toBe('请输入 11 位手机号');
      await user.askForCode('-0001');
      await user.enterCode('123');
      expect(await alert.textContent()).toBe('请输入 4 位验证码');
      // A code that is surely wrong, even when the real one happens to be 1234.
      await user.enterCode(readCode() === '1234' ? '1235' : '1234');
      await alert.getByText('验证码错误或已过期').waitFor();
    });

    it('shows the day as the books have it, and ends with its window', async () => {
      await user.enterCode(readCode());
      // The first login also pulls the whole business.
      await page.getByRole('region', { name: '首页销售预览' }).waitFor({ timeout: FIRST_TIME_MS });
      // The starting point for all later sums.
      figures = await user.readHome();
      expect(await application.close()).toBe(0);
      expect(figures).toEqual(await readBooks(figures.day));
    });

    // Finds the first code in the terminal's text, which is enough while this application is asked
    // for only one.
    const readCode = () => new RegExp(`${OWNER} 验证码 (\\d{4})`).exec(application.terminal())?.[1] ?? '';
  });

  describe('beside a server in trouble', () => {
    let server: BusinessServer;

    beforeAll(async () => {
      // Runs on the folder of the server that the first application used, so the same books go on.
      // That application has to be closed by now.
      server = await BusinessServer.start(join(data, 'local-server'));
      await start('--server', server.address);
      await user.readHome();
      await user.openCounter();
    });
    // The last test closes the server itself; closing it again only answers the same promise.
    afterAll(() => server.close());

    it.each<[string, () => unknown]>([
      ['answers rubbish', () => server.failWith('rubbish')],
      ['redirects', () => server.failWith('redirect')],
      ['is down behind its gateway', () => server.failWith(503)],
      ['is gone', () => server.leave()],
    ])('keeps the bill and sells it when the server %s', async (_, begin) => {
      // From the second case on, the trouble of the case before still lasts during this scan.
      await user.scan(BELT);
      await begin();
      expect(await user.ask('voidSale', 'SO-1')).toBe('此操作需要联网，单据已保存在本机');
      expect(await user.ask('readSettings')).toMatchObject({ business: { online: false } });
      await sellBelt();
    });

    it('waits for no answer of a server that hangs', async () => {
      await server.comeBack();
      // A checkout that waited for the server would run into the page's shorter timeout and fail.
      server.failWith('hang');
      await user.scan(BELT);
      await sellBelt();
    });

    it('keeps the bill when the worker dies, and its next answer is right', async () => {
      await user.scan(BELT);
      // SIGKILL leaves the worker no chance to save or say goodbye, so the sale below needs what
      // was already stored.
      process.kill(findWorker(application), 'SIGKILL');
      await sellBelt();
      await page.keyboard.press('Control+0');
      await expectFigures();
    });

    it('opens and sells offline', async () => {
      expect(await application.close()).toBe(0);
      await server.leave();
      // The address is still the same, but nothing listens there now.
      await start('--server', server.address);
      await expectFigures();
      await page.getByText(/^待同步 \d/).waitFor();
      await user.openCounter();
      await user.scan(BELT);
      await sellBelt();
    });

    it('brings everything to the server when it is back', async () => {
      await server.comeBack();
      await page.keyboard.press('Control+0');
      await page.getByText('已全部同步').waitFor({ timeout: PATIENCE_MS });
      // Seven belts have been sold since the first login, so the screen shows 231 more than it did
      // then, from 7 more orders.
      await expectFigures();
    });

    it('shows nothing of a shop that was left in the meantime', async () => {
      const { shopId = '', shops = [] } = (await user.ask('currentSession')) ?? {};
      const other = shops.find(({ id }) => id !== shopId)?.id ?? '';
      server.failWith('hang');
      // Both questions are asked but not awaited. The hanging server keeps them open until the
      // shop has changed under them, and then neither may answer with the old shop's data.
      const settings = user.ask('readSettings');
      const till = user.ask('readTill');
      await user.ask('switchShop', other);
      expect(await Promise.all([settings, till])).toEqual(['会话已切换，请重试', '会话已切换，请重试']);
      server.failWith(undefined);
      // Back to the shop whose trade `figures` follows.
      await user.ask('switchShop', shopId);
    });

    it('returns to the login page when the login is revoked, and says what is wrong there', async () => {
      // Uses the latest token that the application has sent, so it must have talked to the server
      // before.
      await server.revokeLogin();
      await page.getByRole('form', { name: '登录' }).waitFor();
      expect(await page.getByText('陈国强').count()).toBe(0);
      await server.leave();
      await page.keyboard.type(OWNER);
      await page.keyboard.press('Enter');
      await page.getByRole('alert').getByText('网络不太稳定，请检查网络后重试').waitFor();
      await server.comeBack();
    });

    it('keeps login codes and tokens to itself', async () => {
      await user.askForCode('');
      await user.enterCode(server.lastCode);
      await expectFigures();
      // Taken before the window closes, because neither can be read afterwards.
      const shown = [await page.content(), JSON.stringify(await user.ask('currentSession'))];
      expect(await application.close()).toBe(0);

      // Matches the code only when it stands alone: 1234 is found in “code 1234”, but not in 51234
      // or SO-1234, which may hold the same digits by chance.
      const code = new RegExp(`(?<![\\w-])${server.lastCode}(?![\\w-])`);
      const addresses = server.received.match(/^[A-Z]+ \S+ HTTP/gm) ?? [];
      expect([application.terminal(), ...shown, ...addresses].filter((text) => code.test(text))).toEqual([]);

      const { tokens } = server;
      // The revoked login's token and the new one's. Without this check, an empty list would let
      // the searches below pass.
      expect(tokens).toHaveLength(2);
      // The authorization header is the one place where a token belongs, so it is cut out before
      // the search.
      const sent = server.received.replace(/^authorization: .*$/gim, '');
      const written = globSync('{browser,catalog,compatibility-probe,crash-reports,credentials}/**', {
        cwd: data,
      })
        .map((name) => join(data, name))
        .filter((file) => statSync(file).isFile());
      // Makes sure that the pattern has found files to search at all.
      expect(written.length).toBeGreaterThan(5);
      const holdsToken = (text: string) => tokens.some((token) => text.includes(token));
      expect([application.terminal(), ...shown, sent].filter(holdsToken)).toEqual([]);
      // Read as latin1, every byte becomes one character, so a token is found in binary files as
      // well.
      expect(written.filter((file) => holdsToken(readFileSync(file, 'latin1')))).toEqual([]);
    });

    it('has brought every sale to the server once', async () => {
      await server.close();
      // A sale sent twice would add 33 and one order too many, and a lost one would leave them
      // out.
      expect(await readBooks(figures.day)).toEqual(figures);
    });
  });

  it('says that its folder can’t be written to', async () => {
    const file = join(home, 'file');
    writeFileSync(file, '');
    // One path is a file itself, the other lies below a file, so neither can become a folder. The
    // message is found in the terminal's text, which the failed start puts into its error.
    for (const folder of [file, join(file, 'folder')]) {
      await expect(startApplication(home, '--directory', folder)).rejects.toThrow('数据目录不能写入');
    }
  });

  /** The day's trade of the first shop, counted from the server's file, which can't be read while it runs. */
  async function readBooks(day: string): Promise<HomeFigures> {
    const file = join(data, 'local-server', 'server.db');
    const open = () => {
      // Closed again after each attempt, also when the query throws.
      using books = new DatabaseSync(file, { readOnly: true });
      // An exchange changes the amount but isn't an order: a sale of 100 and an exchange of -20
      // give 80 from 1. Dates are shifted by eight hours, so a bill of 17:00 UTC belongs to the
      // next day. `total` gives 0 instead of null for a day without trade.
      return books
        .prepare(
          `with documents as (
            select 1 as orders, body ->> '$.finalAmount' as amount, body from sales_orders
            union all
            select 0, body ->> '$.netAmount', body from sales_exchanges
          )
          select total(amount) as amount, total(orders) as orders from documents
          where body ->> '$.isLatest' and body ->> '$.eventType' <> 'cancelled'
            and date(body ->> '$.billDate' / 1000, 'unixepoch', '+8 hours') = ?
            and body ->> '$.shopId' = (select id from shops where name = '总店')`,
        )
        .get(day);
    };
    // Tries again whenever opening or reading throws, until the patience runs out.
    const sums = await vi.waitFor(open, PATIENCE_MS);
    return { day, amount: Number(sums?.amount), orders: Number(sums?.orders) };
  }
});
