import type { CatalogView, SessionSnapshot, SettledRetailCheckout } from '@marwinto/shared/bridge';
import { readLoadableValue } from '@marwinto/shared/tenant';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { account, onAccountEvent } from '../account.ts';
import { Banner, Button, ConfirmationProvider, WindowFrame } from '../controls/index.ts';
import { application } from '../desktop.ts';
import { useDelayed } from '../state/index.ts';
import styles from './app-shell.module.css';
import { RetailPendingBanner, SyncNoticesBanner } from './banners/index.ts';
import { FirstSync, useFirstSync } from './first-sync.tsx';
import { Sidebar, TopBar } from './navigation.tsx';
import { ShortcutsHelp } from './shortcuts-help.tsx';
import { focusSearch, useGlobalKeys } from './use-global-keys.ts';
import {
  applyLoadedShellBusinessSettings,
  createInitialShellBusinessSettings,
} from './workspaces/business-settings.ts';
import { countPending } from './workspaces/catalog-view.ts';
import {
  type OrderCopyRequest,
  type ScreenProps,
  type WorkspaceNavigation,
  WorkspaceNavigationContext,
} from './workspaces/screen.ts';
import { SCREENS } from './workspaces/screens.tsx';
import type { GlobalShortcut } from './workspaces/shortcuts.ts';
import { useViews } from './workspaces/use-views.ts';
import {
  canAccessWorkspace,
  DEFAULT_WORKSPACE,
  findWorkspace,
  WORKSPACES,
  type WorkspaceId,
} from './workspaces/workspaces.ts';

export interface AppShellProps {
  readonly session: SessionSnapshot;
  /** The user has asked to sign out. */
  readonly isLeaving: boolean;
  readonly onSessionUpdated: (session: SessionSnapshot) => void;
  readonly onLogout: () => void;
}

/** The window of a signed-in user. Another tenant, user or shop gets a new one. */
export function AppShell(props: AppShellProps) {
  const { tenantId, userId, shopId } = props.session;
  const key = JSON.stringify([tenantId, userId, shopId]);
  return (
    <ConfirmationProvider key={key}>
      <AppShellSession {...props} />
    </ConfirmationProvider>
  );
}

const MIGRATION_FAILURE = '目录数据库迁移失败';
const LONG_WAIT_MS = 1500;
/** A whole view would keep the next customer's first scan waiting. */
const QUIET_MS = 500;
const LONGEST_PAUSE_MS = 5000;

