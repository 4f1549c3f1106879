import type { SpecAxisLabelsInput } from '@marwinto/shared/sku';
import { useEffect, useRef } from 'react';
import { useFocusOnReturn, useScans } from '../../bills/index.ts';
import { ListSearch } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import type { InventoryModels } from '../inventory-models.ts';
import { MovementsPane } from './movements-pane.tsx';
import { StockPane } from './stock-pane.tsx';

export interface StockTabProps {
  readonly models: InventoryModels;
  readonly specAxisLabels?: SpecAxisLabelsInput;
}

/** The stock of all products, and the movements behind it. */
export function StockTab({ models, specAxisLabels }: StockTabProps) {
  const { desk, scanner } = models;
  const { stock } = desk;
  const { keyword } = useStore(stock.store);
  const search = useRef<HTMLInputElement>(null);
  useFocusOnReturn(search, 'stock', desk);
  useScans(search, {
    scanner,
    onScan: (code) => stock.type(code),
  });
  useEffect(() => void stock.search(), [stock]);
  return (
    <>
      <ListSearch
        search={search}
        first="[data-found] li button"
        label="扫码，或输入款号、拼音"
        maxLength={100}
        value={keyword}
        onChange={(text) => stock.type(text)}
      />
      <StockPane desk={desk} specAxisLabels={specAxisLabels} onLeave={() => search.current?.focus()} />
      <MovementsPane desk={desk} />
    </>
  );
}
