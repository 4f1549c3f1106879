import { type SalesExchangeSettlement, validateSalesExchangeSettlementPolicy } from '@marwinto/shared/checks';
import {
  type PersistenceValidationResult,
  type SalesExchangePersistenceInput,
  validateInventoryCheckForPersistence,
  validateInventoryTransferForPersistence,
  validatePurchaseOrderForPersistence,
  validatePurchaseReturnForPersistence,
  validateSalesExchangeForPersistence,
  validateSalesOrderForPersistence,
} from '@marwinto/shared/validation';

/*
 * The services check every document by the same rules and list all that is wrong. These stop a command before that, with
 * the one sentence that the user needs first. Nothing means that the document is in order.
 */

export const validateSalesSubmitParams = submitCheck(validateSalesOrderForPersistence, '销售单数据不合法');
export const validatePurchaseSubmitParams = submitCheck(
  validatePurchaseOrderForPersistence,
  '进货单数据不合法',
);
export const validatePurchaseReturnSubmitParams = submitCheck(
  validatePurchaseReturnForPersistence,
  '采购退货单数据不合法',
);
export const validateInventoryTransferSubmitParams = submitCheck(
  validateInventoryTransferForPersistence,
  '调拨单数据不合法',
);
export const validateInventoryCheckSubmitParams = submitCheck(
  validateInventoryCheckForPersistence,
  '盘点单数据不合法',
);

export async function validateSalesExchangeSubmitParams(
  params: SalesExchangePersistenceInput,
  isWalkInRetail: boolean,
): Promise<string | undefined> {
  const finding = firstMessage(validateSalesExchangeForPersistence(params), '销售退换货单数据不合法');
  return finding ?? settlementFinding({ ...params, paidAmount: params.paidAmount ?? 0, isWalkInRetail });
}

function settlementFinding(settlement: SalesExchangeSettlement): string | undefined {
  try {
    validateSalesExchangeSettlementPolicy(settlement);
    return undefined;
  } catch (error) {
    return error instanceof Error ? error.message : '销售退换货结清规则校验失败';
  }
}

export function assertDocumentSubmitValid(message: string | null | undefined): void {
  if (message) throw new Error(message);
}

function submitCheck<Args extends readonly unknown[]>(
  validate: (...args: Args) => PersistenceValidationResult<unknown>,
  fallback: string,
): (...args: Args) => Promise<string | undefined> {
  return async (...args) => firstMessage(validate(...args), fallback);
}

function firstMessage(result: PersistenceValidationResult<unknown>, fallback: string): string | undefined {
  return result.ok ? undefined : result.issues[0]?.message || fallback;
}
