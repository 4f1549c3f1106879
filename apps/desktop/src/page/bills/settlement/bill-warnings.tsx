import { amountText, toCents } from '@marwinto/shared/money';
import type { ReactNode } from 'react';
import { Tag } from '../../controls/index.ts';
import { type CartLines, countOverStock } from '../lines/index.ts';

/** Warns of money that stays open and of missing stock: both are easily overlooked, and can't be taken back once the bill is booked. */
export function warningsOf(openLabel: '未收' | '未付', open: number, lines: CartLines): ReactNode {
  const isOpen = toCents(open) > 0;
  const isOverStock = countOverStock(lines) > 0;
  if (!isOpen && !isOverStock) return undefined;
  return (
    <>
      {isOpen && (
        <Tag tone="warning">
          {openLabel} {amountText(open)}
        </Tag>
      )}{' '}
      {isOverStock && <Tag tone="warning">超库存</Tag>}
    </>
  );
}
