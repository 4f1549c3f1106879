/*
 * Starts the application with its gallery page and checks two things there: that a note survives
 * the death of the worker process, and that a dialog guards the deletion. Both cases share one
 * running application, and the second counts on the two notes that the first has written.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import {
  createHome,
  findWorker,
  type RunningApplication,
  removeHome,
  startApplication,
} from './application.ts';

// The browser's stand-in is a shell script, and the worker is found by /proc.
describe.runIf(process.platform === 'linux')('the page, the shell and the worker', () => {
  const home = createHome();
  let application: RunningApplication;
  let page: Page;

  beforeAll(async () => {
    application = await startApplication(home, '--gallery');
    page = application.page;
    page.setDefaultTimeout(10_000);
  });
  afterAll(async () => {
    // The exit code must be 0 even though a worker was killed on the way. The home is removed
    // after the application has ended, since it is in use until then.
    expect(await application.close()).toBe(0);
    removeHome(home);
  });

  const write = async (text: string) => {
    await page.getByLabel('记一笔').fill(text);
    await page.getByLabel('记一笔').press('Enter');
  };
  const notes = () => page.getByRole('list', { name: '已写入' }).getByRole('listitem');

  it('store what the user writes, and go on after the worker has died at work', async () => {
    await write('第一笔');
    await notes().getByText('第一笔').waitFor();

    const worker = findWorker(application);
    // A stopped worker can't answer, so the second note is surely still under way when the kill
    // comes. Without the stop it might be stored already.
    process.kill(worker, 'SIGSTOP');
    await write('第二笔');
    process.kill(worker, 'SIGKILL');
    await page.getByRole('alert').getByText('目录进程已退出').waitFor();

    // The field isn't filled again: the text must have stayed in it after the failure.
    await page.getByLabel('记一笔').press('Enter');
    await notes().getByText('第二笔').waitFor();
    // The newest comes first, and the exact list shows that the repeated note was stored once.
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
    // The focus starts on the refusal, the first Tab reaches the confirmation, the second wraps
    // round to the refusal, and Shift+Tab wraps backwards.
    expect(order).toEqual(['取消', '确认清空', '取消', '确认清空']);
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'detached' });
    // The Enter below opens the dialog again, which works because the focus has returned to this
    // button.
    expect(await focused()).toBe('清空记录');
    expect(await notes().count()).toBe(2);

    await page.keyboard.press('Enter');
    await dialog.getByRole('button', { name: '确认清空' }).click();
    await page.getByText('还没有记录').waitFor();
  });
});
