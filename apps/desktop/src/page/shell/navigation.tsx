import type { SessionSnapshot } from '@marwinto/shared/bridge';
import { type Dispatch, type SetStateAction, useEffect, useRef, useState } from 'react';
import { account, onAccountEvent } from '../account.ts';
import { PendingSyncBar, type PendingSyncBarProps } from '../banners/index.ts';
import {
  TopBar as Bar,
  Button,
  Sidebar as Frame,
  Icon,
  Key,
  Pill,
  SidebarGroup,
  SidebarItem,
} from '../controls/index.ts';
import { countPending, type Till, useDelayed, useStore } from '../state/index.ts';
import { WORKSPACE_GROUPS, type Workspace, type WorkspaceId } from '../workspaces/index.ts';

export interface SidebarProps {
  readonly active: WorkspaceId;
  readonly busy: boolean;
  /** Those that the user may open. */
  readonly workspaces: readonly Workspace[];
  readonly onSelect: (id: WorkspaceId) => void;
}

export function Sidebar({ active, busy, workspaces, onSelect }: SidebarProps) {
  const listed = workspaces.filter(({ hidden }) => !hidden);
  return (
    <Frame label="工作台切换" note="门店桌面端">
      {WORKSPACE_GROUPS.flatMap((group) => {
        const members = listed.filter((workspace) => workspace.group === group.id);
        if (members.length === 0) return [];
        return [
          <SidebarGroup key={group.label}>{group.label}</SidebarGroup>,
          ...members.map(({ id, label, icon, shortcut }) => (
            <SidebarItem
              key={id}
              icon={icon}
              shortcut={shortcut}
              isCurrent={id === active}
              disabled={busy}
              title={shortcut === undefined ? label : `${label} (Ctrl+${shortcut})`}
              onClick={() => onSelect(id)}
            >
              {label}
            </SidebarItem>
          )),
        ];
      })}
    </Frame>
  );
}

/** Whether the server can be reached; null before anybody knows. */
export function useOnline(): boolean | null {
  const [isOnline, setIsOnline] = useState<boolean | null>(null);
  useEffect(() => {
    let isAsking = true;
    const stop = onAccountEvent('connectivity-updated', (state) => {
      isAsking = false;
      setIsOnline(state);
    });
    // An event is news, the answer to the question may be older.
    account.getConnectivityState().then(
      (state) => isAsking && setIsOnline(state),
      () => undefined,
    );
    return () => {
      isAsking = false;
      stop();
    };
  }, []);
  return isOnline;
}

export interface TopBarProps {
  readonly title: string;
  readonly session: Pick<SessionSnapshot, 'name' | 'shop'>;
  /** Undefined until it is read. */
  readonly till: Till | undefined;
  readonly busy: boolean;
  readonly onShortcuts: () => void;
  readonly onLogout: () => void;
}

export function TopBar({ title, session, till, busy, onShortcuts, onLogout }: TopBarProps) {
  const isOnline = useOnline();
  return (
    <Bar title={title}>
      <Pill icon="store">{[session.name, session.shop].filter(Boolean).join(' · ')}</Pill>
      <Pill icon={isOnline ? 'online' : 'offline'} tone={isOnline === false ? 'offline' : undefined}>
        {connectivityText(isOnline)}
      </Pill>
      {till && <PendingPill till={till} isOnline={isOnline} />}
      <Button variant="ghost" size="sm" aria-haspopup="dialog" onClick={onShortcuts}>
        快捷键 <Key>Ctrl /</Key>
      </Button>
      <Button variant="ghost" size="sm" disabled={busy} onClick={onLogout}>
        <Icon name="logout" />
        退出登录
      </Button>
    </Bar>
  );
}

interface PendingPillProps {
  readonly till: Till;
  readonly isOnline: boolean | null;
}

function PendingPill({ till, isOnline }: PendingPillProps) {
  const pending = useStore(till, countPending);
  const isFresh = useStore(till, (state) => state.isFresh);
  const settled = isFresh ? '已全部同步' : isOnline === false ? '等待联网同步' : '正在同步…';
  return (
    <Pill icon="sync" tone={pending > 0 ? 'pending' : undefined}>
      {pending > 0 ? `待同步 ${pending} 笔` : settled}
    </Pill>
  );
}

const UPLOADS_BY_ITSELF_MS = 30_000;

export interface WaitingUploadsProps extends Omit<PendingSyncBarProps, 'showCount' | 'onDone' | 'onError'> {
  readonly setMessage: Dispatch<SetStateAction<string>>;
  readonly onWaiting: (isWaiting: boolean) => void;
}

/** What a synchronisation takes along within a moment needs nobody's hand. */
export function WaitingUploads({ setMessage, onWaiting, ...props }: WaitingUploadsProps) {
  const isOnline = useOnline();
  const isWaiting = useStore(props.till, (state) => countPending(state) > 0);
  const isStuck = useDelayed(isWaiting, UPLOADS_BY_ITSELF_MS);
  const told = useRef({ done: '', error: '' });
  useEffect(() => onWaiting(isWaiting), [isWaiting, onWaiting]);

  // Neither a failure is true once nothing waits any more, nor a success once something waits again.
  useEffect(() => {
    const outdated = isWaiting ? told.current.done : told.current.error;
    setMessage((shown) => (shown === outdated ? '' : shown));
  }, [isWaiting, setMessage]);

  function tell(outcome: 'done' | 'error', message: string): void {
    told.current[outcome] = message;
    setMessage(message);
  }

  if (!isStuck && (!isWaiting || isOnline !== false)) return null;
  return (
    <PendingSyncBar
      {...props}
      showCount
      onDone={(message) => tell('done', message)}
      onError={(message) => tell('error', message)}
    />
  );
}

function connectivityText(isOnline: boolean | null): string {
  if (isOnline === null) return '正在检查连接';
  return isOnline ? '网络正常' : '服务暂时不可达';
}
