/*
 * Lists a partner's open bills in a dialog and sums them up against the balance. The bills and the
 * balance used for the sum come from the same answer, so the two parts fit together. Links in the
 * list go through a wrapped way that closes the dialog before the document opens.
 */
import type { AdminPartnerItem, SettlementPreviewAnswer } from '@marwinto/shared/bridge';
import { formatMoment } from '@marwinto/shared/calendar';
import { safeAdd, safeSubtract, toCents, yuanText } from '@marwinto/shared/money';
import { use } from 'react';
import { account } from '../../account.ts';
import { DocumentLink, type DocumentWay, DocumentWayContext } from '../../bills/index.ts';
import {
  Dialog,
  EmptyState,
  LongList,
  Messages,
  Money,
  Notice,
  PanelBody,
  Place,
} from '../../controls/index.ts';
import { useAnswer } from '../../state/index.ts';
import { documentCategoryOf } from '../document-category.ts';

export interface OpenBillsDialogProps {
  readonly partner: AdminPartnerItem;
  readonly onClose: () => void;
}

/** Which bills a partner's balance is made of, the oldest first. */
export function OpenBillsDialog({ partner, onClose }: OpenBillsDialogProps) {
  const { partnerType, id, name, balance } = partner;
  // The first argument joins id and balance, so it changes when either does: "7 120" becomes "7
  // 80" once 40 is paid.
  const { answer, error } = useAnswer(
    `${id} ${balance}`,
    () => account.settlementPreview(partnerType === 'customer' ? 'receipt' : 'payment', id),
    '读取未结单据失败',
  );
  const wayTo = use(DocumentWayContext);
  // Wraps the way read from the context outside this dialog and is provided to the list below.
  // Where the outer way gives nothing to open, that result is passed on unchanged, so the list
  // sees the same absence.
  const leaveFor: DocumentWay = (category, billNo) => {
    const open = wayTo(category, billNo);
    return (
      open &&
      (() => {
        onClose();
        open();
      })
    );
  };
  // Empty while the answer is pending or failed, too, so the empty state also checks for an answer
  // before it says there are no bills. Rows keep the answer's order; nothing here sorts them.
  const bills = answer?.candidates ?? [];
  return (
    <Dialog
      title={`${name} 未结单据`}
      size="m"
      leave="关闭"
      onClose={onClose}
      actions={<span>{answer && sumOf(answer)}</span>}
    >
      <Place label="未结单据">
        {bills.length > 0 ? (
          <DocumentWayContext value={leaveFor}>
            <LongList look="records" label="未结单据列表" rows={bills} keyOf={(bill) => bill.id}>
              {({ orderTable, billNo, billDate, unpaidAmount }) => (
                <>
                  <b>
                    <DocumentLink category={documentCategoryOf(orderTable)} billNo={billNo} />
                  </b>
                  <Money amount={unpaidAmount} />
                  <small>{formatMoment(billDate)}</small>
                  <small>未结</small>
                </>
              )}
            </LongList>
          </DocumentWayContext>
        ) : (
          <PanelBody>{answer && <EmptyState title="没有未结单据" />}</PanelBody>
        )}
        <Messages>
          <Notice tone="error">{error}</Notice>
        </Messages>
      </Place>
    </Dialog>
  );
}

/** Sums up the open bills, and the rest of the balance: an older debt, or money that isn't allocated yet. */
function sumOf({ balance, candidates }: SettlementPreviewAnswer): string {
  const unpaid = safeAdd(...candidates.map(({ unpaidAmount }) => unpaidAmount));
  // With bills of 300 and 150, a balance of 500 leaves 50, shown as other debt. A balance of 400
  // leaves -50, shown as 50 of unallocated money.
  const others = safeSubtract(balance, unpaid);
  const bills = `${candidates.length} 张单据共 ${yuanText(unpaid)}`;
  if (toCents(others) === 0) return bills;
  return `${bills}，${others > 0 ? '期初等其他欠款' : '未分摊的款项'} ${yuanText(Math.abs(others))}`;
}
