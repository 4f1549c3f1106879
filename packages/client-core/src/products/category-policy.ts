import type { Database } from '@marwinto/object-store';
import { UNCATEGORIZED_CATEGORY_NAME } from '@marwinto/shared/tenant';
import { Color, ProductCategory, Size } from '../database/index.ts';
import { findActiveByName } from '../master-data/index.ts';
import { DEFAULT_COLOR, DEFAULT_SIZE } from '../sku-materialisation/index.ts';

const SEED_MASTER_DATA_NOT_READY_MESSAGE = '基础资料尚未同步完成，请稍后重试或手动同步';

export interface SeedMasterData {
  readonly uncategorizedCategoryId: string;
  readonly defaultColorId: string;
  readonly defaultSizeId: string;
}

/** Every product has a category: the one chosen, or the one that each tenant gets from the server. */
export class ProductCategoryPolicyService {
  private readonly database: Database;

  constructor(database: Database) {
    this.database = database;
  }

  getRequiredUncategorizedCategoryId(tenantId: string): string {
    const category = findActiveByName(this.database, ProductCategory, tenantId, UNCATEGORIZED_CATEGORY_NAME);
    if (!category) throw new Error('未分类分类尚未同步，请先完成基础资料同步后重试');
    return category.id;
  }

  resolveProductCategoryId(tenantId: string, categoryId: string | null | undefined): string {
    return categoryId || this.getRequiredUncategorizedCategoryId(tenantId);
  }
}

/** Throws when the first master data are missing. It creates none: a second set would only clash with the server's. */
export function ensureSeedMasterDataReady(database: Database, tenantId: string): SeedMasterData {
  const category = findActiveByName(database, ProductCategory, tenantId, UNCATEGORIZED_CATEGORY_NAME);
  const color = findActiveByName(database, Color, tenantId, DEFAULT_COLOR);
  const size = findActiveByName(database, Size, tenantId, DEFAULT_SIZE);
  if (!category || !color || !size) throw new Error(SEED_MASTER_DATA_NOT_READY_MESSAGE);
  return { uncategorizedCategoryId: category.id, defaultColorId: color.id, defaultSizeId: size.id };
}
