import type { TimelineDocumentRow } from '@marwinto/shared/bridge';
import { formatLocalClockHm } from '@marwinto/shared/calendar';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { permittedDocumentCenterCategories } from '@marwinto/shared/vocabulary';
import { type KeyboardEvent, memo, useEffect, useRef } from 'react';
import {
  Button,
  Check,
  Choice,
  Command,
  Days,
  EmptyState,
  LongList,
  type LongListHandle,
  Messages,
  Money,
  Notice,
  PanelBody,
  PanelFilters,
  Place,
  Toolbar,
  Workspace,
} from '../controls/index.ts';
import { useDelayed, useOnce, useStore } from '../state/index.ts';
import { DocumentDetail, type DocumentDetailProps } from './document-detail.tsx';
import { DocumentList, problemOf } from './document-list.ts';
import styles from './documents.module.css';
import { OpenDocument } from './open-document.ts';

export interface DocumentCenterProps extends Omit<DocumentDetailProps, 'document'> {
  readonly initialCategory?: DocumentCenterType | undefined;
  /** Takes what reads the list and the open document again; null when the centre goes. */
  readonly registerRefresh: (refresh: (() => Promise<void>) | null) => void;
}

const LIST_KEYS = ['ArrowDown', 'ArrowUp', 'PageDown', 'PageUp'];

/** Every kind of document in one list, and beside it the one in hand. */
export function DocumentCenter(props: DocumentCenterProps) {
  const { initialCategory, registerRefresh, ...detail } = props;
  const { list, document } = useOnce(() => connectModels(initialCategory));

  // biome-ignore lint/correctness/useExhaustiveDependencies: the shell hands down a new function each time.
  useEffect(() => {
    void list.apply();
    registerRefresh(async () => {
      await Promise.all([list.reload(), document.read()]);
    });
    return () => {
      registerRefresh(null);
      list.close();
      document.close();
    };
  }, [list, document]);

  return (
    <Workspace aside="wide">
      <DocumentListPanel list={list} permissions={props.permissions} />
      <DocumentDetail {...detail} document={document} />
    </Workspace>
  );
}

function connectModels(category: DocumentCenterType | undefined) {
  const list = new DocumentList(category);
  const document = new OpenDocument(() => list.reload());
  list.store.subscribe(() => document.open(list.store.get().selected));
  return { list, document };
}

interface DocumentListPanelProps {
  readonly list: DocumentList;
  readonly permissions: readonly string[];
}

function DocumentListPanel({ list, permissions }: DocumentListPanelProps) {
  const { criteria, rows, dayLabels, hasMore, selection, selected, isBusy, error } = useStore(list.store);
  const rowsInView = useRef<LongListHandle>(null);
  const isSlow = useDelayed(isBusy);
  const { category, keyword, startDay, endDay, hideVoided } = criteria;
  const categories = [
    { value: 'all' as const, label: '全部' },
    ...permittedDocumentCenterCategories(permissions).map(({ id, name }) => ({ value: id, label: name })),
  ];

  function leadToList(event: KeyboardEvent): void {
    if (LIST_KEYS.includes(event.key)) rowsInView.current?.handleKey(event);
  }

  return (
    <Place label="单据">
      <Command
        icon="search"
        label="单号、客户、备注"
        placeholder="单号、客户、备注"
        maxLength={100}
        value={keyword}
        onChange={(text) => list.type(text)}
        onSubmit={() => void list.find()}
        onKeyDown={leadToList}
      />
      <PanelFilters>
        <Choice
          look="filter"
          label="单据类型"
          options={categories}
          value={category}
          onChange={(next) => list.narrow({ category: next })}
        />
        <Toolbar ends>
          <Days
            start={startDay}
            end={endDay}
            onChange={(start, end) => list.narrow({ startDay: start, endDay: end })}
          />
          <Check checked={hideVoided} onChange={(isHidden) => list.narrow({ hideVoided: isHidden })}>
            隐藏作废
          </Check>
        </Toolbar>
      </PanelFilters>
      {rows.length > 0 ? (
        <LongList
          key={selection}
          ref={rowsInView}
          look="table"
          label="单据列表"
          className={styles.documents}
          rows={rows}
          keyOf={(row) => row.id}
          headingOf={(row) => dayLabels[row.dayKey] ?? row.dayKey}
          toneOf={(row) => (row.isVoided ? 'void' : undefined)}
          chosen={selected?.id}
          onChoose={(row) => list.select(row)}
          end={
            hasMore && (
              <Toolbar>
                <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => void list.loadMore()}>
                  加载更多
                </Button>
              </Toolbar>
            )
          }
        >
          {(row) => <DocumentCells row={row} />}
        </LongList>
      ) : (
        <PanelBody>
          {!isBusy && !error && <EmptyState title="没有符合条件的单据" />}
          {isSlow && <EmptyState title="正在读取单据…" />}
        </PanelBody>
      )}
      <Messages>
        <Notice tone="error">{problemOf(criteria)}</Notice>
        <Notice tone="error">
          {error && (
            <>
              <p>{error}</p>
              <Button size="sm" onClick={() => void (rows.length > 0 ? list.reload() : list.apply())}>
                重试
              </Button>
            </>
          )}
        </Notice>
      </Messages>
    </Place>
  );
}

/** Drawn once: neither scrolling nor another choice changes what a row says. */
const DocumentCells = memo(({ row }: { readonly row: TimelineDocumentRow }) => (
  <>
    <span>{row.typeLabel}</span>
    <b>{row.partnerName || row.summaryText}</b>
    <code>{row.billNo}</code>
    <time>{formatLocalClockHm(row.businessDateIso)}</time>
    {row.amount !== null && <Money amount={row.amount} />}
  </>
));
