import { useCallback, useEffect, useRef, useState } from 'react';
import { account } from '../../account.ts';
import { formatDesktopFriendlyError } from '../../controls/index.ts';
import { fromAdminProduct, type PickerProduct, type PriceMode } from '../bill-lines/index.ts';

const TYPING_PAUSE_MS = 180;

export interface ProductPages {
  readonly products: readonly PickerProduct[];
  readonly hasMore: boolean;
  readonly isBusy: boolean;
  readonly error: string;
  readonly setError: (message: string) => void;
  readonly loadMore: () => void;
  readonly loadAgain: () => void;
}

/** The archive's active products for a keyword, page by page. Answers to an older keyword are dropped. */
export function useProductPages(keyword: string, priceMode: PriceMode): ProductPages {
  const [products, setProducts] = useState<readonly PickerProduct[]>([]);
  const [cursor, setCursor] = useState<string>();
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  const generation = useRef(0);
  const query = keyword.trim();

  const load = useCallback(
    async (from?: string) => {
      if (from === undefined) generation.current += 1;
      const own = generation.current;
      setIsBusy(true);
      setError('');
      try {
        const page = await account.archiveProductPage({
          status: 'active',
          keyword: query,
          ...(from !== undefined && { cursor: from }),
        });
        if (own !== generation.current) return;
        const items = page.items.map((product) => fromAdminProduct(product, priceMode));
        setProducts((listed) => {
          if (from === undefined) return items;
          const known = new Set(listed.map(({ businessId }) => businessId));
          return [...listed, ...items.filter(({ businessId }) => !known.has(businessId))];
        });
        setCursor(page.nextCursor);
      } catch (cause) {
        if (own === generation.current) setError(formatDesktopFriendlyError(cause, '商品加载失败，请重试'));
      } finally {
        if (own === generation.current) setIsBusy(false);
      }
    },
    [query, priceMode],
  );

  useEffect(() => {
    const timer = setTimeout(() => void load(), query ? TYPING_PAUSE_MS : 0);
    return () => {
      clearTimeout(timer);
      generation.current += 1;
    };
  }, [load, query]);

  return {
    products,
    hasMore: cursor !== undefined,
    isBusy,
    error,
    setError,
    loadMore: () => {
      if (!isBusy && cursor !== undefined) void load(cursor);
    },
    loadAgain: () => void load(),
  };
}
