/*
 * Shows which open documents one partner's unallocated money would settle, and lets the user
 * confirm that allocation. The preview button runs the model without allocating; the preview it
 * stores makes the plan appear, grouped by the document the money comes from. Confirming runs the
 * same model again with allocation switched on, and the plan then renders from whatever preview
 * that run leaves behind. Progress and errors come from the model's desk, whose busy state
 * disables both buttons.
 */
import type { BackfillSettlementPlan, PartnerRef, ReconciliationPreview } from '@marwinto/shared/bridge';
import { isReturnCreditAllocationSource } from '@marwinto/shared/finance';
import { amountText, safeAdd, yuanText } from '@marwinto/shared/money';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { DocumentLink } from '../../bills/index.ts';
import { Button, FormPart, Money, Notice, Sheet, Tag, Toolbar } from '../../controls/index.ts';
import { useOnce, useStore } from '../../state/index.ts';
import { documentCategoryOf } from '../document-category.ts';
import { Reconciliation } from './reconciliation.ts';

interface Words {
  /**
   * Passed on with a source's bill number to decide whether that source is labelled as goods or as
   * money.
   */
  readonly direction: 'receipt' | 'payment';
  readonly money: string;
  /** The document for returned goods, which settle debts as money does. */
  readonly goods: string;
  readonly intro: string;
}

/**
 * The Record type demands an entry for each partner type, so a new type won't compile until its
 * words are added here.
 */
const WORDS: Readonly<Record<PartnerType, Words>> = {
  customer: {
    direction: 'receipt',
    money: '收款单',
    goods: '退换货单',
    intro: '这些款项还没对到单据上。补上后冲减单据欠款，客户总欠款不变。',
  },
  supplier: {
    direction: 'payment',
    money: '付款单',
    goods: '采购退货单',
    intro: '这些款项还没对到单据上。补上后冲减单据欠款，欠供应商的总额不变。',
  },
};

/** Allocates the payments of one partner that no document has used yet. Its key is the partner's id. */
export function PartnerReconciliation({ partnerType, partnerId }: PartnerRef) {
  // The model takes its partner in the constructor and can't switch later. Another partner
  // therefore needs a fresh mount, which the key brings about.
  const model = useOnce(() => new Reconciliation({ partnerType, partnerId }));
  const { preview } = useStore(model.store);
  const { isBusy, status, error } = useStore(model.desk.store);
  return (
    <FormPart
      title="历史核销"
      action={
        <Button size="sm" disabled={isBusy} onClick={() => void model.run({ allocates: false })}>
          历史核销预览
        </Button>
      }
    >
      <Notice>{status}</Notice>
      <Notice tone="error">{error}</Notice>
      {preview && (
        <Plan
          {...preview}
          partnerType={partnerType}
          isBusy={isBusy}
          onConfirm={() => void model.run({ allocates: true })}
        />
      )}
    </FormPart>
  );
}

/**
 * Extending the preview lets the caller spread it straight into the props. The caller sets its own
 * three props after the spread, so those win over fields of the same name.
 */
interface PlanProps extends ReconciliationPreview, Pick<PartnerRef, 'partnerType'> {
  readonly isBusy: boolean;
  readonly onConfirm: () => void;
}

function Plan({ partnerType, balance, plan, canExecute, isBusy, onConfirm }: PlanProps) {
  const { steps, totalAllocated } = plan;
  // Kept without a currency mark, because the toolbar puts ¥ before it and the confirmation text
  // puts 元 after it.
  const total = amountText(totalAllocated);
  const { direction, money, goods, intro } = WORDS[partnerType];
  return (
    <>
      {steps.length > 0 && (
        <>
          <p>{intro}</p>
          <Sheet label="补分摊">
            <thead>
              <tr>
                <th>款项 → 抵到单据</th>
                <th />
                <th>金额</th>
              </tr>
            </thead>
            <tbody>
              {sourcesOf(steps).map(([billNo, ofSource]) => (
                <Source
                  key={billNo}
                  name={`${isReturnCreditAllocationSource(direction, billNo) ? goods : money} ${billNo}`}
                  steps={ofSource}
                />
              ))}
            </tbody>
          </Sheet>
        </>
      )}
      <Toolbar ends>
        <p>{`往来净余额 ${yuanText(balance)} · 可补分摊 ¥${total}`}</p>
        {canExecute && steps.length > 0 && (
          <Button
            variant="primary"
            size="sm"
            disabled={isBusy}
            confirmation={{
              title: '整理历史收付款对应的欠款？',
              description: `将按当前未结单据补分摊历史款项，共 ${total} 元。请先核对上方单据和金额。`,
              confirmLabel: '确认补分摊',
            }}
            onClick={onConfirm}
          >
            确认补分摊
          </Button>
        )}
      </Toolbar>
      {steps.length === 0 && <p>暂无待补分摊的款项</p>}
    </>
  );
}

type Steps = BackfillSettlementPlan['steps'];

/**
 * Map.groupBy keeps groups in the order their source first appears, and steps in their given order
 * within a group. Steps from A, B, A become A with the first and third, then B with the second. A
 * source is listed once, so its number can serve as the row key, and it has at least one step.
 */
function sourcesOf(steps: Steps): readonly (readonly [billNo: string, steps: Steps])[] {
  return [...Map.groupBy(steps, ({ sourceBillNo }) => sourceBillNo)];
}

/**
 * Renders a heading row with the sum of the source's steps, then one row per step: amounts of 30
 * and 20 give a heading of 50. The row key joins table and bill number, so equal numbers from
 * different tables stay apart.
 */
function Source({ name, steps }: { readonly name: string; readonly steps: Steps }) {
  return (
    <>
      <tr>
        <th scope="rowgroup">{name}</th>
        <td />
        <td>
          <b>
            <Money amount={safeAdd(...steps.map(({ amount }) => amount))} />
          </b>
        </td>
      </tr>
      {steps.map(({ orderTable, orderBillNo, amount, fullySettled }) => (
        <tr key={`${orderTable} ${orderBillNo}`}>
          <td>
            → <DocumentLink category={documentCategoryOf(orderTable)} billNo={orderBillNo} />
          </td>
          <td data-kind="text">
            <Tag tone={fullySettled ? 'success' : 'warning'}>{fullySettled ? '结清' : '部分结'}</Tag>
          </td>
          <td>
            <Money sign={false} amount={amount} />
          </td>
        </tr>
      ))}
    </>
  );
}
