import { boolean, model, number, text, textOf } from '@marwinto/object-store';
import type { PartnerType, ProductStatus } from '@marwinto/shared/vocabulary';
import { synchronised } from './columns.ts';

/** Sums of the ledgers that are kept at hand. They can be rebuilt at any time and never leave the device. */

export class SkuInventoryBalance extends model('sku_inventory_balances', {
  tenant_id: text,
  shop_id: text,
  sku_business_id: text.indexed,
  product_business_id: text.indexed,
  quantity: number,
  total_in_quantity: number,
  total_out_quantity: number,
  updated_at: number,
}) {}

/** Carries what in-stock browsing filters and sorts by, so that it reads this table alone. */
export class ProductInventoryBalance extends model('product_inventory_balances', {
  tenant_id: text,
  shop_id: text,
  product_business_id: text.indexed,
  product_code: text,
  total_quantity: number,
  total_in_quantity: number,
  total_out_quantity: number,
  product_created_at: number,
  category_id: text.optional,
  status: textOf<ProductStatus>(),
  updated_at: number,
}) {}

/** Positive when a customer owes the shop, and when the shop owes a supplier. */
export class PartnerAccountBalance extends model('partner_account_balances', {
  tenant_id: text,
  shop_id: text,
  partner_type: textOf<PartnerType>(),
  partner_id: text.indexed,
  balance: number,
  updated_at: number,
}) {}

/** One row per tenant, whose id names the generation of its projection. */
const generation = {
  tenant_id: text,
  projection_version: number,
  initial_build_completed: boolean,
  needs_rebuild: boolean,
  updated_at: number,
};

export class InventoryProjectionMeta extends model('inventory_projection_meta', generation) {}

export class PartnerAccountProjectionMeta extends model('partner_account_projection_meta', generation) {}

/** The server's warnings of goods that run short. */
export class StockAlert extends model('stock_alerts', {
  ...synchronised,
  shop_id: text,
  /** The id of the SKU's row, not its business id. */
  sku_id: text.indexed,
  alert_type: text,
  status: text,
  current_quantity: number,
  deficit: number,
  handled_by: text.optional,
  handled_at: text.optional,
  solution: text.optional,
}) {}
