import { boolean, creationTime, date, number, text, textOf } from '@marwinto/object-store';
import type { DocumentEventType } from '@marwinto/shared/documents';

/**
 * Groups of columns that tables share. A table is one class in the module of its subject and one entry in
 * `registry.ts`. It spreads the groups that fit, then lists its own columns; a column listed after a group replaces
 * the group's:
 *
 *     export class Color extends model('colors', {
 *       ...synchronised,
 *       name: text,
 *       sort_order: number,
 *       hex_code: text.optional,
 *     }) {}
 *
 * A column gets an index of its own (`indexed`) when a query looks rows up by it that no index of `indexes.ts` serves.
 */

/** The columns of every table that is exchanged with the server, but for `tenants` and `users`, which have fewer. */
export const synchronised = {
  tenant_id: text,
  is_deleted: boolean,
  created_at: creationTime,
  /** The server's time; 0 on a row that the server has not sent yet. */
  last_modified: date.readonly,
};

/** The place of a row in its chain of versions. */
export const version = {
  sequence: number,
  event_type: textOf<DocumentEventType>(),
  is_latest: boolean,
  event_id: text,
  prev_event_id: text.optional,
};

/** The one row of a product, a SKU or a supplier link, which is changed in place. */
export const productHead = {
  ...synchronised,
  ...version,
  event_type: text,
  /** The unique index on live rows holds this column too, but serves only queries that repeat its condition. */
  business_id: text.indexed,
};

/** One version of a document. Tables get these columns from `documentModel`. */
export const documentHeader = {
  ...synchronised,
  ...version,
  shop_id: text,
  bill_no: text.indexed,
  status: text,
  total_quantity: number,
  remark: text.optional,
  operated_by: text,
  created_by: text,
  cancelled_at: date.optional,
  cancelled_by: text.optional,
  cancelled_reason: text.optional,
};

/** How a line was entered: by the piece, by the pack or in a measure unit. Its prices are per base unit in any case. */
export const packForm = {
  is_pack_price: boolean,
  pack_ratio: number.optional,
  pack_unit_name: text.optional,
};

/** One version of a document's line, with the names of its goods as they were then; from `documentLineModel`. */
export const documentLine = {
  ...synchronised,
  ...version,
  ...packForm,
  shop_id: text,
  bill_no: text.indexed,
  line_business_id: text,
  sort_order: number,
  sku_business_id: text.indexed,
  product_business_id: text.optional,
  product_code: text,
  sku: text,
  color_name: text,
  size_name: text,
};
