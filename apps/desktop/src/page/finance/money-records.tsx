import type { ReactNode } from 'react';
import { useState } from 'react';
import {
  Button,
  Check,
  type ConfirmationRequest,
  EmptyState,
  LongList,
  Messages,
  Notice,
  PanelBody,
  PanelHeader,
  Place,
  printDesktopDocument,
  SearchField,
  Toolbar,
} from '../controls/index.ts';
import { CommandConflictNotice } from '../shell/banners/index.ts';
import { useStore } from '../state/index.ts';
import type { FinanceDesk } from './finance-desk.ts';
import { type MoneyRow, pageOf, rowsOf } from './finance-lists.ts';

export interface MoneyRecordsProps<Row extends MoneyRow> {
  readonly desk: FinanceDesk;
  /** 收款单, 付款单 or 费用单. */
  readonly noun: string;
  readonly className: string | undefined;
  readonly cells: (row: Row) => ReactNode;
  /** What the open row shows above its actions. */
  readonly parts?: (row: Row) => ReactNode;
  readonly voidLabel: (row: Row) => string;
  readonly confirmation: (row: Row) => ConfirmationRequest;
  readonly onVoid: (row: Row) => void;
}

/** The bills of late, and what can be done with the one in hand. */
export function MoneyRecords<Row extends MoneyRow>(props: MoneyRecordsProps<Row>) {
  const { desk, noun, className, cells } = props;
  const { kind, view } = desk;
  const { isBusy, keyword, hideVoided, selection } = useStore(desk.store);
  const [open, setOpen] = useState('');
  const rows = rowsOf(view, kind) as readonly Row[];
  return (
    <Place label={noun} surface="workspace" accent="finance">
      <PanelHeader title={`近期${noun} (${rows.length})`}>
        <SearchField
          label={`查找${noun}`}
          placeholder="单号、备注"
          maxLength={100}
          value={keyword}
          onChange={(text) => desk.search(text)}
        />
        <Check checked={hideVoided} onChange={(isHidden) => desk.setHideVoided(isHidden)}>
          隐藏作废
        </Check>
      </PanelHeader>
      {rows.length > 0 ? (
        <LongList
          key={selection}
          look="table"
          label={`${noun}列表`}
          className={className}
          rows={rows}
          keyOf={(row) => row.billNo}
          toneOf={({ cancelled, synced }) => (cancelled ? 'void' : synced ? undefined : 'pending')}
          chosen={open}
          onChoose={(row) => setOpen(row.billNo)}
          detailsOf={(row) => <RowDetails {...props} row={row} />}
          end={
            pageOf(view, kind)?.hasMore && (
              <Toolbar>
                <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => desk.loadMore()}>
                  加载更多{noun}
                </Button>
              </Toolbar>
            )
          }
        >
          {cells}
        </LongList>
      ) : (
        <PanelBody>
          <EmptyState title={`暂无${noun}`} />
        </PanelBody>
      )}
      <FinanceMessages desk={desk} />
    </Place>
  );
}

function RowDetails<Row extends MoneyRow>(props: MoneyRecordsProps<Row> & { readonly row: Row }) {
  const { desk, row, parts, voidLabel, confirmation, onVoid } = props;
  const { isBusy } = useStore(desk.store);
  const { billNo, canVoid, cancelled } = row;
  const { setBusy, setError, setStatus, kind: docKind } = desk;
  const action = { size: 'sm', disabled: isBusy } as const;
  return (
    <>
      {parts?.(row)}
      <Toolbar>
        <Button
          {...action}
          variant="ghost"
          onClick={() => void printDesktopDocument({ docKind, billNo, setBusy, setError, setStatus })}
        >
          打印
        </Button>
        {canVoid && !cancelled && (
          <Button {...action} variant="danger" confirmation={confirmation(row)} onClick={() => onVoid(row)}>
            {voidLabel(row)}
          </Button>
        )}
      </Toolbar>
    </>
  );
}

function FinanceMessages({ desk }: { readonly desk: FinanceDesk }) {
  const { isBusy, error, status, refreshError, conflict } = useStore(desk.store);
  return (
    <Messages>
      <Notice tone="error">{error}</Notice>
      {!refreshError && <Notice>{status}</Notice>}
      {refreshError && (
        <Notice tone="warning">
          {status && <h3>{status}</h3>}
          <p>{refreshError}</p>
          <Button size="sm" disabled={isBusy} onClick={() => desk.refreshAgain()}>
            重新刷新列表
          </Button>
        </Notice>
      )}
      {conflict && <CommandConflictNotice {...conflict} conflict={conflict.info} busy={isBusy} />}
    </Messages>
  );
}
