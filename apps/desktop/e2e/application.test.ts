import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { type RunningApplication, startApplication } from './application.ts';
import { findFaintTexts } from './contrast.ts';

// Other tests may keep the machine busy.
vi.setConfig({ testTimeout: 30_000, hookTimeout: 60_000 });

// The browser's stand-in is a shell script, and the worker is found by /proc.
const describeOnLinux = describe.runIf(process.platform === 'linux');

let application: RunningApplication;
let page: Page;

function start(...args: readonly string[]): void {
  beforeAll(async () => {
    application = await startApplication(...args);
    page = application.page;
    page.setDefaultTimeout(10_000);
  });
  afterAll(async () => {
    expect(await application.close()).toBe(0);
  });
}

describeOnLinux('the login page', () => {
  start();

  it.each([
    ['light', 1024, 700],
    ['light', 1280, 800],
    ['dark', 1024, 700],
    ['dark', 1280, 800],
  ] as const)('is whole and legible in the %s at %i x %i', async (colorScheme, width, height) => {
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
    await page.setViewportSize({ width, height });
    const card = await page.getByRole('form', { name: '登录' }).boundingBox();
    expect(card && card.x > width / 2 && card.x + card.width < width && card.y + card.height < height).toBe(
      true,
    );
    expect(await page.evaluate(() => [document.body.scrollWidth, document.body.scrollHeight])).toEqual([
      width,
      height,
    ]);
    expect(await page.evaluate(findFaintTexts)).toEqual([]);
  });

  it('is filled in by keyboard alone, and says what keeps the login from succeeding', async () => {
    const alert = page.getByRole('alert');
    await page.keyboard.type('138 0013');
    await page.keyboard.press('Enter');
    expect(await alert.textContent()).toBe('请输入 11 位手机号');
    await page.keyboard.type('-8000');
    await page.keyboard.press('Enter');
    await alert.getByText('尚未配置服务器，暂时无法登录').waitFor();

    await page.keyboard.press('Tab');
    await page.keyboard.type('123');
    await page.keyboard.press('Enter');
    expect(await alert.textContent()).toBe('请输入 4 位验证码');
    await page.keyboard.type('4');
    await page.keyboard.press('Enter');
    await alert.getByText('尚未配置服务器，暂时无法登录').waitFor();
  });
});

describeOnLinux('the page, the shell and the worker', () => {
  start('--gallery');

  const write = async (text: string) => {
    await page.getByLabel('记一笔').fill(text);
    await page.getByLabel('记一笔').press('Enter');
  };
  const notes = () => page.getByRole('list', { name: '已写入' }).getByRole('listitem');

  it('store what the user writes, and go on after the worker has died at work', async () => {
    await write('第一笔');
    await notes().getByText('第一笔').waitFor();

    const worker = workerOf(application);
    process.kill(worker, 'SIGSTOP');
    await write('第二笔');
    process.kill(worker, 'SIGKILL');
    await page.getByRole('alert').getByText('目录进程已退出').waitFor();

    await page.getByLabel('记一笔').press('Enter');
    await notes().getByText('第二笔').waitFor();
    expect(await notes().allTextContents()).toEqual(['第二笔', '第一笔']);
  });

  it('ask before they delete: Escape refuses, Tab stays in the dialog', async () => {
    const button = page.getByRole('button', { name: '清空记录' });
    const dialog = page.getByRole('dialog', { name: '清空全部记录？' });
    const focused = () => page.evaluate(() => document.activeElement?.textContent);
    await button.focus();
    await page.keyboard.press('Enter');
    await dialog.waitFor();
    const order = [await focused()];
    for (const key of ['Tab', 'Tab', 'Shift+Tab']) {
      await page.keyboard.press(key);
      order.push(await focused());
    }
    expect(order).toEqual(['取消', '确认清空', '取消', '确认清空']);
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'detached' });
    expect(await focused()).toBe('清空记录');
    expect(await notes().count()).toBe(2);

    await page.keyboard.press('Enter');
    await dialog.getByRole('button', { name: '确认清空' }).click();
    await page.getByText('还没有记录').waitFor();
  });
});

function workerOf({ process: { pid } }: RunningApplication): number {
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ');
  const worker = children.find((child) =>
    readFileSync(`/proc/${child}/cmdline`, 'utf8').includes('worker.ts'),
  );
  if (!worker) throw new Error('No worker is running');
  return Number(worker);
}
