import { type Database, eq, oneOf, type RowOf } from '@marwinto/object-store';
import { addQuantities } from '@marwinto/shared/money';
import type { StockMovement } from '../../database/index.ts';
import type { ProductPackContext } from '../../reads/index.ts';
import {
  type MovementNavigation,
  type PartnerKind,
  REFERENCE_TYPE_TO_CATEGORY,
  type ReferenceCategoryId,
  referenceCategoryOf,
} from './references.ts';

type MovementRow = RowOf<StockMovement>;

export interface StockMovementSnapshot {
  readonly id: string;
  readonly type: string;
  /** The signed quantity in base units. */
  readonly quantity: number;
  readonly referenceType: string | null;
  readonly referenceNo: string | null;
  /** Epoch milliseconds. */
  readonly operatedAt: number;
  readonly sku: string | null;
  readonly skuBusinessId: string;
  readonly isPackPrice: boolean;
  readonly packRatio: number | null;
  readonly packUnitName: string | null;
}

/** A movement with the document that caused it. */
export interface EnrichedStockMovement {
  readonly movement: StockMovementSnapshot;
  readonly partnerType?: PartnerKind;
  readonly partnerName?: string;
  /** `客户：张三` */
  readonly secondaryLabel: string;
  readonly navigation?: MovementNavigation;
}

export interface StockMovementView {
  /** The movements, the newest first. */
  readonly movements: readonly EnrichedStockMovement[];
  readonly currentStock: number;
  /** Present when a product was named. */
  readonly catalog?: ProductPackContext;
}

interface Shop {
  readonly tenantId: string;
  readonly shopId: string;
}

interface SourceDocument {
  readonly id: string;
  readonly partnerName: string;
}

type Sources = ReadonlyMap<ReferenceCategoryId, ReadonlyMap<string, SourceDocument>>;

/** Names the documents behind movements of one SKU, and merges the lines of each. */
export function enrichStockMovements(
  database: Database,
  shop: Shop,
  rows: readonly MovementRow[],
): EnrichedStockMovement[] {
  if (rows.length === 0) return [];
  const sources = readSources(database, shop, rows);
  return aggregateMovements(rows.map((row) => enrich(row, sources)));
}

function readSources(database: Database, { tenantId, shopId }: Shop, rows: readonly MovementRow[]): Sources {
  const billNos = new Map<ReferenceCategoryId, Set<string>>();
  for (const { reference_type, reference_no } of rows) {
    const category = REFERENCE_TYPE_TO_CATEGORY.get(reference_type ?? '');
    if (!category || !reference_no) continue;
    billNos.set(category, (billNos.get(category) ?? new Set()).add(reference_no));
  }
  return new Map(
    Array.from(billNos, ([category, numbers]) => {
      const { table, partner } = referenceCategoryOf(category);
      const heads = database
        .collectionNamed(table)
        .query(
          eq('tenant_id', tenantId),
          eq('shop_id', shopId),
          eq('is_latest', true),
          eq('is_deleted', false),
          oneOf('bill_no', [...numbers]),
        )
        .rows();
      const documents = heads.map((head) => {
        const partnerName = String((partner && head[partner.column]) || '');
        return [String(head.bill_no), { id: head.id, partnerName }] as const;
      });
      return [category, new Map(documents)];
    }),
  );
}

function enrich(row: MovementRow, sources: Sources): EnrichedStockMovement {
  const movement = toSnapshot(row);
  const categoryId = REFERENCE_TYPE_TO_CATEGORY.get(row.reference_type ?? '');
  if (!categoryId) return { movement, secondaryLabel: '相关方：-' };

  const { partner, screen, param, opensByBillNo } = referenceCategoryOf(categoryId);
  const source = sources.get(categoryId)?.get(row.reference_no ?? '');
  const partnerName = source?.partnerName;
  const target = opensByBillNo ? row.reference_no : source?.id;
  return {
    movement,
    ...(partner && { partnerType: partner.type }),
    ...(partnerName && { partnerName }),
    secondaryLabel: `${partner?.label ?? '相关方'}：${partnerName || '-'}`,
    ...(target && { navigation: { screen, params: { [param]: target } } }),
  };
}

function toSnapshot(row: MovementRow): StockMovementSnapshot {
  return {
    id: row.id,
    type: row.type,
    quantity: row.quantity,
    referenceType: row.reference_type,
    referenceNo: row.reference_no,
    operatedAt: row.operated_at,
    sku: row.sku,
    skuBusinessId: row.sku_business_id,
    isPackPrice: row.is_pack_price ?? false,
    packRatio: row.pack_ratio,
    packUnitName: row.pack_unit_name,
  };
}

/** One entry for all lines of a document that move a SKU the same way. The newest of them stands for the others. */
function aggregateMovements(entries: readonly EnrichedStockMovement[]): EnrichedStockMovement[] {
  const groups = Map.groupBy(
    entries.filter(({ movement }) => movement.referenceNo),
    ({ movement: { skuBusinessId, referenceType, referenceNo, type } }) =>
      [skuBusinessId, referenceType ?? '', referenceNo, type].join('|'),
  );
  const merged = [...groups.values()].flatMap((group) =>
    group.slice(0, 1).map((first) => {
      const quantity = addQuantities(...group.map(({ movement }) => movement.quantity));
      return { ...first, movement: { ...first.movement, quantity } };
    }),
  );
  const single = entries.filter(({ movement }) => !movement.referenceNo);
  return [...merged, ...single].sort((left, right) => right.movement.operatedAt - left.movement.operatedAt);
}
