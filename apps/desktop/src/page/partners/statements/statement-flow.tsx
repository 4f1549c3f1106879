import type { StatementFlow, StatementLineSummary } from '@marwinto/shared/bridge';
import { formatDate, formatLocalClockHm } from '@marwinto/shared/calendar';
import { formatAmountFixed } from '@marwinto/shared/money';
import { memo } from 'react';
import { DocumentLink } from '../../bills/index.ts';
import { Money, Tag } from '../../controls/index.ts';
import { documentCategoryOf } from '../document-category.ts';

/** One event of a statement with its goods. Drawn once: scrolling changes nothing of it. */
export const FlowCells = memo(({ flow }: { readonly flow: StatementFlow }) => {
  const { flowType, badgeLabel, settlementStatusLabel, arDelta = 0, amount, remark, lines } = flow;
  return (
    <>
      <b title={flowType}>
        {flowType} {badgeLabel && <Tag>{badgeLabel}</Tag>}{' '}
        {settlementStatusLabel && (
          <Tag tone={arDelta > 0 ? 'warning' : 'success'}>{settlementStatusLabel}</Tag>
        )}
      </b>
      <Money amount={amount} />
      <small>
        <DocumentLink category={documentCategoryOf(flow.referenceType)} billNo={flow.referenceNo} />
        {` · ${formatDate(flow.occurredAt, 'YYYY/MM/DD')} ${formatLocalClockHm(flow.occurredAt)}`}
      </small>
      <small />
      {remark && <p>{remark}</p>}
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

const SIDES = { return: '[退] ', out: '[换] ' } as const;

export function lineTextOf(line: StatementLineSummary): string {
  const { productCode, colorName = '', sizeName = '', quantity, amount, lineText, side } = line;
  const spec = colorName || sizeName ? ` ${colorName}/${sizeName}` : '';
  const money = amount === null ? '' : ` · ¥${formatAmountFixed(amount)}`;
  return `${side ? SIDES[side] : ''}${productCode}${spec} · ${lineText || `${quantity}${money}`}`;
}
