import type { StaffDocument } from '@marwinto/shared/bridge';
import { formatLocalDayChapterLabel } from '@marwinto/shared/calendar';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { memo } from 'react';
import { DocumentLink } from '../../bills/index.ts';
import { Sheet, Sum } from '../../controls/index.ts';

export interface BillRow {
  readonly category: DocumentCenterType;
  readonly billNo: string;
  readonly partnerName: string | null;
  readonly billDate: number;
  readonly amount: number | null;
  /** Absent on bills that aren't sales. */
  readonly profit?: number | null;
}

/** The names of the kinds in the document centre. */
export const CATEGORY_OF: Readonly<Record<StaffDocument['documentType'], DocumentCenterType>> = {
  sales_order: 'sales',
  sales_exchange: 'salesReturn',
};

export interface BillSheetProps {
  readonly label: string;
  /** The headings of the partners and the amounts. */
  readonly partner?: string;
  readonly amount?: string;
  readonly bills: readonly BillRow[];
  /** The total of all bills, also those that are not listed yet. */
  readonly total: Pick<BillRow, 'amount' | 'profit'>;
}

export function BillSheet({ label, partner = '客户', amount: sum = '金额', bills, total }: BillSheetProps) {
  const hasProfit = total.profit !== undefined;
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
      <tfoot>
        <tr>
          <th scope="row" colSpan={3}>
            合计
          </th>
          <Amounts {...total} hasProfit={hasProfit} />
        </tr>
      </tfoot>
    </Sheet>
  );
}

interface HasProfit {
  readonly hasProfit: boolean;
}

/** Memoized, so that a row isn't drawn again when more are loaded after it. */
const Bill = memo((props: BillRow & HasProfit) => {
  const { category, billNo, partnerName, billDate, amount, profit, hasProfit } = props;
  return (
    <tr>
      <th scope="row">
        <DocumentLink category={category} billNo={billNo} />
      </th>
      <td data-kind="text">{partnerName}</td>
      <td>{formatLocalDayChapterLabel(billDate)}</td>
      <Amounts amount={amount} profit={profit} hasProfit={hasProfit} />
    </tr>
  );
});

function Amounts({ amount, profit, hasProfit }: Pick<BillRow, 'amount' | 'profit'> & HasProfit) {
  return (
    <>
      <td>
        <Sum amount={amount} />
      </td>
      {hasProfit && (
        <td>
          <Sum sign={false} amount={profit} />
        </td>
      )}
    </>
  );
}
