import type { PartnerType } from '@marwinto/shared/vocabulary';
import { useEffect, useState } from 'react';
import { account } from '../../account.ts';
import { formatDesktopFriendlyError } from '../messages/error-message.ts';
import { type PartnerEntry, partnerEntryOf } from './partner-entry.ts';

const TYPING_PAUSE_MS = 150;
const LIMIT = 50;

interface SearchResult {
  readonly query: string;
  readonly partners: readonly PartnerEntry[];
  readonly error?: string;
}

export interface PartnerSearch {
  /** The answer to the present query; nothing while it is on its way. */
  readonly result: SearchResult | undefined;
  readonly retry: () => void;
}

/** Asks for the partners of a query once the typing pauses; only the answer to the latest query counts. */
export function usePartnerSearch(
  partnerType: PartnerType,
  query: string,
  isNeeded: boolean,
  kind: string,
): PartnerSearch {
  const [result, setResult] = useState<SearchResult>();
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt searches again.
  useEffect(() => {
    setResult(undefined);
    if (!isNeeded || !query) return;
    let isCurrent = true;
    const timer = setTimeout(() => {
      account.searchPartners(partnerType, query, { limit: LIMIT }).then(
        ({ partners }) => isCurrent && setResult({ query, partners: partners.map(partnerEntryOf) }),
        (cause: unknown) =>
          isCurrent &&
          setResult({
            query,
            partners: [],
            error: formatDesktopFriendlyError(cause, `${kind}查询失败，请重试`),
          }),
      );
    }, TYPING_PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [partnerType, query, isNeeded, kind, attempt]);

  return {
    result: result?.query === query ? result : undefined,
    retry: () => setAttempt((count) => count + 1),
  };
}
