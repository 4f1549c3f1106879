import { useEffect, useRef } from 'react';
import { useFocusOnReturn } from '../../bills/index.ts';
import type { LongListHandle } from '../../controls/index.ts';
import { keepKeysUntil, useScans } from '../../keys/index.ts';
import { RecordSearch } from '../../state/index.ts';
import type { FormKind } from '../forms/goods-side.tsx';
import type { InventoryModels } from '../inventory-models.ts';
import type { InventoryRights } from '../rights.ts';
import { CheckRecord, TransferRecord } from './record-detail.tsx';
import { RecordsPane } from './records-pane.tsx';

export interface RecordsTabProps {
  readonly models: InventoryModels;
  readonly kind: FormKind;
  readonly onKindChange: (kind: FormKind) => void;
  readonly rights: InventoryRights;
  /** The id of the user's shop. */
  readonly shopId: string;
}

/** The counts and transfers of the shop. */
export function RecordsTab({ models, kind, onKindChange, rights, shopId }: RecordsTabProps) {
  const { desk } = models;
  const list = kind === 'check' ? desk.checks : desk.transfers;
  const search = useRef<HTMLInputElement>(null);
  const rows = useRef<LongListHandle>(null);
  useFocusOnReturn(search, kind, desk);
  useScans(search, { onScan: (code) => keepKeysUntil(list.search(code)) });
  // The records are read when somebody opens them first.
  useEffect(() => {
    if (!list.store.get().isRead) void list.apply();
  }, [list]);
  return (
    <>
      <RecordSearch
        ref={search}
        label="单号、商品、备注"
        records={list}
        store={list.store}
        onDown={(event) => rows.current?.take(event)}
      />
      <RecordsPane ref={rows} {...{ desk, kind, onKindChange, rights, shopId }} />
      {kind === 'check' ? <CheckRecord desk={desk} /> : <TransferRecord desk={desk} shopId={shopId} />}
    </>
  );
}
