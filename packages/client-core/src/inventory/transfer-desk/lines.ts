import type { Database } from '@marwinto/object-store';
import type { TransferItem } from '@marwinto/shared/bridge';
import { addQuantities } from '@marwinto/shared/money';
import {
  buildSkuAllocationKey,
  createMatrixSkuState,
  createSingleSkuState,
  createSkuAllocation,
} from '@marwinto/shared/sku';
import { isValidProductQuantity, toBaseQty } from '@marwinto/shared/units';
import { ValidationError } from '../../database/index.ts';
import { resolvePricedProductLine } from '../../document-lines/index.ts';
import {
  type CartItem,
  DEFAULT_COLOR,
  DEFAULT_SIZE,
  fetchNamedSkus,
  type NamedSku,
} from '../../sku-materialisation/index.ts';
import { type CountedGoods, findCountedGoods, type LineUnits } from '../counted-goods.ts';

/** A line of the transfer form in base units. */
export async function resolveTransferLine(
  database: Database,
  tenantId: string,
  line: TransferItem,
): Promise<CartItem> {
  const { productBusinessId, quantity = 0, sellByPack, allocations } = line;
  if (allocations?.some(({ registration }) => registration)) {
    const cells = allocations.map((cell) => ({ ...cell, unitPrice: 0 }));
    const options = { measureError: '暂不支持连续计量商品调拨', omitPrice: true };
    const input = { productBusinessId, quantity, unitPrice: 0, sellByPack, allocations: cells };
    return resolvePricedProductLine(database, tenantId, input, options);
  }
  const goods = findCountedGoods(database, tenantId, line);
  const { productCode, specMode, units } = goods;
  const moved =
    specMode === 'single'
      ? moveSingle(goods, line)
      : moveMatrix(goods, fetchNamedSkus(database, tenantId, [productBusinessId]), line);
  const { measureUnit, pack } = units;
  return { ...moved, ...pack, productBusinessId, productCode, specMode, unitPrice: 0, measureUnit };
}

function moveSingle({ skuIds, units }: CountedGoods, line: TransferItem) {
  const [skuBusinessId] = skuIds;
  if (!skuBusinessId || skuIds.length > 1 || line.allocations) {
    throw new ValidationError('请选择具有唯一基础规格的商品');
  }
  const quantity = toMoved(line.quantity, units, {
    invalid: '请填写大于零的有效调拨数量',
    invalidInBaseUnits: '换算后的调拨数量无效',
  });
  return { skuBusinessId, skuState: createSingleSkuState(skuBusinessId), quantity };
}

function moveMatrix(
  { skuIds, units }: CountedGoods,
  skus: readonly NamedSku[],
  { allocations = [] }: TransferItem,
) {
  if (allocations.length === 0) throw new ValidationError('多规格调拨请至少选择一个规格数量');
  const free = new Set(skuIds);
  if (!allocations.every(({ skuBusinessId }) => free.delete(skuBusinessId))) {
    throw new ValidationError('多规格调拨明细无效');
  }
  const namedSkus = new Map(skus.map((named) => [named.sku.business_id, named]));
  const messages = { invalid: '多规格调拨数量无效', invalidInBaseUnits: '换算后的多规格调拨数量无效' };
  const cells = allocations.map(({ skuBusinessId, quantity }) => {
    const { sku, colorName, sizeName } = namedSkus.get(skuBusinessId) ?? {};
    const color = { id: sku?.color_id || 'default-color', name: colorName || DEFAULT_COLOR };
    const size = { id: sku?.size_id || 'default-size', name: sizeName || DEFAULT_SIZE };
    return { color, size, quantity: toMoved(quantity, units, messages) };
  });
  const colors = new Map(cells.map(({ color }) => [color.id, color]));
  const sizes = new Map(cells.map(({ size }) => [size.id, size]));
  return {
    skuBusinessId: allocations[0]?.skuBusinessId,
    skuState: createMatrixSkuState({
      policy: 'required',
      catalog: { colors: [...colors.values()], sizes: [...sizes.values()] },
      allocations: Object.fromEntries(
        cells.map(({ color, size, quantity }) => [
          buildSkuAllocationKey(color.id, size.id),
          createSkuAllocation(color, size, quantity),
        ]),
      ),
    }),
    quantity: addQuantities(...cells.map(({ quantity }) => quantity)),
  };
}

function toMoved(
  quantity: number | undefined,
  { measureUnit, ratio }: LineUnits,
  messages: { readonly invalid: string; readonly invalidInBaseUnits: string },
): number {
  const isValid = (value: number | undefined): value is number =>
    isValidProductQuantity(value, { measureUnit }) && value !== undefined && value !== null && value > 0;
  if (!isValid(quantity)) throw new ValidationError(messages.invalid);
  const base = toBaseQty(quantity, ratio);
  if (!isValid(base)) throw new ValidationError(messages.invalidInBaseUnits);
  return base;
}
