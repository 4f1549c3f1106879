import type { SessionSnapshot } from '@marwinto/shared/bridge';
import type { ReactNode } from 'react';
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
import { WORKSPACE_GROUPS, type Workspace, type WorkspaceId } from '../workspaces/index.ts';
import { useOnline } from './use-online.ts';

export interface SidebarProps {
  readonly active: WorkspaceId;
  readonly busy: boolean;
  /** The workspaces that the user may open. */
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

export interface TopBarProps {
  readonly title: string;
  readonly session: Pick<SessionSnapshot, 'name' | 'shop'>;
  readonly busy: boolean;
  readonly onShortcuts: () => void;
  readonly onLogout: () => void;
  /** The uploads that are still waiting. */
  readonly children?: ReactNode;
}

export function TopBar({ title, session, busy, onShortcuts, onLogout, children }: TopBarProps) {
  const isOnline = useOnline();
  return (
    <Bar title={title}>
      <Pill icon="store">{[session.name, session.shop].filter(Boolean).join(' · ')}</Pill>
      <Pill icon={isOnline ? 'online' : 'offline'} tone={isOnline === false ? 'offline' : undefined}>
        {connectivityText(isOnline)}
      </Pill>
      {children}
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

function connectivityText(isOnline: boolean | null): string {
  if (isOnline === null) return '正在检查连接';
  return isOnline ? '网络正常' : '服务暂时不可达';
}
