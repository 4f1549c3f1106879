import { amountText, toCents } from '@marwinto/shared/money';
import type { ReactNode } from 'react';
import { Tag } from '../../controls/index.ts';
import { type CartLines, countOverStock, formerPriceOf } from '../lines/index.ts';

/**
 * What stands beside the sum because it is easily overlooked on a long bill, and can't be taken back once that is booked:
 * money that stays open, missing stock, and prices that were changed since the goods were taken.
 */
export function warningsOf(openLabel: '未收' | '未付', open: number, lines: CartLines): ReactNode {
  const isOpen = toCents(open) > 0;
  const isOverStock = countOverStock(lines) > 0;
  const isRepriced = lines.some((line) => formerPriceOf(line) !== undefined);
  if (!isOpen && !isOverStock && !isRepriced) return undefined;
  return (
    <>
      {isOpen && (
        <Tag tone="warning">
          {openLabel} {amountText(open)}
        </Tag>
      )}{' '}
      {isOverStock && <Tag tone="warning">超库存</Tag>} {isRepriced && <Tag tone="warning">已调价</Tag>}
    </>
  );
}
