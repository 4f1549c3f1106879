import { isFiniteNumber } from '@marwinto/shared/money';
import { formatShownPrice } from '../bills/index.ts';
import { Money, PanelBody, Table, TableHead, TableRow } from '../controls/index.ts';
import styles from './documents.module.css';
import type { DocumentDetail } from './read-document-detail.ts';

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

  const isPriced = lines.some(({ unitPrice }) => unitPrice !== undefined);
  return (
    <Table label="明细" className={styles.lines}>
      <TableHead>
        <span>款号</span>
        <span>规格</span>
        <span data-figure>数量</span>
        <span data-figure>{isPriced && '单价'}</span>
        <span data-figure>{isPriced && '金额'}</span>
      </TableHead>
      {lines.map(({ code, specText, quantityText, unitPrice, amount }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines of one document never move.
        <TableRow key={index} isPart>
          <b>{code !== lines[index - 1]?.code && code}</b>
          <span>{specText}</span>
          <span data-figure>{quantityText}</span>
          <span data-figure>{isFiniteNumber(unitPrice) && formatShownPrice(unitPrice)}</span>
          {isPriced && <Money sign={false} amount={amount} />}
        </TableRow>
      ))}
    </Table>
  );
}
