import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { ReactNode } from 'react';
import {
  Bill,
  BillLine,
  BillParty,
  type BillPartyProps,
  Figure,
  LineQuantity,
  PanelHeader,
  quantityText,
  Sum,
} from '../../controls/index.ts';
import { formatShownPrice } from '../spec-selection/index.ts';
import { type RecordedLine, type RecordedProduct, recordedProductsOf } from './recorded-products.ts';

export interface RecordedBillProps {
  readonly party: Pick<BillPartyProps, 'kind' | 'name'>;
  /** The buttons for what can still be done with the bill. */
  readonly actions: ReactNode;
  readonly billNo: string;
  readonly cancelled: boolean | undefined;
  /** 单价 or 进价. */
  readonly priceLabel: string;
  readonly lines: readonly RecordedLine[];
  /** Below the goods. */
  readonly children?: ReactNode;
}

/** A bill that was booked, with its goods by style. */
export function RecordedBill(props: RecordedBillProps) {
  const { party, actions, billNo, cancelled, priceLabel, lines, children } = props;
  return (
    <>
      <PanelHeader actions={actions}>
        <BillParty {...party} />
      </PanelHeader>
      <Bill summary={billNo + (cancelled ? ' · 已作废' : '')} columns={['数量', priceLabel, '金额']}>
        <RecordedGoods lines={lines} />
        {children}
      </Bill>
    </>
  );
}

function RecordedGoods({ lines }: Pick<RecordedBillProps, 'lines'>) {
  return recordedProductsOf(lines).map((product) => (
    <BillLine
      key={product.code}
      isRecorded
      name={product.code}
      facts={
        product.facts.length > 0 && (
          <span>
            {product.facts.map((fact) => (
              <span key={fact}>{fact}</span>
            ))}
          </span>
        )
      }
      quantity={
        <LineQuantity unit={product.unit}>
          <Figure>{quantityText(product.quantity)}</Figure>
        </LineQuantity>
      }
      price={<Figure kind="price">{priceText(product)}</Figure>}
      sum={<Sum amount={product.amount} />}
    />
  ));
}

function priceText({ price }: RecordedProduct): string {
  if (price === undefined) return '多价';
  return price === null ? HIDDEN_VALUE : formatShownPrice(price);
}
