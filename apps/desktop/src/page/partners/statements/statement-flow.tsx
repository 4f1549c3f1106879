import type { StatementFlow, StatementLineSummary } from '@marwinto/shared/bridge';
import { formatMoment } from '@marwinto/shared/calendar';
import { groupThousands, yuanText } from '@marwinto/shared/money';
import { memo } from 'react';
import { DocumentLink } from '../../bills/index.ts';
import { Money, quantityText, Tag } from '../../controls/index.ts';
import { documentCategoryOf } from '../document-category.ts';

/** One event of a statement with its goods. Memoized, because scrolling changes nothing of it. */
export const FlowCells = memo(({ flow }: { readonly flow: StatementFlow }) => {
  const { flowType, badgeLabel, settlementStatusLabel, description, remark, lines } = flow;
  const { referenceType, referenceNo, occurredAt } = flow;
  // The title of a document ends with its number.
  const [name = '', number] = flowType.split(' ');
  const notes = new Set([description, moneyTextOf(flow), remark].filter(Boolean));
  return (
    <>
      <b title={flowType}>
        <time>{formatMoment(occurredAt)}</time>
        {name}{' '}
        {number && <DocumentLink short category={documentCategoryOf(referenceType)} billNo={referenceNo} />}{' '}
        {badgeLabel && !name.includes(badgeLabel) && <Tag>{badgeLabel}</Tag>}{' '}
        {settlementStatusLabel && <Tag tone={TONES[settlementStatusLabel]}>{settlementStatusLabel}</Tag>}
      </b>
      <Money amount={changeOf(flow)} />
      {notes.size > 0 && <p>{groupSums([...notes].join(' · '))}</p>}
      {lines && lines.length > 0 && (
        <ul>
          {lines.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the lines of one document never move.
            <li key={index}>{lineTextOf(line)}</li>
          ))}
        </ul>
      )}
    </>
  );
});

const TONES: Readonly<Record<string, 'warning' | 'success'>> = {
  未结: 'warning',
  部分结: 'warning',
  已结: 'success',
};

/** Groups the thousands of sums in the books' sentences, which have no commas. */
function groupSums(text: string): string {
  return text.replace(/(?<=¥)\d+/g, groupThousands);
}

/** The event's change of the balance. Stored value changes none: there the amount stands, negative for a refund. */
function changeOf(flow: StatementFlow): number {
  const { accountDelta, arDelta, amount, storedValueDelta = 0 } = flow;
  const isRefund = flow.referenceType === 'sales_exchange' && storedValueDelta > 0;
  return accountDelta ?? (arDelta || (isRefund ? -amount : amount));
}

/** Names money that changed hands together with the goods, because it has no event of its own. */
function moneyTextOf({ referenceType, accountDelta, moneyDelta }: StatementFlow): string | undefined {
  const isItself = referenceType === 'receipt' || referenceType === 'payment';
  if (isItself || accountDelta === undefined || moneyDelta === undefined) return undefined;
  const out = referenceType === 'purchase_order' ? '付款' : '退款';
  const sum = yuanText(Math.abs(moneyDelta));
  return `当时${moneyDelta > 0 ? '收款' : out} ${sum}`;
}

const SIDES = { return: '[退] ', out: '[换] ' } as const;

export function lineTextOf(line: StatementLineSummary): string {
  const { productCode, colorName = '', sizeName = '', quantity, amount, lineText, side } = line;
  const spec = colorName || sizeName ? ` ${colorName}/${sizeName}` : '';
  const money = amount === null ? '' : ` · ${yuanText(amount)}`;
  return `${side ? SIDES[side] : ''}${productCode}${spec} · ${lineText || quantityText(quantity) + money}`;
}
