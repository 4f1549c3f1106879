import { expect, it } from 'vitest';
import { Desk } from './desk.ts';
import { Store } from './store.ts';

it('says what keeps a form back until the form is another one', () => {
  const desk = new Desk('操作失败');
  const form = new Store({ amount: 0 });
  desk.refuse('请填写金额', form);
  expect(desk.store.get().error).toBe('请填写金额');
  form.set({ amount: 5 });
  expect(desk.store.get().error).toBe('');
  // Another message isn't the form's.
  desk.refuse('请填写金额', form);
  desk.setError('打印机未连接');
  form.set({ amount: 6 });
  expect(desk.store.get().error).toBe('打印机未连接');
});

it('tells nothing of the last record while another one is in hand', async () => {
  const desk = new Desk('操作失败');
  const { promise, reject } = Promise.withResolvers<void>();
  const work = desk.run('操作失败', () => promise);
  const { setStatus } = desk.reporters;
  desk.changeSubject();
  expect(desk.isBusy).toBe(false);
  desk.setStatus('已保存');
  reject(new Error('数据库忙'));
  expect(await work).toBe(false);
  setStatus('已提交打印');
  expect(desk.store.get()).toMatchObject({ error: '', status: '已保存', isBusy: false });
});

it('keeps offering a refresh that fails, and never calls the booking failed', async () => {
  const desk = new Desk('操作失败');
  let isDown = true;
  const isBooked = await desk.write({
    write: async () => 'PO-1',
    success: (billNo) => `${billNo} 已创建`,
    refresh: async () => {
      if (isDown) throw new Error('数据库忙');
    },
  });
  expect(isBooked).toBe(true);
  expect(desk.store.get()).toMatchObject({ error: '', status: 'PO-1 已创建' });
  await desk.refreshAgain();
  expect(desk.store.get().refreshError).toContain('数据库忙');
  isDown = false;
  await desk.refreshAgain();
  expect(desk.store.get().refreshError).toBe('');
});
