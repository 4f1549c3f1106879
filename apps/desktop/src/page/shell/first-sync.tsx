import type { FirstSyncProgress } from '@marwinto/shared/bridge';
import { useEffect, useState } from 'react';
import { onAccountEvent } from '../account.ts';
import { EmptyState, Progress, quantityText, Workspace } from '../controls/index.ts';

const RETRY_MS = 3000;

/** The content of the tables in a shopkeeper's words. The first match counts. */
const CONTENTS: readonly (readonly [RegExp, string])[] = [
  [/^(product|brands|colors|sizes)/, '商品'],
  [/^(customers|suppliers|member)/, '客户和供应商'],
  [/^purchase/, '进货单'],
  [/^sales/, '销售单'],
  [/^inventory/, '盘点和调拨'],
  [/^stock/, '库存流水'],
  [/^(payments|receipts|expenses|partner|customer_asset|settlement)/, '收付款'],
];

export interface FirstSyncState {
  /** Nothing has come so far without it. */
  readonly progress: FirstSyncProgress | undefined;
  readonly isRunning: boolean;
}

/** Follows the first synchronisation. While it has failed it is tried again: without it nobody can work here. */
export function useFirstSync(hasFailed: boolean, retry: () => Promise<void>): FirstSyncState {
  const [progress, setProgress] = useState<FirstSyncProgress>();
  const [isRunning, setIsRunning] = useState(false);
  useEffect(
    () =>
      onAccountEvent('first-sync', (latest) => {
        setProgress(latest);
        setIsRunning(true);
      }),
    [],
  );
  useEffect(() => {
    if (!hasFailed) return;
    let timer: ReturnType<typeof setTimeout>;
    let isOver = false;
    const waitAndRetry = (): void => {
      setIsRunning(false);
      timer = setTimeout(() => void retry().then(() => isOver || waitAndRetry()), RETRY_MS);
    };
    waitAndRetry();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [hasFailed, retry]);
  return { progress, isRunning };
}

export function FirstSync({ shop, progress, isRunning }: FirstSyncState & { readonly shop: string }) {
  return (
    <Workspace aside="none">
      <EmptyState
        title={`正在准备${shop}的数据`}
        description="商品、客户和单据取到这台电脑后，断网也能开单。"
        size="l"
        ridges
      >
        <Progress label="首次同步" />
        <p role="status">{progress?.records ? describe(progress, isRunning) : '正在连接服务器'}</p>
        {progress?.notices?.map(({ id, label, reason }) => (
          <p key={id}>{`${label}：${reason}`}</p>
        ))}
      </EmptyState>
    </Workspace>
  );
}

function describe({ records, table }: FirstSyncProgress, isRunning: boolean): string {
  const fetched = `已取到 ${quantityText(records)} 条`;
  if (!isRunning) return `${fetched}，稍后接着取`;
  if (table === null) return `${fetched}，正在整理`;
  const [, content = '基础资料'] = CONTENTS.find(([tables]) => tables.test(table)) ?? [];
  return `${fetched}，正在取${content}`;
}
