import type { ReportRange, StaffDocument, StaffSales } from '@marwinto/shared/bridge';
import { sumAmounts } from '@marwinto/shared/reports';
import { account } from '../../account.ts';
import { Notice } from '../../controls/index.ts';
import { useAnswer } from '../../state/index.ts';
import { Opened } from '../opened.tsx';
import { BillSheet, CATEGORY_OF } from './bill-sheet.tsx';
import { usePortion } from './use-portion.tsx';

export interface StaffBillsProps {
  readonly staff: StaffSales;
  readonly range: ReportRange;
}

/** The sales of one member of the staff, bill by bill. */
export function StaffBills({ staff, range }: StaffBillsProps) {
  const { staffId, staffName, salesAmount, orderCount } = staff;
  const { answer: bills, error } = useAnswer(
    `${salesAmount} ${orderCount}`,
    () => account.staffDocuments({ ...range, staffId }),
    '店员单据读取失败，请稍后重试',
  );
  const { shown, more } = usePortion(bills ?? []);
  return (
    <Opened title={staffName}>
      {bills && (
        <BillSheet
          label={staffName}
          total={{ amount: sumAmounts(bills, (bill) => bill.salesAmount), profit: sumProfits(bills) }}
          bills={shown.map(({ documentType, customerName, salesAmount: amount, ...bill }) => ({
            ...bill,
            category: CATEGORY_OF[documentType],
            partnerName: customerName,
            amount,
          }))}
        />
      )}
      {more}
      <Notice tone="error">{error}</Notice>
    </Opened>
  );
}

/** Null where the user may not see the profits. */
function sumProfits(bills: readonly StaffDocument[]): number | null {
  const isHidden = bills.some(({ profit }) => profit === null);
  return isHidden ? null : sumAmounts(bills, ({ profit }) => profit ?? 0);
}
