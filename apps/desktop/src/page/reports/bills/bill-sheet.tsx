import type { StaffDocument } from '@marwinto/shared/bridge';
import { formatDate } from '@marwinto/shared/calendar';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { memo } from 'react';
import { DocumentLink } from '../../bills/index.ts';
import { Sheet, Sum } from '../../controls/index.ts';

export interface BillRow {
  readonly category: DocumentCenterType;
  readonly billNo: string;
  readonly partnerName: string | null;
  readonly billDate: number | string;
  readonly amount: number | null;
  /** Only sales have one. */
  readonly profit?: number | null;
}

/** The document centre knows each kind by another name. */
export const CATEGORY_OF: Readonly<Record<StaffDocument['documentType'], DocumentCenterType>> = {
  sales_order: 'sales',
  sales_exchange: 'salesReturn',
};

export interface BillSheetProps {
  readonly label: string;
  /** What the partners and the amounts are called. */
  readonly partner?: string;
  readonly amount?: string;
  readonly bills: readonly BillRow[];
}

export function BillSheet({ label, partner = '客户', amount: sum = '金额', bills }: BillSheetProps) {
  const hasProfit = bills.some(({ profit }) => profit !== undefined);
  return (
    <Sheet label={label}>
      <thead>
        <tr>
          <th>单号</th>
          <th data-kind="text">{partner}</th>
          <th>日期</th>
          <th>{sum}</th>
          {hasProfit && <th>毛利</th>}
        </tr>
      </thead>
      <tbody>
        {bills.map((bill) => (
          <Bill key={bill.billNo} {...bill} hasProfit={hasProfit} />
        ))}
      </tbody>
    </Sheet>
  );
}

/** Drawn once, however many more are loaded after it. */
const Bill = memo((props: BillRow & { readonly hasProfit: boolean }) => {
  const { category, billNo, partnerName, billDate, amount, profit, hasProfit } = props;
  return (
    <tr>
      <th scope="row">
        <DocumentLink category={category} billNo={billNo} />
      </th>
      <td data-kind="text">{partnerName}</td>
      <td>{formatDate(billDate, 'MM-DD')}</td>
      <td>
        <Sum amount={amount} />
      </td>
      {hasProfit && (
        <td>
          <Sum sign={false} amount={profit} />
        </td>
      )}
    </tr>
  );
});
