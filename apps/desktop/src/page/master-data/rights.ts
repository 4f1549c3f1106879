import { hasAnyPermission } from '@marwinto/shared/access';
import type { DictionaryType } from '@marwinto/shared/bridge';

/** What the user may do with the names of one kind. The application refuses the rest on its own. */
export interface MasterDataRights {
  readonly canAdd: boolean;
  readonly canRename: boolean;
  readonly canDelete: boolean;
}

export function rightsOf(type: DictionaryType, permissions: readonly string[]): MasterDataRights {
  const may = (...codes: readonly string[]) => hasAnyPermission(permissions, codes);
  if (type === 'customer_tag') {
    const canEdit = may('customer.edit');
    const canAdd = canEdit || may('customer.create', 'sales.create', 'sales.return');
    return { canAdd, canRename: canEdit, canDelete: canEdit };
  }
  const area = type === 'category' ? 'goods.product' : 'goods.spec_master';
  return {
    // Whoever buys or sells a new colour or size names it on the way.
    canAdd: may(`${area}.create`) || (type !== 'category' && may('goods.purchase.create', 'sales.create')),
    canRename: may(`${area}.edit`),
    canDelete: may(`${area}.delete`),
  };
}
