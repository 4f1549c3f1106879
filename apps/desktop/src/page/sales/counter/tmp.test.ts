import { it } from 'vitest';
import { openScenes } from '../../testing/open-scenes.ts';

const screens = openScenes(import.meta.dirname, 'counter.scenes.tsx');
it('shot', async () => {
  let page = await screens.show('一单商品');
  await page.waitForTimeout(200);
  await page.getByRole('button', { name: /选择客户/ }).click();
  await page.waitForTimeout(100);
  await page.screenshot({ path: '/tmp/s/d0.png' });
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '规格设置' }).first().click();
  await page.waitForTimeout(100);
  await page.screenshot({ path: '/tmp/s/d1.png' });
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '选多款' }).click();
  await page.waitForTimeout(300);
  await page.screenshot({ path: '/tmp/s/d2.png' });
  page = await screens.show('新的一单');
  await page.getByRole('button', { name: '取单 3' }).click();
  await page.waitForTimeout(100);
  await page
    .getByRole('button', { name: /绍兴柯桥/ })
    .first()
    .click();
  await page.waitForTimeout(100);
  await page.screenshot({ path: '/tmp/s/d3.png' });
  await page.getByRole('button', { name: '取单', exact: true }).last().click();
  await page.waitForTimeout(200);
  await page.screenshot({ path: '/tmp/s/d4.png' });
  page = await screens.show('退换货');
  await page.getByRole('button', { name: '加入清单' }).first().click();
  await page.getByRole('radio', { name: '换出' }).click();
  await page.getByRole('button', { name: '选颜色尺码' }).nth(2).click();
  await page.waitForTimeout(100);
  await page.keyboard.type('2');
  await page.getByRole('button', { name: '最近退换货单' }).click();
  await page
    .getByRole('button', { name: /收款 EX/ })
    .first()
    .click();
  await page.waitForTimeout(100);
  await page.screenshot({ path: '/tmp/s/d5.png' });
  page = await screens.show('原单售后');
  await page.getByRole('button', { name: '日结' }).click();
  await page.getByRole('radio', { name: /退货/ }).click();
  await page.waitForTimeout(100);
  await page.screenshot({ path: '/tmp/s/d6.png' });
  page = await screens.show('一单商品', {}, { width: 1024, height: 700, colorScheme: 'dark' });
  await page.waitForTimeout(300);
  await page.screenshot({ path: '/tmp/s/d7.png' });
});
