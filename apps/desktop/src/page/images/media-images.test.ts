import type { MediaAsset } from '@marwinto/shared/bridge';
import { expect, it } from 'vitest';
import { PICTURES } from '../bills/testing/goods.ts';
import { openScenes } from '../testing/open-scenes.ts';

const screens = openScenes(import.meta.dirname, 'media-images.scenes.tsx');
const FILE = { name: '图.png', mimeType: 'image/png', buffer: Buffer.from('picture') };

it('shows stored pictures at addresses that are asked for, and keeps them when an upload fails', async () => {
  const page = await screens.show('商品图片');
  const sources = () =>
    page.getByRole('img').evaluateAll((all) => all.map((image) => image.getAttribute('src') ?? ''));
  await expect.poll(sources).toEqual([expect.stringContaining('svg'), expect.stringContaining('svg')]);
  await page.locator('input[type=file]').setInputFiles(FILE);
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

it('says that what was dropped is no picture, until the next one is there', async () => {
  const page = await screens.show('商品图片', { uploadImage: async () => PICTURES[2] as MediaAsset });
  const drop = (...names: readonly string[]) =>
    page.getByText('选择或拖入图片').evaluate((place, given) => {
      const dataTransfer = new DataTransfer();
      for (const name of given) {
        const type = name.endsWith('.png') ? 'image/png' : 'text/plain';
        dataTransfer.items.add(new File(['x'], name, { type }));
      }
      place.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
    }, names);
  await drop('报价.txt');
  await page.getByText('这不是照片，请选择 JPG、PNG 或 WebP 图片').waitFor();
  await drop('报价.txt', '图.png');
  await expect.poll(() => page.getByRole('img').count()).toBe(3);
  expect(await page.getByText('这不是照片').count()).toBe(0);
});

it('a picture that is dragged is no new one for the place below it', async () => {
  const page = await screens.show('商品图片');
  await page.evaluate(() => {
    addEventListener('dragstart', () => {
      document.title = '拖动';
    });
  });
  await page.getByRole('img').first().hover();
  await page.mouse.down();
  await page.mouse.move(400, 400, { steps: 4 });
  await page.mouse.up();
  expect(await page.title()).toBe('');
});
