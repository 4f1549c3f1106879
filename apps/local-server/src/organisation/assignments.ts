import type { ShopRole } from '../accounts/invitations.ts';
import type { Backend } from '../backend.ts';
import { notFound } from '../http/refusal.ts';

export function requireShopsAndRoles(
  { rows }: Pick<Backend, 'rows'>,
  tenantId: string,
  shopRoles: readonly ShopRole[],
): void {
  for (const { shopId, roleId } of shopRoles) {
    if (rows.get('shops', tenantId, shopId)?.isDeleted !== false) throw notFound('门店不存在');
    if (rows.get('roles', tenantId, roleId)?.isDeleted !== false) throw notFound('角色不存在');
  }
}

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
  const { tenantId, userId } = staff;
  requireShopsAndRoles({ rows }, tenantId, staff.shopRoles);
  const before = new Map(
    rows.selectLive('user_shops', tenantId, { user_id: userId }).map((row) => [row.shopId, row] as const),
  );
  const assigned = withOneDefault(staff.shopRoles).map(({ shopId, roleId, isDefault }) => {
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

/** One role in each shop, and one shop to begin in. */
function withOneDefault(shopRoles: readonly ShopRole[]): readonly ShopRole[] {
  const byShop = [...new Map(shopRoles.map((role) => [role.shopId, role])).values()];
  const first = byShop.find(({ isDefault }) => isDefault) ?? byShop[0];
  return byShop.map((role) => ({ ...role, isDefault: role === first }));
}
