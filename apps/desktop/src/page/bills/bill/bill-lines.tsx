import type { SpecAxisLabelsInput } from '@marwinto/shared/sku';
import { type ComponentType, type ReactNode, useLayoutEffect } from 'react';
import { isDialogOpen } from '../../keys/index.ts';
import { useDelayed, useStore } from '../../state/index.ts';
import type { BillScene, CartLine, CartSku } from '../lines/index.ts';
import { quantityNameOf } from '../spec-selection/index.ts';
import type { BillModel } from './bill-model.ts';
import { BillRow } from './bill-row.tsx';
import { stopsOf } from './field-keys.ts';
import { LongBillLines } from './long-bill-lines.tsx';
import type { RowProps } from './product-line.tsx';

export interface BillLinesProps {
  readonly bill: BillModel;
  readonly specAxisLabels?: SpecAxisLabelsInput;
  readonly onSpecs?: ((productId: string) => void) | undefined;
  /** The line that had the keyboard is gone. */
  readonly onRemoved: () => void;
  /** Draws a line in place of `BillRow`, where goods have no price. */
  readonly Row?: ComponentType<RowProps>;
}

/** A longer bill draws only the lines in sight. */
const MOST_DRAWN = 300;

/** The lines of a bill, within a `<Bill>`. */
export function BillLines({ bill, Row = BillRow, ...rowProps }: BillLinesProps) {
  const { lines, wanted, wantedSku } = useStore(bill.store);
  const wantedLine = lines.find(({ productId }) => productId === wanted);
  const sku = wantedLine?.skus.find(({ skuBusinessId }) => skuBusinessId === wantedSku);
  const isQuoteSlow = useDelayed(lines.some(({ quoteStatus }) => quoteStatus === 'loading'));

  useLayoutEffect(() => {
    bill.findLineInHand = () => findProductInHand(bill.scene);
  }, [bill]);

  // A product that was just taken gets the keys once its fields are there, which a quote may have to bring first, and no
  // dialog keeps them.
  useLayoutEffect(() => {
    const field = wanted && fieldOf(bill.scene, wanted, sku);
    if (!field || isDialogOpen()) return;
    field.focus();
    bill.want(undefined);
  });

  const renderLine = (line: CartLine): ReactNode => (
    <Row
      key={line.productId}
      bill={bill}
      line={line}
      isQuoting={isQuoteSlow && line.quoteStatus === 'loading'}
      isWanted={line === wantedLine}
      wantedColor={line === wantedLine ? sku?.colorName : undefined}
      {...rowProps}
    />
  );
  if (lines.length <= MOST_DRAWN) return lines.map(renderLine);
  return <LongBillLines lines={lines} wanted={wanted} renderLine={renderLine} />;
}

function findProductInHand(scene: BillScene): string | undefined {
  const line = document.activeElement?.closest('li');
  return line?.querySelector<HTMLElement>(`[data-scene="${scene}"]`)?.dataset.product;
}

/** The first quantity field of a product on the visible bill, or the field of the given SKU. */
function fieldOf(scene: BillScene, productId: string, sku: CartSku | undefined): HTMLElement | undefined {
  const markers = document.querySelectorAll(
    `[data-scene="${scene}"][data-product="${CSS.escape(productId)}"]`,
  );
  const lines = [...markers].map((marker) => marker.closest('li'));
  // Not asked of the browser, which would lay out the whole page for that, and once more for the focus.
  const line = lines.find((each) => each && !each.closest('[hidden]'));
  const stops = line ? stopsOf(line) : [];
  const name = sku && quantityNameOf(sku);
  // The first one of a closed line opens it: a quantity that is typed next must not become a price.
  return stops.find(({ ariaLabel }) => ariaLabel === name) ?? stops[0];
}
