import type { SlowSellerDocument } from '@marwinto/shared/bridge';
import { type ReactNode, useState } from 'react';
import { DocumentLink } from '../../bills/index.ts';
import { useAnswer } from '../../state/index.ts';
import styles from '../reports.module.css';
import { CATEGORY_OF } from './bill-sheet.tsx';
import { usePortion } from './use-portion.tsx';

export interface ProductRowProps {
  readonly place: number;
  readonly productCode: string;
  /** The cells that tell about the product. */
  readonly cells: ReactNode;
  /** The product's bills as more rows of the same table, for users who may see them. */
  readonly children: ReactNode;
}

/** A product of a ranking. Pressed, it opens into its bills. */
export function ProductRow({ place, productCode, cells, children }: ProductRowProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <tr aria-selected={isOpen}>
        <th scope="row">
          <small>{place}</small>
          {children ? (
            <button type="button" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
              {productCode}
            </button>
          ) : (
            productCode
          )}
        </th>
        {cells}
      </tr>
      {isOpen && children}
    </>
  );
}

export interface ProductBillsProps<Bill> {
  /** Changes whenever the product's bills may have changed. */
  readonly figure: string;
  readonly read: () => Promise<readonly Bill[]>;
  /** The number of the table's columns, and of those that hold the number and the customer. */
  readonly columns: number;
  readonly nameColumns: number;
  /** Ends the cell of the names. */
  readonly note?: (bill: Bill) => ReactNode;
  /** The cells after the names. */
  readonly children: (bill: Bill) => ReactNode;
}

/** The bills on which a product was sold. */
export function ProductBills<Bill extends SlowSellerDocument>(props: ProductBillsProps<Bill>) {
  const { figure, read, columns, nameColumns, note, children } = props;
  const { answer: bills, error } = useAnswer(figure, read, '商品单据读取失败，请稍后重试');
  const { shown, more } = usePortion(bills ?? []);
  const end = bills?.length === 0 ? '期间暂无销售' : (error ?? more);
  return (
    <>
      {shown.map((bill) => (
        <tr key={bill.billNo}>
          <td colSpan={nameColumns} className={styles.bill}>
            <div>
              <DocumentLink category={CATEGORY_OF[bill.documentType]} billNo={bill.billNo} />
              <span>{` · ${bill.customerName}`}</span>
              {note?.(bill)}
            </div>
          </td>
          {children(bill)}
        </tr>
      ))}
      {end && (
        <tr>
          <td colSpan={columns} className={styles.bill}>
            {end}
          </td>
        </tr>
      )}
    </>
  );
}
