import type { SpecAxisLabelsInput } from '@marwinto/shared/sku';
import { useLayoutEffect } from 'react';
import { useDelayed, useStore } from '../../state/index.ts';
import type { BillScene } from '../lines/index.ts';
import type { BillModel } from './bill-model.ts';
import { BillRow } from './bill-row.tsx';
import { stopsOf } from './field-keys.ts';

export interface BillLinesProps {
  readonly bill: BillModel;
  readonly specAxisLabels?: SpecAxisLabelsInput;
  readonly onSpecs?: ((productId: string) => void) | undefined;
  /** The line that had the keyboard is gone. */
  readonly onRemoved: () => void;
}

/** The lines of a bill, within a `<Bill>`. */
export function BillLines({ bill, ...rowProps }: BillLinesProps) {
  const { lines, wanted } = useStore(bill.store);
  const isQuoteSlow = useDelayed(lines.some(({ quoteStatus }) => quoteStatus === 'loading'));

  // A product that was just taken gets the keys once its fields are there, which a quote may have to bring first.
  // biome-ignore lint/correctness/useExhaustiveDependencies: new lines may bring the fields.
  useLayoutEffect(() => {
    const field = wanted && firstFieldOf(bill.scene, wanted);
    if (!field) return;
    field.focus();
    bill.want(undefined);
  }, [bill, lines, wanted]);

  return lines.map((line) => (
    <BillRow
      key={line.productId}
      bill={bill}
      line={line}
      isQuoting={isQuoteSlow && line.quoteStatus === 'loading'}
      isWanted={line.productId === wanted}
      {...rowProps}
    />
  ));
}

/** The first quantity of a product on the bill that is in sight; of an open line that of its first size. */
function firstFieldOf(scene: BillScene, productId: string): HTMLElement | undefined {
  const markers = document.querySelectorAll(
    `[data-scene="${scene}"][data-product="${CSS.escape(productId)}"]`,
  );
  const lines = [...markers].map((marker) => marker.closest('li'));
  const line = lines.find((each) => each?.checkVisibility());
  return line ? stopsOf(line).find((stop) => stop instanceof HTMLInputElement) : undefined;
}
