import { hasAnyPermission, matchesPermission, type Permission } from '@marwinto/shared/access';
import { canViewArchive } from '../../bills/index.ts';

export interface CounterRights {
  readonly canCreate: boolean;
  readonly canPrint: boolean;
  readonly canSearchCustomers: boolean;
  readonly canSearchCustomersFallback: boolean;
  readonly canViewProducts: boolean;
  readonly canViewSales: boolean;
}

export interface SalesRights extends CounterRights {
  readonly canReturn: boolean;
  readonly canVoidReceipts: boolean;
}

export function rightsOf(permissions: readonly string[]): SalesRights {
  const has = (code: Permission): boolean => matchesPermission(permissions, code);
  return {
    canCreate: has('sales.create'),
    canReturn: has('sales.return'),
    canVoidReceipts: has('sales.final_payment'),
    canViewSales: has('sales.view'),
    canPrint: has('settings.print.view'),
    canViewProducts: canViewArchive(permissions),
    canSearchCustomers: has('customer.view'),
    canSearchCustomersFallback: hasAnyPermission(permissions, ['sales.create', 'sales.return']),
  };
}
