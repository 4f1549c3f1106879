import type { ShopRole } from '../accounts/invitations.ts';
import type { Backend } from '../backend.ts';
import { notFound } from '../http/refusal.ts';

/** Gives the user exactly these roles; others come to an end. */
export function assignShops(
  { rows, random }: Backend,
  staff: {
    readonly tenantId: string;
    readonly userId: string;
    readonly shopRoles: readonly ShopRole[];
    readonly createdBy: string;
    readonly at: number;
  },
) {
  const { tenantId, userId, shopRoles } = staff;
  for (const { shopId, roleId } of shopRoles) {
    if (rows.get('shops', tenantId, shopId)?.isDeleted !== false) throw notFound('门店不存在');
    if (rows.get('roles', tenantId, roleId)?.isDeleted !== false) throw notFound('角色不存在');
  }
  const before = new Map(
    rows.selectLive('user_shops', tenantId, { user_id: userId }).map((row) => [row.shopId, row] as const),
  );
  const assigned = shopRoles.map(({ shopId, roleId, isDefault }) => {
    const current = before.get(shopId);
    before.delete(shopId);
    if (current) return rows.change('user_shops', current, { roleId, isDefault });
    return rows.put('user_shops', {
      id: random.id(),
      tenantId,
      userId,
      shopId,
      roleId,
      isDefault,
      isDeleted: false,
      createdBy: staff.createdBy,
      createdAt: staff.at,
    });
  });
  for (const row of before.values()) rows.change('user_shops', row, { isDeleted: true });
  return assigned;
}
