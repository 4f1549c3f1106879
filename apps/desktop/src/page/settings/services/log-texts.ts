import type { OperationLogEntry } from '@marwinto/shared/bridge';

export const LOG_MODULES: Readonly<Record<string, string>> = {
  product: '商品',
  customer: '客户',
  supplier: '供应商',
  order: '单据',
  finance: '资金',
  inventory: '库存',
};

const OPERATIONS: Readonly<Record<string, string>> = { create: '新建', update: '修改', delete: '删除' };

/** Actions that the kind of operation and the module don't describe. */
const ACTIONS: Readonly<Record<string, string>> = {
  rename_product_code: '改款号',
  restore_customer_for_create: '恢复客户',
  adjust_customer_opening_balance: '调整客户期初',
  adjust_supplier_opening_balance: '调整供应商期初',
};

export function describeOperation({ action, operationType, module }: OperationLogEntry): string {
  const operation = OPERATIONS[operationType];
  const subject = LOG_MODULES[module];
  return ACTIONS[action] ?? (operation && subject ? operation + subject : action || operationType);
}
