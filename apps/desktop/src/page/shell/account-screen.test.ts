import { expect, it } from 'vitest';
import { openScenes } from '../testing/open-scenes.ts';

const screens = openScenes(import.meta.dirname, 'login.scenes.tsx');

it('asks for a code with Enter, moves on to it, says why a login fails, and takes the next code in place of the wrong one', async () => {
  const page = await screens.show('账号', {
    login: () => Promise.reject(new Error('验证码错误，请重新输入')),
  });
  await page.keyboard.type('13800138000');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '60 秒后重发' }).waitFor();
  // The computer has just learned the right time.
  await page.evaluate(() => {
    const now = Date.now;
    Date.now = () => now() - 3_600_000;
  });
  await page.getByRole('button', { name: '57 秒后重发', exact: true }).waitFor();
  await page.keyboard.type('1234');
  await page.keyboard.press('Enter');
  await page.getByRole('alert').getByText('验证码错误，请重新输入').waitFor();
  await page.keyboard.type('5678');
  await page.keyboard.press('Enter');
  await expect
    .poll(() => screens.calls('login'))
    .toEqual([
      ['13800138000', '1234'],
      ['13800138000', '5678'],
    ]);
  expect(await screens.calls('sendCode')).toEqual([['13800138000']]);
});

it('sends a code to the right number at once after a wrong one', async () => {
  const page = await screens.show('账号');
  await page.keyboard.type('13800138001');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '60 秒后重发' }).waitFor();
  await page.keyboard.type('1234');
  await page.getByLabel('手机号').fill('13800138000');
  // The code of the wrong number is gone, so that the key asks for the next one.
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '60 秒后重发' }).waitFor();
  expect(await screens.calls('sendCode')).toEqual([['13800138001'], ['13800138000']]);
  expect(await screens.calls('login')).toEqual([]);
});

it('says where the work is when the program has a fault, and begins anew', async () => {
  const page = await screens.show('账号');
  // The page was never made for it.
  await screens.emit('session-changed', { user: null });
  await page.getByText('已经保存的单据都在').waitFor();
  await page.getByRole('button', { name: '重新打开页面' }).click();
  await page.getByRole('form', { name: '登录' }).waitFor();
  // React has told the console of the fault.
  await screens.show('登录');
});
