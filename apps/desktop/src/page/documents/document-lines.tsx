import { isFiniteNumber } from '@marwinto/shared/money';
import { formatShownPrice } from '../bills/index.ts';
import { Delta, Money, PanelBody, Table, TableHead, TableRow } from '../controls/index.ts';
import styles from './documents.module.css';
import type { DocumentDetail } from './read-document-detail.ts';

/** Which figures the lines show beside their quantity. */
export function figuresOf({ lines, difference }: DocumentDetail): 'priced' | 'counted' | 'moved' {
  if (difference !== undefined) return 'counted';
  return lines.some(({ unitPrice }) => unitPrice !== undefined) ? 'priced' : 'moved';
}

/** The goods of a document, or the documents that its money has settled. */
export function DocumentLines({ detail }: { readonly detail: DocumentDetail }) {
  const { lines, allocations } = detail;
  if (allocations && allocations.length > 0) {
    return (
      <Table label="抵欠款单据" className={styles.allocations}>
        <TableHead>
          <span>抵欠款单据</span>
          <span data-figure>金额</span>
        </TableHead>
        {allocations.map(({ orderBillNo, amount }) => (
          <TableRow key={orderBillNo} isPart>
            <span>{orderBillNo}</span>
            <Money sign={false} amount={amount} />
          </TableRow>
        ))}
      </Table>
    );
  }
  if (lines.length === 0) return <PanelBody />;

  const figures = figuresOf(detail);
  const isPriced = figures === 'priced';
  const isCheck = figures === 'counted';
  return (
    <Table label="明细" className={styles.lines}>
      <TableHead>
        <span>款号</span>
        <span>规格</span>
        <span data-figure>{isCheck ? '实盘' : '数量'}</span>
        {isPriced && <span data-figure>单价</span>}
        {isPriced && <span data-figure>金额</span>}
        {isCheck && <span data-figure>差异</span>}
      </TableHead>
      {lines.map(({ code, specText, quantityText, unitPrice, amount, difference }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines of one document never move.
        <TableRow key={index} isPart>
          <b>{code !== lines[index - 1]?.code && code}</b>
          <span>{specText}</span>
          <span data-figure>{quantityText}</span>
          {isPriced && <span data-figure>{isFiniteNumber(unitPrice) && formatShownPrice(unitPrice)}</span>}
          {isPriced && <Money sign={false} amount={amount} />}
          {isCheck && <Delta inList value={difference} />}
        </TableRow>
      ))}
    </Table>
  );
}
