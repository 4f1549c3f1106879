import type {
  PartnerProductRankingItem,
  PartnerProductRankingView,
  StatementFlow,
  StatementLineSummary,
} from '@marwinto/shared/bridge';
import { formatLocalDayChapterLabel } from '@marwinto/shared/calendar';
import { addQuantities, safeAdd, safeSubtract, toCents } from '@marwinto/shared/money';
import { account } from '../../account.ts';
import { DocumentLink } from '../../bills/index.ts';
import { Money, quantityText, Sum } from '../../controls/index.ts';
import { useAnswer } from '../../state/index.ts';
import { documentCategoryOf } from '../document-category.ts';
import { givenDays } from '../statements/partner-report.ts';

export interface ProductBillsProps {
  readonly ranking: PartnerProductRankingView;
  readonly product: PartnerProductRankingItem;
}

/** The bills behind the figures of a ranked product, as rows of the ranking. */
export function ProductBills({ ranking, product }: ProductBillsProps) {
  const { partnerType, partnerId, startDay, endDay } = ranking;
  const { productBusinessId, productCode, documentCount, amount: sum } = product;
  const { answer: flows, error } = useAnswer(
    [startDay, endDay, documentCount, product.quantityText, sum].join(),
    () =>
      account.rankedProductBills({
        partnerType,
        partnerId,
        productBusinessId,
        productCode,
        ...givenDays({ startDay, endDay }),
      }),
    '读取单据失败',
  );

  const bills = flows?.map(billOf) ?? [];
  // The discount of a whole bill is shared among its goods.
  const discount = safeSubtract(sum ?? 0, safeAdd(...bills.map(({ amount }) => amount ?? 0)));
  return (
    <>
      {bills.map(({ flow, quantity, amount }) => (
        <tr key={flow.id}>
          <td colSpan={2}>
            {'→ '}
            <DocumentLink category={documentCategoryOf(flow.referenceType)} billNo={flow.referenceNo} />
          </td>
          <td>{formatLocalDayChapterLabel(flow.occurredAt)}</td>
          <td>{quantityText(quantity)}</td>
          <td>
            <Sum sign={false} amount={amount} />
          </td>
        </tr>
      ))}
      {flows && sum !== null && toCents(discount) < 0 && (
        <tr>
          <td colSpan={4}>整单优惠分摊</td>
          <td>
            <Money sign={false} amount={discount} />
          </td>
        </tr>
      )}
      {error && (
        <tr>
          <td colSpan={5}>{error}</td>
        </tr>
      )}
    </>
  );
}

interface ProductBill {
  readonly flow: StatementFlow;
  /** The quantity less what came back. */
  readonly quantity: number;
  readonly amount: number | null;
}

function billOf(flow: StatementFlow): ProductBill {
  const { lines = [], referenceType } = flow;
  const sign = ({ side }: StatementLineSummary): 1 | -1 =>
    side === 'return' || referenceType === 'purchase_return' ? -1 : 1;
  const isPriced = lines.every(({ amount }) => amount !== null);
  return {
    flow,
    quantity: addQuantities(...lines.map((line) => sign(line) * line.quantity)),
    amount: isPriced ? safeAdd(...lines.map((line) => sign(line) * (line.amount ?? 0))) : null,
  };
}
