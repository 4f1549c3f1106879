import { ALL_PERMISSIONS } from '@marwinto/shared/access';

export interface PresetRole {
  readonly code: string;
  readonly name: string;
  readonly permissions: readonly string[];
}

export const OWNER_ROLE: PresetRole = { code: 'owner', name: '老板', permissions: ALL_PERMISSIONS };

export const CASHIER_ROLE: PresetRole = {
  code: 'clerk',
  name: '店员',
  permissions: [
    'goods.product.view',
    'goods.inventory_check.view',
    'sales.view',
    'sales.create',
    'sales.return',
    'customer.view',
    'customer.create',
    'customer.recharge',
    'sensitive.inventory.view',
    'settings.print.view',
  ],
};

export const STOCK_KEEPER_ROLE: PresetRole = {
  code: 'stock_keeper',
  name: '仓管',
  permissions: [
    'goods.product.view',
    'goods.product.create',
    'goods.product.edit',
    'goods.purchase.view',
    'goods.purchase.create',
    'goods.purchase.view_supplier',
    'goods.inventory_check.view',
    'goods.inventory_check.create',
    'goods.inventory_transfer.view',
    'goods.inventory_transfer.create',
    'goods.spec_master.create',
    'sensitive.inventory.view',
    'sensitive.price.purchase',
    'settings.print.view',
  ],
};

export const PRESET_ROLES = [OWNER_ROLE, CASHIER_ROLE, STOCK_KEEPER_ROLE] as const;
