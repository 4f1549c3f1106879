import { hasAnyPermission, type Permission } from '@marwinto/shared/access';
import type { DictionaryType } from '@marwinto/shared/bridge';

/** The user's rights on the names of one kind, for the screen. The application checks them itself. */
export interface MasterDataRights {
  readonly canAdd: boolean;
  readonly canRename: boolean;
  readonly canDelete: boolean;
}

export function rightsOf(type: DictionaryType, permissions: readonly string[]): MasterDataRights {
  const may = (...codes: readonly Permission[]) => hasAnyPermission(permissions, codes);
  if (type === 'customer_tag') {
    const canEdit = may('customer.edit');
    const canAdd = canEdit || may('customer.create', 'sales.create', 'sales.return');
    return { canAdd, canRename: canEdit, canDelete: canEdit };
  }
  const area = type === 'category' ? 'goods.product' : 'goods.spec_master';
  return {
    // A new colour or size may also be added while goods are bought or sold.
    canAdd: may(`${area}.create`) || (type !== 'category' && may('goods.purchase.create', 'sales.create')),
    canRename: may(`${area}.edit`),
    canDelete: may(`${area}.delete`),
  };
}