function AppShellSession({ session, isLeaving, onSessionUpdated, onLogout }: AppShellProps) {
  const [current, setCurrent] = useState<WorkspaceId>(DEFAULT_WORKSPACE);
  const [visited, setVisited] = useState<readonly WorkspaceId[]>([DEFAULT_WORKSPACE]);
  const [isBusy, setIsBusy] = useState(false);
  const [message, setMessage] = useState('');
  const [isHelpOpen, setIsHelpOpen] = useState(false);
  const [settings, setSettings] = useState(createInitialShellBusinessSettings);
  const [acknowledgedRetail, setAcknowledgedRetail] = useState<readonly SettledRetailCheckout[]>([]);
  const [copyRequest, setCopyRequest] = useState<OrderCopyRequest>();
  const [documents, setDocuments] = useState<{
    category: DocumentCenterType | undefined;
    sequence: number;
  }>();
  const [billNo, setBillNo] = useState('');
  const created = useRef<((view: CatalogView) => void) | undefined>(undefined);
  const returnTo = useRef<WorkspaceId>('products');
  const dirty = useRef(new Set<string>());
  const sequence = useRef(0);
  const { views, errors, load, refresh, update, registerRefresh } = useViews(DEFAULT_WORKSPACE);

  const workspaces = useMemo(
    () => WORKSPACES.filter((workspace) => SCREENS[workspace.id] && canAccessWorkspace(workspace, session)),
    [session],
  );
  const canOpen = useCallback((id: WorkspaceId) => workspaces.some((each) => each.id === id), [workspaces]);

  const show = useCallback((id: WorkspaceId) => {
    setCurrent(id);
    setVisited((all) => (all.includes(id) ? all : [...all, id]));
  }, []);

  const open = useCallback(
    (id: WorkspaceId) => {
      show(id);
      void refresh(id);
    },
    [show, refresh],
  );

  const loadSettings = useCallback(async () => {
    // Without an answer the screens go on with what they know.
    const { business } = await account.readSettings().catch(() => ({ business: undefined }));
    setSettings((previous) => applyLoadedShellBusinessSettings(previous, business));
  }, []);

  useEffect(() => {
    void load(DEFAULT_WORKSPACE);
    void loadSettings();
  }, [load, loadSettings]);

  useBackgroundNews(current, isBusy, refresh);

  const navigation = useMemo<WorkspaceNavigation>(
    () => ({
      permissions: session.permissions,
      open,
      canOpen,
      openDocuments(category) {
        setDocuments({ category, sequence: ++sequence.current });
        open('documents');
      },
      copyOrder(request) {
        setCopyRequest({ ...request, sequence: ++sequence.current });
        open(request.kind === 'salesOrder' ? 'sales' : 'purchases');
      },
      openSale(saleBillNo) {
        setBillNo(saleBillNo);
        show('sales-aftersales');
        void load('sales-aftersales', { query: saleBillNo });
      },
      createProduct(onCreated) {
        created.current = onCreated;
        setCurrent((from) => {
          returnTo.current = from;
          return from;
        });
        open('product-create');
      },
      setDirty(id, isDirty) {
        if (isDirty) dirty.current.add(id);
        else dirty.current.delete(id);
        application().send('desktop-dirty-drafts', dirty.current.size > 0);
      },
    }),
    [session.permissions, open, canOpen, show, load],
  );

  function act(shortcut: GlobalShortcut): boolean {
    const isDialogOpen = document.querySelector('dialog[open]') !== null;
    if (shortcut.kind === 'shortcutsHelp') {
      if (isDialogOpen && !isHelpOpen) return false;
      setIsHelpOpen(!isHelpOpen);
      return true;
    }
    if (isDialogOpen) return false;
    if (shortcut.kind === 'search') {
      focusSearch();
      return true;
    }
    const target =
      shortcut.kind === 'workspace'
        ? WORKSPACES.find((workspace) => workspace.shortcut === shortcut.shortcut)
        : findWorkspace('settings');
    if (!target || !canOpen(target.id) || isBusy) return false;
    open(target.id);
    return true;
  }
  useGlobalKeys(act);

  async function exportDiagnostic(): Promise<void> {
    setIsBusy(true);
    try {
      const isSaved = await account.exportMigrationDiagnostic();
      setMessage(isSaved ? '诊断已保存，可交给客服' : '已取消导出');
    } catch {
      setMessage('导出失败，请选择新的文件名和可写目录');
    } finally {
      setIsBusy(false);
    }
  }

  function finishRetail(view: CatalogView, notice: string): void {
    setMessage(notice);
    const confirmed = view.recoveredRetail?.confirmed ?? [];
    if (confirmed.length > 0) setAcknowledgedRetail((queue) => [...queue, ...confirmed]);
    update(current, view);
    const isSettled = view.pendingRetailList.length === 0 || confirmed.length > 0;
    if (isSettled && current !== 'settings') void refresh(current);
  }

  const view = views[current];
  const till = view ?? views[DEFAULT_WORKSPACE];
  const failure = errors[current] ?? '';
  // A shop that was switched to may be new to this computer as well. Only the wait tells.
  const isWaiting = !till && !failure;
  const isWaitingLong = useDelayed(isWaiting, LONG_WAIT_MS);
  const firstSync = useFirstSync(
    !till && failure !== '' && !failure.startsWith(MIGRATION_FAILURE),
    useCallback(() => refresh(current), [refresh, current]),
  );
  const isFirstSync =
    isWaitingLong || (session.pending && isWaiting) || (!till && firstSync.progress !== undefined);
  // It goes on meanwhile.
  const error = isFirstSync && firstSync.isRunning ? '' : failure;
  const title = isFirstSync ? '首次同步' : findWorkspace(current).label;

  const screenProps = (id: WorkspaceId): ScreenProps => ({
    session,
    settings: readLoadableValue(settings),
    acknowledgedRetail,
    copyRequest,
    documentCategory: documents?.category,
    billNo,
    update: (answer) => update(id, answer),
    registerRefresh: (own) => registerRefresh(id, own),
    onSessionUpdated,
    onSettingsLoaded: loadSettings,
    onProductSaved: (answer) => {
      created.current?.(answer);
      created.current = undefined;
      open(returnTo.current);
    },
    onProductCancelled: () => open(returnTo.current),
  });

  return (
    <WorkspaceNavigationContext value={navigation}>
      <WindowFrame>
        <Sidebar active={current} busy={isBusy || isFirstSync} workspaces={workspaces} onSelect={open} />
        <TopBar
          title={title}
          session={session}
          pending={till ? countPending(till) : null}
          busy={isBusy || isLeaving}
          onLogout={onLogout}
        />
        <div className={styles.banners}>
          {till && (
            <>
              <RetailPendingBanner
                pending={till.pendingRetailCheckout}
                pendingList={till.pendingRetailList}
                busy={isBusy}
                onBusyChange={setIsBusy}
                onResolved={finishRetail}
                onError={setMessage}
              />
              <SyncNoticesBanner
                notices={till.syncNotices}
                onAcknowledged={(answer) => update(current, answer)}
                onError={setMessage}
              />
            </>
          )}
          {(error || message) && (
            <Banner
              tone={error ? 'warning' : undefined}
              actions={
                <>
                  {error.startsWith(MIGRATION_FAILURE) && (
                    <Button size="sm" disabled={isBusy} onClick={exportDiagnostic}>
                      导出诊断
                    </Button>
                  )}
                  {error && (
                    <Button size="sm" disabled={isBusy} onClick={() => void refresh(current)}>
                      重试
                    </Button>
                  )}
                  {message && (
                    <Button variant="ghost" size="sm" onClick={() => setMessage('')}>
                      知道了
                    </Button>
                  )}
                </>
              }
            >
              {[error, message].filter(Boolean).join(' ')}
            </Banner>
          )}
        </div>
        {isFirstSync && <FirstSync shop={session.shop ?? '门店'} {...firstSync} />}
        {visited.map((id) => (
          <div key={id} className={styles.view} hidden={id !== current}>
            <ScreenOf id={id} view={views[id]} requestKey={requestKey(id)} screenProps={screenProps(id)} />
          </div>
        ))}
        {isHelpOpen && <ShortcutsHelp onClose={() => setIsHelpOpen(false)} />}
      </WindowFrame>
    </WorkspaceNavigationContext>
  );

  /** A new request of this kind starts the screen afresh. */
  function requestKey(id: WorkspaceId): string | number | undefined {
    if (id === 'documents') return documents?.sequence;
    if (id === 'sales-aftersales') return billNo;
    return undefined;
  }
}

