import { addQuantities, safeAdd } from '@marwinto/shared/money';
import { formatPrintQuantityColumn } from '@marwinto/shared/pricing';
import { packQuantityFromBase, UNNAMED_PIECE_UNIT } from '@marwinto/shared/units';
import type { SalesOrderPrintItem } from './options.ts';

const SPEC_SEPARATOR = ', ';

type QuantityFormat = (item: SalesOrderPrintItem) => string;

/** Prints the colours and sizes of a product as one line, with the quantity behind each of them. */
export function mergeSalesOrderItemsBySpec(items: readonly SalesOrderPrintItem[]): SalesOrderPrintItem[] {
  return Array.from(Map.groupBy(items, mergeKey).values(), mergeGroup);
}

/** Two lines can be merged when they agree in all of these fields. */
function mergeKey(item: SalesOrderPrintItem): string {
  return JSON.stringify([
    item.productBusinessId,
    item.code,
    item.unitPrice,
    item.isPackPrice,
    item.packRatio,
    item.packUnitName,
    item.baseUnitName,
    item.showBaseUnitPriceSuffix,
    item.isRepurchase,
    item.barcode,
  ]);
}

function mergeGroup(group: readonly SalesOrderPrintItem[]): SalesOrderPrintItem {
  const [first, ...others] = group;
  if (!first) throw new Error('A group of lines is never empty');
  if (others.length === 0) return first;
  const quantity = addQuantities(...group.map((item) => item.quantity));
  const formatQuantity = specQuantityFormat(first, quantity, group);
  const specs = group.map((item) => [item.colorSize?.trim(), formatQuantity(item)].filter(Boolean).join('/'));
  return {
    ...first,
    quantity,
    amount: safeAdd(...group.map((item) => item.amount)),
    colorSize: group.some((item) => item.colorSize?.trim()) ? specs.join(SPEC_SEPARATOR) : undefined,
  };
}

/** Counts packs when all quantities are whole packs. Otherwise a line that counts packs names the pieces. */
function specQuantityFormat(
  { isPackPrice, packRatio, baseUnitName, usualUnitName = UNNAMED_PIECE_UNIT }: SalesOrderPrintItem,
  total: number,
  group: readonly SalesOrderPrintItem[],
): QuantityFormat {
  const isWholePacks = (quantity: number) => packQuantityFromBase(quantity, packRatio) !== undefined;
  const inPieces: QuantityFormat = ({ quantity }) => formatPrintQuantityColumn({ baseQty: quantity });
  if (!isPackPrice || !isWholePacks(total)) return inPieces;
  if (group.every(({ quantity }) => isWholePacks(quantity))) {
    return ({ quantity }) =>
      formatPrintQuantityColumn({ baseQty: quantity, isPackPrice, ratio: packRatio, showUnit: false });
  }
  return (item) => inPieces(item) + (baseUnitName ?? usualUnitName);
}
