import { isForTechnicians } from '@marwinto/shared/errors';
import { isCatalogCursorExpired } from '../pull-pages/index.ts';

const NOT_FINISHED = '同步没有完成，本机的数据都还在。请检查网络后重试，仍不成功请联系客服';

/** Gives a failure a sentence for the user when its message speaks of tables and ids. The server's sentences stay. */
export function withSentence(error: unknown): unknown {
  if (!(error instanceof Error) || isCatalogCursorExpired(error)) return error;
  const isKnown = error.message === 'fetch failed' || ('status' in error && error.status !== undefined);
  if (isKnown || !isForTechnicians(error.message)) return error;
  return Object.assign(error, { userMessage: NOT_FINISHED });
}
