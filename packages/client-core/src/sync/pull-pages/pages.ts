import { setTimeout } from 'node:timers/promises';
import type { SyncPullRequest, SyncPullResponse } from '@marwinto/shared/sync';
import { createLogger } from '../../diagnostics/index.ts';
import type { GiveWay, SyncTransport } from '../manager/engine.ts';
import {
  catalogCursorExpired,
  isCatalogCursorExpired,
  isPageCursorRefused,
  isWorthRepeating,
  throwIfCancelled,
} from './refusals.ts';

export const SYNC_PULL_CLIENT_PAGE_SIZE = 5000;
export const PULL_PAGE_RETRY_ATTEMPTS = 3;

/** A page is only cut where rows follow, so a server that goes on sending empty ones would keep the till for ever. */
const MOST_EMPTY_PAGES = 10;

const log = createLogger('SyncPagedPull');

export interface PullPagesOptions {
  readonly pageSize?: number;
  /** The cursor at which an earlier pull was interrupted. */
  readonly resumeCursor?: string | undefined;
  readonly signal?: AbortSignal | undefined;
  readonly giveWay?: GiveWay | undefined;
  /** Called when the server no longer knows the cursor: the pull then begins at page one. */
  readonly onCursorRejected?: () => unknown;
  readonly retryDelayMs?: (attempt: number) => number;
}

type PullTransport = Pick<SyncTransport, 'pull'>;

/** All pages of a pull, one after the other. While the caller deals with one, the next is on its way. */
export async function* iteratePullPages(
  transport: PullTransport,
  request: Omit<SyncPullRequest, 'page'>,
  {
    pageSize = SYNC_PULL_CLIENT_PAGE_SIZE,
    resumeCursor,
    onCursorRejected,
    giveWay = (work) => work,
    ...options
  }: PullPagesOptions = {},
): AsyncGenerator<SyncPullResponse> {
  const fetchPage = async (cursor?: string): Promise<SyncPullResponse> => {
    throwIfCancelled(options.signal);
    const page = { ...(cursor && { cursor }), limit: pageSize };
    return pullPageWithRetry(transport, { ...request, page }, options);
  };
  let cursor = resumeCursor;
  const firstPage = fetchPage(resumeCursor).catch(async (error: unknown) => {
    if (!resumeCursor || !isPageCursorRefused(error)) throw error;
    log.warn('[PULL] stored page cursor rejected by server; restarting from page one');
    await onCursorRejected?.();
    cursor = undefined;
    return fetchPage();
  });
  let page = await giveWay(firstPage);
  let emptyPages = 0;
  for (;;) {
    const following = page.page?.nextCursor;
    if (!following) {
      yield page;
      return;
    }
    emptyPages = isEmpty(page) ? emptyPages + 1 : 0;
    if (following === cursor || emptyPages > MOST_EMPTY_PAGES) {
      throw new Error('服务器的同步数据没有结尾，请稍后重试');
    }
    cursor = following;
    const next = fetchPage(following);
    // A failure is thrown when this page's turn comes, and must not count as unhandled until then.
    next.catch(() => undefined);
    yield page;
    page = await giveWay(next);
  }
}

function isEmpty({ changes }: SyncPullResponse): boolean {
  return Object.values(changes).every(
    ({ created, updated, deleted }) => created.length + updated.length + deleted.length === 0,
  );
}

export async function pullPageWithRetry(
  transport: PullTransport,
  request: SyncPullRequest,
  {
    signal,
    retryDelayMs = (attempt) => 500 * attempt,
  }: Pick<PullPagesOptions, 'signal' | 'retryDelayMs'> = {},
): Promise<SyncPullResponse> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await transport.pull(request, signal);
    } catch (error) {
      if (isCatalogCursorExpired(error)) throw catalogCursorExpired(error);
      if (attempt === PULL_PAGE_RETRY_ATTEMPTS || !isWorthRepeating(error, signal)) throw error;
      log.warn('[PULL] page request failed; retrying', { attempt, error });
      await setTimeout(retryDelayMs(attempt));
    }
  }
}
