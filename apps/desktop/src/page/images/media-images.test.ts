import { expect, it } from 'vitest';
import { openScenes } from '../testing/open-scenes.ts';

const screens = openScenes(import.meta.dirname, 'media-images.scenes.tsx');
const FILE = { name: '图.png', mimeType: 'image/png', buffer: Buffer.from('picture') };

it('shows stored pictures at addresses that are asked for, and keeps them when an upload fails', async () => {
  const page = await screens.show('商品图片');
  const sources = () =>
    page.getByRole('img').evaluateAll((all) => all.map((image) => image.getAttribute('src') ?? ''));
  await expect.poll(sources).toEqual([expect.stringContaining('svg'), expect.stringContaining('svg')]);
  await page.locator('input[type=file]').setInputFiles([FILE, { ...FILE, name: '第二张.png' }]);
  await page.getByText('上传图片需要联网').waitFor();
  expect(await screens.calls('uploadImage')).toMatchObject([[{ scope: 'product', fileName: '图.png' }]]);
  const [, second] = await sources();
  await page.getByRole('button', { name: '移除' }).first().click();
  await expect.poll(sources).toEqual([second]);
});

it('offers nothing to change without an owner that takes the change', async () => {
  const page = await screens.show('只看图片');
  await expect.poll(() => page.getByRole('img').count()).toBe(2);
  expect(await page.locator('button, input').count()).toBe(0);
});
