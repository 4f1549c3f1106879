/** The fields that the pickup list reads of an order placed online by a customer. */
export interface PickupPreorder {
  readonly requestId: string;
  readonly source: 'manual' | 'miniprogram';
  readonly customerName: string;
  readonly itemCount: number;
  readonly totalAmount: number;
  readonly submittedAt: string;
  readonly remark?: string | undefined;
  readonly status: string;
}

export interface PickupOrderListItem<Preorder extends PickupPreorder = PickupPreorder> {
  readonly key: string;
  readonly kind: 'preorder';
  readonly source: Preorder['source'];
  readonly id: string;
  readonly customerName: string;
  readonly itemCount: number;
  readonly totalAmount: number;
  /** When the preorder was submitted, in epoch milliseconds. */
  readonly timestamp: number;
  readonly remark: string | undefined;
  readonly status: 'finish' | 'submitted';
  readonly preorder: Preorder;
}

/** Tells current answers from those of a list that has been reloaded since. */
export interface PreorderPageGeneration {
  readonly current: number;
  /** Called before each request of a page; its answer counts as long as the version is current. */
  readonly begin: (append: boolean) => number;
  readonly isCurrent: (version: number) => boolean;
}

/** The preorders that wait for their pickup, newest first. */
export function buildPickupOrderList<Preorder extends PickupPreorder>(
  preorders: readonly Preorder[],
): PickupOrderListItem<Preorder>[] {
  return preorders
    .map(toPickupItem)
    .sort((left, right) => right.timestamp - left.timestamp || left.key.localeCompare(right.key));
}

function toPickupItem<Preorder extends PickupPreorder>(preorder: Preorder): PickupOrderListItem<Preorder> {
  const { requestId, source, customerName, itemCount, totalAmount, submittedAt, remark, status } = preorder;
  return {
    key: `preorder:${requestId}`,
    kind: 'preorder',
    source,
    id: requestId,
    customerName,
    itemCount,
    totalAmount,
    timestamp: Date.parse(submittedAt),
    remark,
    status: status === 'finish' ? 'finish' : 'submitted',
    preorder,
  };
}

export function createPreorderPageGeneration(): PreorderPageGeneration {
  let current = 0;
  return {
    get current() {
      return current;
    },
    begin: (append) => {
      if (!append) current += 1;
      return current;
    },
    isCurrent: (version) => version === current,
  };
}

/** Preorders that came in between two requests move the pages, so a page may repeat rows of the one before. */
export function mergePreorderPage<Page extends { readonly list: readonly { readonly requestId: string }[] }>(
  previous: Page | null | undefined,
  next: Page,
  append: boolean,
): Page {
  const rows = append && previous ? [...previous.list, ...next.list] : next.list;
  const known = new Set<string>();
  const list = rows.filter(({ requestId }) => !known.has(requestId) && known.add(requestId));
  return { ...next, list };
}