interface ScreenOfProps {
  readonly id: WorkspaceId;
  readonly view: CatalogView | undefined;
  readonly requestKey: string | number | undefined;
  readonly screenProps: ScreenProps;
}

function ScreenOf({ id, view, requestKey, screenProps }: ScreenOfProps) {
  const screen = SCREENS[id];
  if (!screen) return null;
  if (!screen.needsView) return <screen.Component key={requestKey} {...screenProps} />;
  return view ? <screen.Component key={requestKey} {...screenProps} catalog={view} /> : null;
}

/** After a synchronisation in the background: only what is shown, once at a time, and never under the user's hands. */
function useBackgroundNews(
  current: WorkspaceId,
  isBusy: boolean,
  refresh: (id: WorkspaceId) => Promise<void>,
): void {
  const latest = useRef({ current, isBusy });
  useEffect(() => {
    latest.current = { current, isBusy };
  });
  useEffect(() => {
    let isRefreshing = false;
    let typedAt = Number.NEGATIVE_INFINITY;
    const noteKey = (): void => {
      typedAt = performance.now();
    };
    const isTyping = () => performance.now() - typedAt < QUIET_MS;

    async function follow(): Promise<void> {
      const latestStart = performance.now() + LONGEST_PAUSE_MS;
      while (isTyping() && performance.now() < latestStart) {
        await new Promise((resolve) => setTimeout(resolve, QUIET_MS));
      }
      if (!latest.current.isBusy) await refresh(latest.current.current);
    }

    window.addEventListener('keydown', noteKey, { capture: true });
    const stopListening = onAccountEvent('remote-updated', () => {
      if (isRefreshing || latest.current.isBusy) return;
      isRefreshing = true;
      void follow().finally(() => {
        isRefreshing = false;
      });
    });
    return () => {
      window.removeEventListener('keydown', noteKey, { capture: true });
      stopListening();
    };
  }, [refresh]);
}
