import type { PurchasePricingConfig } from '@marwinto/shared/server-api';
import { canPerformSyncWrite } from '@marwinto/shared/write-policy';
import { ValidationError } from '../../database/index.ts';
import type { PurchaseLine } from '../purchase-line.ts';
import { inspectPurchaseDraftSubmission } from './draft.ts';

/** The changes that a purchase makes to the catalogue besides the stock. */
export interface PurchaseCreateIntent {
  readonly pricingConfig: PurchasePricingConfig | undefined;
  /** Whether the goods' prices in the catalogue follow the purchase. */
  readonly writebackEnabled: boolean;
  readonly writebackDisabledReason?: 'missing_pricing_config' | 'missing_products_update_permission';
  readonly draftItemCount: number;
}

/** Refuses new products that aren't complete, before anything is read. */
export function buildPurchaseCreateIntent(
  {
    items,
    purchasePricingConfig: pricingConfig,
  }: {
    readonly items: readonly PurchaseLine[];
    readonly purchasePricingConfig?: PurchasePricingConfig | undefined;
  },
  permissions: readonly string[],
): PurchaseCreateIntent {
  const drafts = items.filter(({ isNewProductDraft }) => isNewProductDraft === true);
  if (drafts.length > 0 && !pricingConfig) {
    throw new ValidationError('[PurchaseCreateIntent] 进货新品建档缺少定价配置');
  }
  for (const line of drafts) if (line.productBusinessId) assertDraftIsComplete(line);

  const writebackEnabled = shouldRunPurchaseMasterDataWriteback(permissions, pricingConfig);
  return {
    pricingConfig,
    writebackEnabled,
    ...(!writebackEnabled && {
      writebackDisabledReason: pricingConfig
        ? 'missing_products_update_permission'
        : 'missing_pricing_config',
    }),
    draftItemCount: drafts.length,
  };
}

export function shouldRunPurchaseMasterDataWriteback(
  permissions: readonly string[],
  pricingConfig: PurchasePricingConfig | undefined,
): boolean {
  const update = { table: 'products', operation: 'update', record: { eventType: 'updated' } } as const;
  return pricingConfig !== undefined && canPerformSyncWrite(permissions, update);
}

function assertDraftIsComplete(line: PurchaseLine): void {
  const inspection = inspectPurchaseDraftSubmission(line);
  if (inspection.ok) return;
  const label = line.productCode || line.productBusinessId;
  switch (inspection.code) {
    case 'retail_required':
      throw new ValidationError(`「${label}」售价无效`);
    case 'matrix_missing':
    case 'matrix_empty':
      throw new ValidationError(`「${label}」规格尚未完成，请补充规格`);
    default:
      throw new ValidationError(`「${label}」草稿数据不完整，请重新添加商品`);
  }
}
