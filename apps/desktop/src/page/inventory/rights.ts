import { matchesPermission, type Permission } from '@marwinto/shared/access';

export interface InventoryRights {
  readonly canCheck: boolean;
  readonly canTransfer: boolean;
  readonly seesChecks: boolean;
  readonly seesTransfers: boolean;
}

export function rightsOf(permissions: readonly string[]): InventoryRights {
  const has = (code: Permission): boolean => matchesPermission(permissions, code);
  return {
    canCheck: has('goods.inventory_check.create'),
    canTransfer: has('goods.inventory_transfer.create'),
    seesChecks: has('goods.inventory_check.view'),
    seesTransfers: has('goods.inventory_transfer.view'),
  };
}
