/*
 * Checks through a running server who may change which section, and that goods cannot end up
 * counted in the unit in which they are packed. The owner's till is shared by both tests.
 */
import type { SettingsPatch, SettingsSection, SystemRoleDto } from '@marwinto/shared/server-api';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { created, Desk } from '../testing/desk.ts';
import { type OpenServer, openServer } from '../testing/open-server.ts';
import type { Till } from '../testing/till.ts';

let server: OpenServer;
let owner: Till;

beforeAll(async () => {
  server = await openServer();
  owner = await server.signIn();
});
afterAll(() => server.close());

/**
 * Saves one section for the given till in its own shop and resolves to the section's new value.
 */
const save = <Section extends SettingsSection>(
  { client, shopId }: Till,
  section: Section,
  patch: SettingsPatch<Section>,
) => client.patchSettings({ section, patch }, { shopId });

it('takes each section from those who may change it', async () => {
  const inShop = { shopId: owner.shopId };
  // These two rights cover `pack-unit` and `new-arrivals`, but neither `print`, which needs the
  // right to everything, nor `purchase-pricing`, which has its own.
  const permissions = ['settings.merchant.edit', 'new_arrivals.create'];
  const role = await owner.client.command(
    'org.createRole',
    { name: '店长', permissions },
    { ...inShop, idempotencyKey: 'role' },
  );
  const shopRoles = [{ ...inShop, roleId: (role as SystemRoleDto).id, isDefault: true }];
  const phone = '13922222222';
  await owner.client.command('org.addStaff', { phone, name: '小李', shopRoles }, inShop);
  const manager = await server.signIn('m', phone);

  expect(await save(manager, 'pack-unit', { enabled: true })).toEqual({ enabled: true });
  expect(await save(manager, 'new-arrivals', { visibleToPeers: false })).toMatchObject({
    visibleToPeers: false,
  });
  const ownCode = save(manager, 'print', { paymentQrPayload: 'wxp://manager' });
  await expect(ownCode).rejects.toMatchObject({ status: 403, message: '仅超级管理员可修改此设置' });
  const markup = save(manager, 'purchase-pricing', { markupRatePercent: 10, tailDigit: null });
  await expect(markup).rejects.toMatchObject({ status: 403 });
});

it('counts no goods in the unit in which they are packed', async () => {
  const desk = new Desk(owner);
  const { goods, changes } = desk.product('A100');
  const pack = (packUnitName: string) =>
    desk.row('product_unit_conversions', {
      productBusinessId: goods.productId,
      packUnitName,
      packRatio: 12,
    });
  // Moves away from 件 first. If that were still the default unit, choosing it below would be no
  // change and would pass unchecked.
  await save(owner, 'base-unit', { defaultUnit: '双' });
  await owner.push({ ...changes, ...created({ product_unit_conversions: [pack('件')] }) });
  const refusal = {
    status: 409,
    code: 'DOMAIN_RULE_REJECTED',
    message: '已有商品以「件」为包装单位，不能设为默认基本单位',
  };
  await expect(save(owner, 'base-unit', { defaultUnit: '件' })).rejects.toMatchObject(refusal);
  // A reset leads back to 件 and must be refused just like choosing it by name.
  await expect(save(owner, 'base-unit', { reset: true })).rejects.toMatchObject(refusal);
  // The unit stays the same, so new presets are accepted although 件 is still a pack unit.
  expect(await save(owner, 'base-unit', { defaultUnit: '双', presets: ['条'] })).toMatchObject({
    defaultUnit: '双',
  });
});
