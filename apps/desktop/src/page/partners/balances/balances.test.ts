import type { OpeningBalanceAdjustment } from '@marwinto/shared/bridge';
import { describe, expect, it } from 'vitest';
import type { FakeDesktop } from '../../testing/fake-desktop.ts';
import type { Answers } from '../../testing/scene.ts';
import { connectScene } from '../../testing/show-scene.tsx';
import { ANSWERS, CHEN, POINTS } from '../testing/partners.ts';
import { PointsForm } from './customer-points.ts';
import { OpeningBalanceForm } from './opening-balance.ts';

let desktop: FakeDesktop;
const calls = (name: string) => desktop.calls.filter((call) => call.name === name).map(({ args }) => args);
const connect = (answers: Answers = {}): void => {
  desktop = connectScene({ render: () => null, answers: { ...ANSWERS, ...answers } });
};

describe('points', () => {
  const adjust = async (form: PointsForm, amount: string, remark = '补记'): Promise<string> => {
    form.store.set({ amount, remark });
    await form.submit();
    const { error, status } = form.desk.store.get();
    return error || status;
  };
  const requests = () =>
    calls('adjustCustomerPoints').map(([input]) => (input as { clientRequestId: string }).clientRequestId);

  it.each([
    ['5', '补记', [5]],
    [' -3 ', '补记', [-3]],
    ['0', '补记', []],
    ['', '补记', []],
    ['两百', '补记', []],
    ['1.5', '补记', []],
    ['2', ' ', []],
  ])('%s for "%s"', async (amount, remark, sent) => {
    connect();
    const says = await adjust(new PointsForm(CHEN.id), amount, remark);
    expect(calls('adjustCustomerPoints')).toMatchObject(sent.map((delta) => [{ delta }]));
    if (sent.length === 0)
      expect(says).toBe(remark.trim() ? '请输入非零整数积分调整值' : '请填写积分调整原因');
  });

  it('are adjusted once, however often it is tried', async () => {
    let failures = 1;
    connect({
      adjustCustomerPoints: async () => {
        if (failures-- > 0) throw new Error('请求超时');
        return { balance: 0 };
      },
    });
    const form = new PointsForm(CHEN.id);
    expect(await adjust(form, '5')).toBe('请求超时');
    expect(form.store.get()).toMatchObject({ amount: '5', remark: '补记' });
    await form.submit();
    await form.submit();
    expect(form.desk.store.get()).toMatchObject({ error: '', status: '客户积分已调整' });
    await adjust(form, '5');
    const [first, second, third] = requests();
    expect([second === first, third === first]).toEqual([true, false]);
  });

  it('are said to follow when their movement isn’t here yet', async () => {
    let flows = POINTS.flows;
    connect({ customerPoints: async () => ({ ...POINTS, flows }) });
    const form = new PointsForm(CHEN.id);
    await form.load();
    expect(await adjust(form, '5')).toBe('客户积分已调整，余额同步后更新');
    flows = [{ ...POINTS.flows[0], id: '新' } as (typeof flows)[number], ...flows];
    expect(await adjust(form, '5')).toBe('客户积分已调整');
  });

  it('that the server confirms later are done', async () => {
    connect({ adjustCustomerPoints: () => Promise.reject(new Error('请求超时')) });
    const form = new PointsForm(CHEN.id);
    await adjust(form, '5');
    const [clientRequestId = ''] = requests();
    form.noteConfirmed([{ clientRequestId: '别的' }]);
    expect(form.store.get().amount).toBe('5');
    form.noteConfirmed([{ clientRequestId }]);
    expect([form.store.get().amount, form.desk.store.get().status]).toEqual(['', '客户积分已调整']);
  });

  it('that are typed next stay, whenever the last ones are confirmed', async () => {
    const answers = [1, 2].map(() => Promise.withResolvers<{ balance: number }>());
    const [first, second] = answers;
    let count = 0;
    connect({ adjustCustomerPoints: () => answers[count++]?.promise ?? Promise.resolve({ balance: 0 }) });
    const form = new PointsForm(CHEN.id);
    const isAdjusted = adjust(form, '100', '生日');
    form.store.set({ amount: '-20', remark: '兑换杯子' });
    first?.resolve({ balance: 100 });
    await isAdjusted;
    expect(form.store.get()).toMatchObject({ amount: '-20', remark: '兑换杯子' });

    const isLost = form.submit();
    second?.reject(new Error('本单待确认，请联网后继续确认。'));
    await isLost;
    form.store.set({ amount: '9', remark: '补签' });
    form.noteConfirmed([{ clientRequestId: requests()[1] ?? '' }]);
    expect(form.store.get()).toMatchObject({ amount: '9', remark: '补签' });
    expect(form.desk.store.get().status).toBe('上一次调整已确认，现在填的还没有调整');
    await form.submit();
    expect(new Set(requests()).size).toBe(3);
  });
});

describe('an opening balance', () => {
  it.each([
    ['', 0],
    ['-50', -50],
    ['1,200.50', 1200.5],
    ['12.345', undefined],
    ['1e20', undefined],
  ])('of "%s"', async (target, sent) => {
    connect();
    const form = new OpeningBalanceForm(CHEN);
    await form.open();
    expect(form.store.get().target).toBe('3200');
    form.store.set({ target });
    expect(await form.submit()).toBe(sent !== undefined);
    expect(calls('adjustPartnerOpeningBalance').map(([, , amount]) => amount)).toEqual(
      sent === undefined ? [] : [sent],
    );
    expect(form.store.get().opening === undefined).toBe(sent !== undefined);
  });

  it('that is corrected while it is being saved stays open with the correction', async () => {
    const saving = Promise.withResolvers<OpeningBalanceAdjustment>();
    connect({ adjustPartnerOpeningBalance: () => saving.promise });
    const form = new OpeningBalanceForm(CHEN);
    await form.open();
    form.store.set({ target: '300' });
    await form.open();
    expect(form.unsaved).toEqual({ target: '300' });
    const isSaved = form.submit();
    expect(form.unsaved).toBeUndefined();
    form.store.set({ target: '350' });
    saving.resolve({ adjustmentId: 'a1', partnerName: CHEN.name, openingBalance: 300 });
    expect(await isSaved).toBe(true);
    expect(form.store.get()).toMatchObject({ target: '350', opening: { snapshot: { openingBalance: 300 } } });
    expect(form.unsaved).toEqual({ target: '350' });
  });

  it('that a colleague has corrected meanwhile isn’t overwritten', async () => {
    let openingBalance = 3200;
    connect({
      readPartnerOpeningBalance: async (partnerType, partnerId) => ({
        snapshot: { tenantId: 't1', shopId: 's1', partnerType, partnerId, openingBalance, flowIds: [] },
        partnerName: partnerId,
        hasUnsyncedSources: false,
      }),
    });
    const form = new OpeningBalanceForm(CHEN);
    await form.open();
    openingBalance = 2500;
    form.store.set({ target: '2800' });
    expect(await form.submit()).toBe(false);
    expect(calls('adjustPartnerOpeningBalance')).toEqual([]);
    expect(form.store.get()).toMatchObject({
      target: '2800',
      opening: { snapshot: { openingBalance: 2500 } },
    });
    expect(form.desk.store.get().error).toBe('期初已被其他设备修改，本次调整未保存，请重新修改');
    expect(await form.submit()).toBe(true);
  });
});
