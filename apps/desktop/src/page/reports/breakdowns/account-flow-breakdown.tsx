/*
 * Keeps the account flows of a report period and draws them as a list in which a row can show its
 * original document. AccountFlows inherits opening, closing and refreshing from Breakdown, and
 * adds further pages and one opened document in a store of its own. AccountFlowBreakdown
 * subscribes to the answer, the desk and the opened document, and its buttons call back into
 * loadMore and open. Those two read through the desk, and the buttons stay disabled while it is
 * busy.
 */
import type { AccountFlow, AccountFlowPage, FlowDocument, ReportRange } from '@marwinto/shared/bridge';
import { formatMoment } from '@marwinto/shared/calendar';
import { yuanText } from '@marwinto/shared/money';
import { formatPaymentMethodLabel } from '@marwinto/shared/vocabulary';
import { account } from '../../account.ts';
import { DocumentLink } from '../../bills/index.ts';
import { Button, Money, Notice, RecordList, RecordRow, Toolbar } from '../../controls/index.ts';
import { DeskMessages, Store, useStore } from '../../state/index.ts';
import { ListTotal } from '../list-total.tsx';
import { Opened } from '../opened.tsx';
import { Breakdown } from './breakdown.tsx';

export const ACCOUNT_FLOWS = '账户变动明细';

interface OriginalDocument {
  readonly flow: AccountFlow;
  readonly document: FlowDocument;
}

/** The money of a period, page by page, and the document of one flow. */
export class AccountFlows extends Breakdown<AccountFlowPage> {
  readonly opened = new Store<{ readonly original: OriginalDocument | undefined }>({ original: undefined });
  private readonly range: ReportRange;

  constructor(range: ReportRange) {
    // Opening passes no argument and takes one page. A refresh passes the shown answer and reads
    // on until as many rows are back: with 8 shown and 4 to a page, one more page is read. A
    // cursor that runs out ends the loop too, so a period with fewer rows than before is no
    // problem.
    super('读取资金明细失败', async (shown) => {
      let page = await account.accountFlows(range);
      while (shown && page.nextCursor && page.items.length < shown.items.length) {
        page = append(page, await account.accountFlows({ ...range, cursor: page.nextCursor }));
      }
      return page;
    });
    this.range = range;
  }

  /**
   * The opened document goes with the list; otherwise it would reappear under its row when the
   * list is opened again.
   */
  override toggle(): void {
    this.opened.set({ original: undefined });
    super.toggle();
  }

  loadMore(): void {
    const { answer: page } = this.store.get();
    const cursor = page?.nextCursor;
    if (!cursor) return;
    void this.desk.run(this.failure, async () => {
      const next = await account.accountFlows({ ...this.range, cursor });
      this.store.set({ answer: append(page, next) });
    });
  }

  open(flow: AccountFlow): void {
    const { documentKind, id } = flow;
    const { allShops } = this.range;
    // The former document leaves before the read starts, so a failed read leaves no document open.
    this.opened.set({ original: undefined });
    void this.desk.run(this.failure, async () => {
      const document = await account.flowDocument({ documentKind, id, ...(allShops && { allShops }) });
      this.opened.set({ original: { flow, document } });
    });
  }
}

/**
 * Total and cursor come from the later page, so a null cursor there takes the button for more
 * away.
 */
function append(page: AccountFlowPage, next: AccountFlowPage): AccountFlowPage {
  return { ...next, items: [...page.items, ...next.items] };
}

/**
 * The kind is part of the key, so that a receipt and a payment with the same id stay two rows.
 */
function keyOf({ documentKind, id }: AccountFlow): string {
  return `${documentKind} ${id}`;
}

/** Where money came from and went to. */
export function AccountFlowBreakdown({ flows }: { readonly flows: AccountFlows }) {
  const { answer: page } = useStore(flows.store);
  const { isBusy } = useStore(flows.desk.store);
  const { original } = useStore(flows.opened);
  return (
    <>
      {page && (
        <Opened title={ACCOUNT_FLOWS}>
          <RecordList label={ACCOUNT_FLOWS} empty="期间暂无资金变动">
            {page.items.map((flow) => (
              <RecordRow
                key={keyOf(flow)}
                details={original && keyOf(original.flow) === keyOf(flow) && <Original {...original} />}
              >
                <b>{`${flow.typeName} · ${flow.paymentMethodName}`}</b>
                <Money amount={flow.amount} />
                <small>{formatMoment(flow.flowDate)}</small>
                <small>
                  <Button variant="ghost" size="xs" disabled={isBusy} onClick={() => flows.open(flow)}>
                    查看原单
                  </Button>
                </small>
              </RecordRow>
            ))}
          </RecordList>
          <ListTotal amount={page.total} />
          {page.nextCursor && (
            <Toolbar>
              <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => flows.loadMore()}>
                更多资金明细
              </Button>
            </Toolbar>
          )}
        </Opened>
      )}
      <DeskMessages desk={flows.desk} />
    </>
  );
}

/**
 * Missing facts leave no stray separator: without a method, the line has just partner and amount
 * before the reference number and remark.
 */
function Original({ flow, document }: OriginalDocument) {
  const { billNo, partner, amount, method, referenceNo, remark } = document;
  const facts = [partner, yuanText(amount), method && formatPaymentMethodLabel(method)];
  return (
    <Notice label="资金原单">
      <b>
        <DocumentLink category={flow.documentKind} billNo={billNo} />
      </b>
      {[' · ', facts.filter(Boolean).join(' · '), referenceNo, remark].filter(Boolean).join(' ')}
    </Notice>
  );
}
