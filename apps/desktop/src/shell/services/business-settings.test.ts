import type { BusinessOptionsInput } from '@marwinto/shared/bridge';
import { bootstrap, shop } from '@marwinto/shared/server-api/testing';
import { describe, expect, it } from 'vitest';
import {
  type Answers,
  answered,
  loginData,
  OTHER_SHOP,
  offline,
  openSession,
  refused,
} from '../session/testing/signed-in.ts';
import {
  readBusinessSettingsFromSession,
  updateBusinessOptionsInSession,
  updateTenantPackUnitSettingsInSession,
  updateTenantPrintSettingsInSession,
  updateTenantSpecAxisLabelsSettingsInSession,
} from './business-settings.ts';
import { ensureTicketPrintContextInSession } from './ticket-context.ts';

const { tenantId } = loginData.user;
const allSettings = answered({ settings: bootstrap.settings });
const labels = { color: '花色', size: '规格' };
const savedLabels = answered({ section: 'spec-axis-labels', value: labels });
const retailOff: BusinessOptionsInput = { kind: 'retail', value: { enabled: false } };
const savedRetail = answered({ section: 'retail-settlement', value: { enabled: false, everEnabled: true } });

function open(answers: Answers, { isOwner = true, permissions = ['sales.create'] } = {}) {
  const role = { ...shop.role, permissions };
  const user = { ...loginData.user, isSuperAdmin: isOwner, shops: [{ ...shop, role }, OTHER_SHOP] };
  const opened = openSession(answers, { stored: { ...loginData, user, catalogVerified: true } });
  return { ...opened, host: opened.session };
}

describe('the business settings', () => {
  it('come from the server, and stay known without it', async () => {
    const { host, server } = open({ 'settings.get': allSettings });
    expect(await readBusinessSettingsFromSession(host)).toMatchObject({
      online: true,
      tenantBarcode: { enabled: true },
      shopPurchasePricing: { markupRatePercent: 50 },
      permissions: { canEditMerchant: true, canEditPricing: true, isSuperAdmin: true },
    });
    const wifiLoginPage = { status: 200, body: null };
    for (const nobody of [offline, refused(503, ''), refused(429, 'RATE_LIMITED'), wifiLoginPage]) {
      server['settings.get'] = nobody;
      expect(await readBusinessSettingsFromSession(host)).toMatchObject({
        online: false,
        tenantPrint: null,
        tenantBarcode: null,
        retailSettlement: { enabled: true },
        tenantMeasure: { enabledDimensions: ['weight'] },
      });
    }
  });

  it.each([
    [['sales.create'], null],
    [['sensitive.price.purchase'], { markupRatePercent: 50 }],
    [['settings.pricing.edit'], { markupRatePercent: 50 }],
  ])('tell the markup, and so what goods cost, with %j: %j', async (permissions, pricing) => {
    const { host } = open({ 'settings.get': allSettings }, { isOwner: false, permissions });
    const { shopPurchasePricing } = await readBusinessSettingsFromSession(host);
    if (pricing) expect(shopPurchasePricing).toMatchObject(pricing);
    else expect(shopPurchasePricing).toBeNull();
  });

  it('are not taken over after a change of shop, nor with a refused login', async () => {
    const { host, session, server, onRevoked } = open({});
    server['settings.get'] = async () => {
      await session.switchShop(OTHER_SHOP.id);
      return allSettings;
    };
    await expect(readBusinessSettingsFromSession(host)).rejects.toThrow('会话已切换，请重试');
    expect(session.caches.tenantPrintByTenant.size).toBe(0);
    server['settings.get'] = refused(401, 'AUTH_EXPIRED', '登录已过期');
    await expect(readBusinessSettingsFromSession(host)).rejects.toThrow('登录已过期');
    expect(onRevoked).toHaveBeenCalledOnce();
  });
});

describe('saving', () => {
  it('asks for the right first', async () => {
    const { host, v2Request } = open({}, { isOwner: false, permissions: ['settings.merchant.edit'] });
    await expect(updateTenantPrintSettingsInSession(host, { salesReceiptFooterContact: '' })).rejects.toThrow(
      '仅超级管理员可修改租户小票打印设置',
    );
    await expect(updateBusinessOptionsInSession(host, retailOff)).rejects.toThrow('仅超级管理员可修改此设置');
    expect(v2Request).not.toHaveBeenCalled();
  });

  it('needs the server', async () => {
    const { host } = open(
      { 'settings.patch': offline },
      { isOwner: false, permissions: ['settings.merchant.edit'] },
    );
    await expect(updateTenantPackUnitSettingsInSession(host, { enabled: true })).rejects.toThrow(
      '保存包装单位设置需要联网',
    );
  });

  it('names the axes anew at once', async () => {
    const { host, session } = open({ 'settings.patch': savedLabels });
    expect(await updateTenantSpecAxisLabelsSettingsInSession(host, labels)).toEqual(labels);
    expect(session.caches.specAxisLabelsByTenant.get(tenantId)).toEqual(labels);
  });

  it('sends what may be changed, and answers all settings', async () => {
    const { host, sent } = open({ 'settings.patch': savedRetail, 'settings.get': allSettings });
    const value = { enabled: false, everEnabled: true };
    expect(await updateBusinessOptionsInSession(host, { kind: 'retail', value })).toMatchObject({
      online: true,
    });
    expect(sent('settings.patch')).toMatchObject([
      { data: { section: 'retail-settlement', patch: { enabled: false } } },
    ]);
    expect(sent('settings.patch')[0]?.data).not.toHaveProperty('patch.everEnabled');
    const unknown = { kind: 'toString', value } as unknown as BusinessOptionsInput;
    await expect(updateBusinessOptionsInSession(host, unknown)).rejects.toThrow('未知设置');
  });

  it.each([
    ['the connection is lost', offline],
    ['the server has a fault', refused(500, 'INTERNAL_ERROR')],
    ['the login is refused', refused(401, 'AUTH_EXPIRED')],
  ])('has succeeded, although afterwards %s', async (_case, failure) => {
    const { host, server } = open({ 'settings.patch': savedRetail, 'settings.get': allSettings });
    await readBusinessSettingsFromSession(host);
    server['settings.get'] = failure;
    expect(await updateBusinessOptionsInSession(host, retailOff)).toMatchObject({
      online: true,
      retailSettlement: { enabled: false },
      tenantBarcode: { enabled: true },
    });
  });
});

describe('the context of a ticket', () => {
  const print = answered({ section: 'print', value: bootstrap.settings?.print });

  it('is completed by the server, each setting once', async () => {
    const { host, session, server, sent } = open({});
    session.caches.specAxisLabelsByTenant.set(tenantId, labels);
    server['settings.get'] = offline;
    expect(await ensureTicketPrintContextInSession(host)).toEqual({
      shopName: '一号店',
      specAxisLabels: labels,
    });
    server['settings.get'] = print;
    const context = await ensureTicketPrintContextInSession(host);
    expect(context).toMatchObject({ salesReceiptFooterContact: '电话 123', showCustomerPhone: true });
    expect(context).not.toHaveProperty('wechatQrPayload');
    expect(await ensureTicketPrintContextInSession(host)).toEqual(context);
    expect(sent('settings.get').map(({ params }) => params)).toEqual([
      { section: 'print' },
      { section: 'print' },
    ]);
  });

  it('is empty without a login', async () => {
    const { session } = openSession({}, { stored: null });
    expect(await session.ensureTicketPrintContext()).toEqual({});
  });
});
