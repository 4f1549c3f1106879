import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual';
import { Fragment, type ReactNode, useLayoutEffect, useMemo, useRef } from 'react';
import { KEPT_WHILE_HIDDEN } from '../../controls/index.ts';
import { type CartLine, type CartLines, isMatrixCartLine } from '../lines/index.ts';
import { matrixRowsOf } from './product-line.tsx';

export interface LongBillLinesProps {
  readonly lines: CartLines;
  /** The line that the keys go to next. */
  readonly wanted: string | undefined;
  readonly renderLine: (line: CartLine) => ReactNode;
}

/** A closed line, until one has been measured. */
const ROW_HEIGHT = 34;

/**
 * Draws the lines in sight and a few more, and the one that has the keyboard wherever it is: a count of thousands
 * scrolls as one of twenty.
 */
export function LongBillLines({ lines, wanted, renderLine }: LongBillLinesProps) {
  const start = useRef<HTMLLIElement>(null);
  const rowHeight = useRef(ROW_HEIGHT);
  const places = useMemo(() => new Map(lines.map(({ productId }, index) => [productId, index])), [lines]);
  const wantedIndex = wanted === undefined ? undefined : places.get(wanted);

  function extract(range: Range): number[] {
    const focused = places.get(productOf(document.activeElement?.closest('li')) ?? '');
    const shown = [focused, wantedIndex].filter((index) => index !== undefined);
    return [...new Set([...defaultRangeExtractor(range), ...shown])].sort((a, b) => a - b);
  }

  const virtualizer = useVirtualizer<HTMLElement, HTMLElement>({
    count: lines.length,
    getScrollElement: () => start.current?.parentElement ?? null,
    getItemKey: (index) => lines[index]?.productId ?? index,
    estimateSize: (index) => estimateHeight(lines[index], rowHeight.current),
    rangeExtractor: extract,
    overscan: 12,
    ...KEPT_WHILE_HIDDEN,
  });

  // Lines open and close, and are as high as the window lets them be.
  useLayoutEffect(() => {
    const rows = start.current?.parentElement?.querySelectorAll<HTMLElement>('li:has([data-product])') ?? [];
    for (const row of rows) {
      const index = String(places.get(productOf(row) ?? ''));
      if (row.dataset.index === index) continue;
      row.dataset.index = index;
      virtualizer.measureElement(row);
      if (!row.dataset.open && row.offsetHeight > 0) rowHeight.current = row.offsetHeight;
    }
    virtualizer.measureElement(null);
  });

  let end = 0;
  const items = virtualizer.getVirtualItems().map((item) => {
    const gap = item.start - end;
    end = item.end;
    const line = lines[item.index];
    return (
      <Fragment key={item.key}>
        {gap > 0 && <Gap height={gap} lines={item.index} />}
        {line && renderLine(line)}
      </Fragment>
    );
  });
  return (
    <>
      <li ref={start} hidden />
      {items}
      <Gap height={virtualizer.getTotalSize() - end} lines={lines.length} />
    </>
  );
}

/** Stands in for lines out of sight, up to so many of the bill. The next line counts on from there. */
function Gap({ height, lines }: { readonly height: number; readonly lines: number }) {
  return <li role="presentation" style={{ height, padding: 0, counterSet: `line ${lines}` }} />;
}

function productOf(line: Element | null | undefined): string | undefined {
  return line?.querySelector<HTMLElement>('[data-product]')?.dataset.product;
}

function estimateHeight(line: CartLine | undefined, rowHeight: number): number {
  const isOpen = line?.expanded && isMatrixCartLine(line);
  return isOpen ? rowHeight * (1 + matrixRowsOf(line)) : rowHeight;
}
