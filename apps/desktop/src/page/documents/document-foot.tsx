import { toCents } from '@marwinto/shared/money';
import type { ReactNode } from 'react';
import { describePaymentState, SettlementFoot, useDocumentSettlement } from '../bills/index.ts';
import { Messages, Money, Notice, quantityText, Settle, Total, type TotalProps } from '../controls/index.ts';
import { quantityTextOf } from './document-sums.tsx';
import type { OpenDocument } from './open-document.ts';
import type { DocumentDetail, OpenSettlement } from './read-document-detail.ts';

export interface DocumentFootProps {
  readonly document: OpenDocument;
  readonly detail: DocumentDetail;
  readonly retail: boolean | undefined;
  readonly isBusy: boolean;
  readonly messages: ReactNode;
  readonly sums: ReactNode;
}

/** The document's sums, and in the corner what is still open. */
export function DocumentFoot(props: DocumentFootProps) {
  const { detail, messages, sums } = props;
  if (detail.settlement) return <OpenFoot {...props} settlement={detail.settlement} />;
  return (
    <>
      <Messages>{messages}</Messages>
      {sums}
      <Settle size="s" label="单据金额" total={<SettledTotal detail={detail} />}>
        <Remark text={detail.remark} />
      </Settle>
    </>
  );
}

function OpenFoot({
  document,
  detail,
  settlement,
  retail,
  isBusy,
  messages,
  sums,
}: DocumentFootProps & { readonly settlement: OpenSettlement }) {
  const isReceipt = detail.direction !== 'payment';
  const word = isReceipt ? '收款' : '付款';
  const documentSettlement = useDocumentSettlement({
    direction: isReceipt ? 'receipt' : 'payment',
    partner: settlement.partner,
    unpaid: settlement.unpaid,
    retail,
    disabled: isBusy,
    onSubmit: (payment, requestId) =>
      void document.act(async () => {
        await settlement.submit(payment, requestId);
        return {};
      }, `${word}已记账`),
  });
  return (
    <>
      <Messages>
        {messages}
        <Notice tone="error">{documentSettlement.problem}</Notice>
      </Messages>
      {sums}
      <SettlementFoot
        size="s"
        label={word}
        settlement={documentSettlement}
        unpaid={settlement.unpaid}
        unpaidLabel={isReceipt ? '未收' : '未付'}
        span={detail.remark ? undefined : 'full'}
      >
        {detail.remark && <Remark text={detail.remark} />}
      </SettlementFoot>
    </>
  );
}

/** The corner of a document that can't be settled here. It still tells what is open. */
function SettledTotal({ detail }: { readonly detail: DocumentDetail }) {
  const { cancelled, unpaid = null, direction } = detail;
  const isOpen = !cancelled && unpaid !== null && toCents(unpaid) > 0;
  const open = { label: direction === 'payment' ? '未付' : '未收', figure: <Money amount={unpaid} /> };
  return (
    <Total
      disabled
      {...(isOpen ? open : figureOf(detail))}
      action={describePaymentState(cancelled, unpaid)}
    />
  );
}

/** The total of the document. */
function figureOf(detail: DocumentDetail): Pick<TotalProps, 'label' | 'figure'> {
  const { amount, lines, difference } = detail;
  if (difference !== undefined)
    return { label: '差异', figure: <data>{quantityText(difference, { signed: true })}</data> };
  if (amount === null && lines.length > 0)
    return { label: '数量', figure: <data>{quantityTextOf(detail)}</data> };
  return { label: '金额', figure: <Money amount={amount} /> };
}

function Remark({ text }: { readonly text: string | null }) {
  return (
    <p title={text ?? undefined}>
      {text && (
        <>
          <span>备注</span>
          {text}
        </>
      )}
    </p>
  );
}
