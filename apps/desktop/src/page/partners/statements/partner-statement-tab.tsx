/*
 * Shows the partners of one kind in a list, with the statement of one of them beside it. Choosing
 * a partner or submitting either form hands a command to the host through onRun, and the answer
 * comes back as the stmt property. The keyword isn't part of that command: it filters the events
 * that are already there. Partner, days, keyword and statement all live in the host, so a setter
 * takes effect here with the next render.
 */
import type { AdminPartnerItem, DayRange, PartnerStatementView } from '@marwinto/shared/bridge';
import { yuanText } from '@marwinto/shared/money';
import { matchesTextContains } from '@marwinto/shared/text';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { account } from '../../account.ts';
import {
  Button,
  Choice,
  EmptyState,
  LongList,
  Money,
  PanelBody,
  PanelFilters,
  PanelHeader,
  Place,
  type Reporters,
  SearchField,
  SearchHeader,
} from '../../controls/index.ts';
import { givenDays } from './partner-report.ts';
import { PartnerStatementDetail } from './partner-statement-detail.tsx';
import { shareStatement } from './share-statement.ts';
import { lineTextOf } from './statement-flow.tsx';

type ListedPartner = Pick<AdminPartnerItem, 'id' | 'name' | 'phone' | 'balance'>;

/** The tab keeps no state of its own: its host holds it. */
export interface PartnerStatementTabProps extends Reporters {
  readonly busy: boolean;
  readonly stmtPartnerType: PartnerType;
  readonly setStmtPartnerType: (partnerType: PartnerType) => void;
  /** Empty while no partner is chosen. */
  readonly stmtPartnerId: string;
  readonly setStmtPartnerId: (id: string) => void;
  /**
   * Filters the shown events as the user types. Submitting the search field reads the statement
   * again with the days alone.
   */
  readonly statementKeyword: string;
  readonly setStatementKeyword: (keyword: string) => void;
  readonly stmtStartDay: string;
  readonly setStmtStartDay: (day: string) => void;
  readonly stmtEndDay: string;
  readonly setStmtEndDay: (day: string) => void;
  readonly customers: readonly ListedPartner[];
  readonly suppliers: readonly ListedPartner[];
  /**
   * Independent of the choice in the list: changing the kind of partner clears the chosen id but
   * doesn't touch this one.
   */
  readonly stmt: PartnerStatementView | undefined;
  /** Shows what the command answers. */
  readonly onRun: (command: () => Promise<PartnerStatementView>) => void;
}

/** Statements of customers and suppliers, the partners beside them. */
export function PartnerStatementTab(props: PartnerStatementTabProps) {
  const { busy, stmtPartnerType, setStmtPartnerType, stmtPartnerId, setStmtPartnerId } = props;
  const { statementKeyword, setStatementKeyword, customers, suppliers, stmt, onRun } = props;
  const startDay = props.stmtStartDay;
  const endDay = props.stmtEndDay;
  const partners = stmtPartnerType === 'customer' ? customers : suppliers;

  // Takes the partner as arguments, because a click in the list reads before the new id has come
  // back as a property. An open end is left out of the query: an empty start with the end
  // 2026-12-23 sends endDay alone.
  function read(partnerType: PartnerType, partnerId: string): void {
    const days: DayRange = givenDays({ startDay, endDay });
    onRun(() => account.readPartnerStatement(partnerType, partnerId, days));
  }

  /** Reads for the chosen partner, else for the one whose statement is shown, who may be of the other kind. */
  function readAgain(): void {
    // The chosen id goes with the kind in the filter, but the shown statement brings its own kind,
    // since the filter may have moved on.
    if (stmtPartnerId) read(stmtPartnerType, stmtPartnerId);
    else if (stmt) read(stmt.partnerType, stmt.partnerId);
  }

  // The detail gets a copy of the statement with the found events, while sharing gets the
  // statement itself. No way to read older events is passed on, so the search covers just the
  // events that came with the answer.
  return (
    <>
      <Place label="对账单位">
        <PanelFilters>
          <Choice
            look="filter"
            label="对账单位类型"
            options={[
              { value: 'customer', label: `客户 (${customers.length})` },
              { value: 'supplier', label: `供应商 (${suppliers.length})` },
            ]}
            value={stmtPartnerType}
            onChange={(partnerType) => {
              setStmtPartnerType(partnerType);
              // An id belongs to one kind of partner. If it stayed, the next query would ask for a
              // supplier with the id of a customer.
              setStmtPartnerId('');
            }}
          />
        </PanelFilters>
        <LongList
          key={stmtPartnerType}
          look="records"
          label="对账单位列表"
          rows={partners}
          keyOf={({ id }) => id}
          chosen={stmtPartnerId}
          onChoose={({ id }) => {
            // Setting the id marks the row, and the reading starts in the same click without
            // waiting for a query.
            setStmtPartnerId(id);
            read(stmtPartnerType, id);
          }}
        >
          {({ name, phone, balance }) => (
            <>
              <i aria-hidden="true">{[...name][0]?.toUpperCase()}</i>
              <b>{name}</b>
              <Money amount={balance} />
              <small>{phone ?? '点击查看对账明细'}</small>
              <small />
            </>
          )}
        </LongList>
      </Place>
      <Place label="往来流水详情" surface="workspace" accent="finance">
        <SearchHeader
          onSubmit={readAgain}
          actions={
            <Button size="sm" type="submit" disabled={busy || (!stmtPartnerId && !stmt)}>
              查询流水
            </Button>
          }
        >
          <SearchField
            label="查往来流水"
            placeholder="搜单号、款号或备注"
            disabled={busy}
            value={statementKeyword}
            onChange={setStatementKeyword}
          />
        </SearchHeader>
        {stmt ? (
          <>
            <PanelHeader title={titleOf(stmt)} />
            <PartnerStatementDetail
              statement={{ ...stmt, flows: findFlows(stmt, statementKeyword) }}
              startDay={startDay}
              endDay={endDay}
              busy={busy}
              emptyMessage="暂无有效往来流水"
              onChangeStartDay={props.setStmtStartDay}
              onChangeEndDay={props.setStmtEndDay}
              onQueryRange={readAgain}
              onShareStatement={() => void shareStatement(props, stmt)}
            />
          </>
        ) : (
          <PanelBody>
            <EmptyState title="在左侧点击任意客户或供应商，即时查询完整往来对账流水。" />
          </PanelBody>
        )}
      </Place>
    </>
  );
}

/** Shows the plain balance of a customer with stored value, which isn't an advance on the account. */
function titleOf({ partnerName, balance, balanceLabel, storedValueSummary }: PartnerStatementView): string {
  // An empty label counts as none, so the net balance stands in for it.
  if (balanceLabel && !storedValueSummary) return `${partnerName} · ${balanceLabel}`;
  return `${partnerName} · 当前净余额 ${yuanText(balance)}`;
}

/**
 * Keeps an event if its title, number, remark or one of its goods matches. A hit in one line keeps
 * the whole event: a search for M307 shows a bill with all its goods, not just that product.
 */
function findFlows({ flows }: PartnerStatementView, keyword: string): PartnerStatementView['flows'] {
  // Spaces alone count as no keyword, and the list is then handed back as it is, without a copy.
  if (keyword.trim() === '') return flows;
  return flows.filter(({ flowType, referenceNo, remark, lines = [] }) =>
    [flowType, referenceNo, remark ?? '', ...lines.map(lineTextOf)].some((text) =>
      matchesTextContains(text, keyword.trim()),
    ),
  );
}
