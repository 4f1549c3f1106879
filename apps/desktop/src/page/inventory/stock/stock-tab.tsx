import type { SpecAxisLabelsInput } from '@marwinto/shared/sku';
import { useEffect, useRef } from 'react';
import { useFocusOnReturn } from '../../bills/index.ts';
import { Command } from '../../controls/index.ts';
import { isComposing, useScans } from '../../keys/index.ts';
import { useStore } from '../../state/index.ts';
import type { InventoryModels } from '../inventory-models.ts';
import { MovementsPane } from './movements-pane.tsx';
import { StockPane } from './stock-pane.tsx';

export interface StockTabProps {
  readonly models: InventoryModels;
  readonly specAxisLabels?: SpecAxisLabelsInput;
}

const LABEL = '扫码，或输入款号、拼音';

/** The stock of all products, and the movements behind it. */
export function StockTab({ models, specAxisLabels }: StockTabProps) {
  const { desk } = models;
  const { stock } = desk;
  const { keyword } = useStore(stock.store);
  const search = useRef<HTMLInputElement>(null);
  useFocusOnReturn(search, 'stock', desk);
  useScans(search, { onScan: (code) => stock.type(code) });
  useEffect(() => void stock.search(), [stock]);
  return (
    <>
      <Command
        ref={search}
        label={LABEL}
        placeholder={LABEL}
        maxLength={100}
        value={keyword}
        onChange={(text) => stock.type(text)}
        onKeyDown={(event) => {
          if (event.key !== 'ArrowDown' || isComposing(event)) return;
          event.preventDefault();
          const place = event.currentTarget.closest('main');
          place?.querySelector<HTMLElement>('[data-found] li button')?.focus();
        }}
      />
      <StockPane desk={desk} specAxisLabels={specAxisLabels} onLeave={() => search.current?.focus()} />
      <MovementsPane desk={desk} />
    </>
  );
}
