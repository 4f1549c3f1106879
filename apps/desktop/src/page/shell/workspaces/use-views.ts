import type { CatalogView } from '@marwinto/shared/bridge';
import { useCallback, useRef, useState } from 'react';
import { formatDesktopFriendlyError } from '../../controls/index.ts';
import { mergeCatalogView } from './catalog-view.ts';
import { findWorkspace, IncompleteViewError, type LoadContext, type WorkspaceId } from './workspaces.ts';

type Refresh = () => Promise<CatalogView>;

export interface Views {
  readonly views: Partial<Record<WorkspaceId, CatalogView>>;
  readonly errors: Partial<Record<WorkspaceId, string>>;
  /** Reads a workspace's view, for what it was last asked for; what it shows stays until the answer is there. */
  load(id: WorkspaceId, context?: LoadContext): Promise<void>;
  /** Reads it again with the filters that its screen has set. */
  refresh(id: WorkspaceId): Promise<void>;
  update(id: WorkspaceId, answer: CatalogView): void;
  registerRefresh(id: WorkspaceId, refresh: Refresh | null): void;
}

/** The view of each workspace, the first one's at once. An answer that was overtaken by a later one is dropped. */
export function useViews(first: WorkspaceId): Views {
  const [ahead] = useState(() => readAhead(first));
  const [views, setViews] = useState<Views['views']>({});
  const [errors, setErrors] = useState<Views['errors']>({});
  const refreshes = useRef(new Map<WorkspaceId, Refresh>());
  const latest = useRef(new Map<WorkspaceId, number>());
  const contexts = useRef(new Map<WorkspaceId, LoadContext>());

  const update = useCallback((id: WorkspaceId, answer: CatalogView) => {
    setViews((all) => ({ ...all, [id]: mergeCatalogView(all[id], answer) }));
  }, []);

  const read = useCallback(
    async (id: WorkspaceId, work: () => Promise<CatalogView>) => {
      const turn = (latest.current.get(id) ?? 0) + 1;
      latest.current.set(id, turn);
      const isLatest = () => latest.current.get(id) === turn;
      try {
        const view = await work();
        if (!isLatest()) return;
        update(id, view);
        setErrors((all) => ({ ...all, [id]: '' }));
      } catch (cause) {
        if (!isLatest()) return;
        if (cause instanceof IncompleteViewError) update(id, cause.view);
        setErrors((all) => ({ ...all, [id]: formatDesktopFriendlyError(cause, '数据读取失败，请稍后重试') }));
      }
    },
    [update],
  );

  const load = useCallback(
    async (id: WorkspaceId, context = contexts.current.get(id) ?? { query: '' }) => {
      contexts.current.set(id, context);
      const { load: loadView } = findWorkspace(id);
      const begun = id === first ? ahead.take() : undefined;
      if (loadView) await read(id, () => begun ?? loadView(context));
    },
    [read, first, ahead],
  );

  const refresh = useCallback(
    async (id: WorkspaceId) => {
      const own = refreshes.current.get(id);
      if (own) await read(id, own);
      else await load(id);
    },
    [load, read],
  );

  const registerRefresh = useCallback((id: WorkspaceId, own: Refresh | null) => {
    if (own) refreshes.current.set(id, own);
    else refreshes.current.delete(id);
  }, []);

  return { views, errors, load, refresh, update, registerRefresh };
}

/** To draw the shell takes as long as the answer, so it is asked for before. */
function readAhead(id: WorkspaceId) {
  let view = findWorkspace(id).load?.({ query: '' });
  // Whoever takes it hears of its failure.
  view?.catch(() => undefined);
  return {
    take(): Promise<CatalogView> | undefined {
      const begun = view;
      view = undefined;
      return begun;
    },
  };
}
