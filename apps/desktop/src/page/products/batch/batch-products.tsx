/*
 * Shows the products of an archive with boxes to tick, and above them the actions for what is
 * ticked. Both parts read the same stores: a tick goes to the batch, whose selection then redraws
 * the boxes, the count and the buttons. The selection maps ids to codes and is separate from the
 * loaded list, so it can hold products that the list doesn't show. While the batch is busy, boxes
 * and buttons are locked, which keeps the selection from being changed here during an action.
 */
import type { AdminProductRecord } from '@marwinto/shared/bridge';
import { type KeyboardEvent, use, useRef } from 'react';
import {
  Button,
  ConfirmationContext,
  confirmDelete,
  Money,
  PanelBody,
  PanelHeader,
  Pill,
  RecordList,
  RecordRow,
  rowsOf,
  rowWithKeys,
  Toolbar,
  useRowsInSight,
} from '../../controls/index.ts';
import { isComposing } from '../../keys/index.ts';
import { LoadMore, useStore } from '../../state/index.ts';
import { stockText } from '../product-texts.ts';
import styles from '../products.module.css';
import type { ProductRights } from '../rights.ts';
import type { ProductArchive } from '../workspace/product-archive.ts';

export interface BatchProductsProps {
  readonly archive: ProductArchive;
}

/**
 * Limits how many codes a question spells out, since a selection can be much longer than a dialog.
 */
const MOST_NAMED = 10;

/** Puts all ticked products on sale, takes them off it, or deletes them. */
export function BatchHeader({ archive, rights }: BatchProductsProps & { readonly rights: ProductRights }) {
  const { batch, list } = archive;
  const { isBusy } = useStore(batch.desk.store);
  const { selection } = useStore(batch.store);
  const { query, items } = useStore(list.store);
  const { status } = query;
  const confirm = use(ConfirmationContext);
  // The list that is shown decides the direction: from the active one products are taken off sale,
  // from any other they are put on it. The right is looked up for this target, so a user may have
  // the button in one list and not in the other.
  const target = status === 'active' ? 'inactive' : 'active';
  // True when there is nothing to do or something is being done already; either way both buttons
  // are disabled.
  const isIdle = isBusy || selection.size === 0;
  const verb = target === 'inactive' ? '下架' : '上架';
  const all = `所选的 ${selection.size} 款商品`;
  const codes = describe([...selection.values()]);
  const listed = new Set(items.map(({ businessId }) => businessId));
  // Asks whether each ticked product is among the loaded items, not whether it is scrolled into
  // view. If so, the status changes without a question. If one ticked product of five isn't
  // loaded, the user is asked first and reads the codes. Deleting asks in both cases.
  const isInSight = [...selection.keys()].every((id) => listed.has(id));
  return (
    <PanelHeader
      title="选择商品"
      actions={
        <>
          {rights.canSetStatus[target] && (
            <Button
              size="sm"
              disabled={isIdle}
              confirmation={
                isInSight
                  ? undefined
                  : { title: `${verb}${all}？`, description: codes, confirmLabel: `确认${verb}` }
              }
              onClick={() => void batch.apply(target, confirm)}
            >
              {`${verb}所选`}
            </Button>
          )}
          {rights.canDelete && (
            <Button
              variant="danger"
              size="sm"
              disabled={isIdle}
              confirmation={confirmDelete(all, `${codes}有库存或受保护的商品会保留，已有单据记录不受影响。`)}
              onClick={() => void batch.apply('delete', confirm)}
            >
              删除所选
            </Button>
          )}
        </>
      }
    >
      <Pill>{`已选 ${selection.size} 款`}</Pill>
    </PanelHeader>
  );
}

/** The products of the archive, each with a box to tick. */
export function BatchProducts({ archive }: BatchProductsProps) {
  const { batch, list } = archive;
  const { isBusy } = useStore(batch.desk.store);
  const { selection } = useStore(batch.store);
  const { items } = useStore(list.store);
  const body = useRef<HTMLDivElement>(null);
  // Rows are told apart by their id, the same one that serves as their key and in the selection.
  const drawInSight = useRowsInSight({ body, rows: items, keyOf: ({ businessId }) => businessId });
  return (
    <PanelBody ref={body} onKeyDown={moveToTick}>
      <RecordList label="选择商品" className={styles.ticks}>
        {drawInSight((product) => (
          <ProductRow
            key={product.businessId}
            product={product}
            isTicked={selection.has(product.businessId)}
            disabled={isBusy}
            onTick={(isTicked) => batch.tick(product, isTicked)}
          />
        ))}
      </RecordList>
      <Toolbar className={styles.more}>
        <LoadMore list={list} noun="商品" />
      </Toolbar>
    </PanelBody>
  );
}

function describe(codes: readonly string[]): string {
  // Twelve codes give the first ten followed by '等'; exactly ten are listed without it. The text
  // ends with a full stop, so the caller can append a further sentence directly.
  const more = codes.length > MOST_NAMED ? '等' : '';
  return `商品：${codes.slice(0, MOST_NAMED).join('、')}${more}。`;
}

interface ProductRowProps {
  readonly product: AdminProductRecord;
  readonly isTicked: boolean;
  readonly disabled: boolean;
  readonly onTick: (isTicked: boolean) => void;
}

/**
 * The box keeps no state of its own: it shows isTicked, so a click becomes visible once the batch
 * has taken it into its selection.
 */
function ProductRow({ product, isTicked, disabled, onTick }: ProductRowProps) {
  const { code, specMode, retailPrice, totalStock } = product;
  return (
    <RecordRow isLabel>
      <input
        type="checkbox"
        checked={isTicked}
        disabled={disabled}
        onChange={(event) => onTick(event.target.checked)}
      />
      <b>{code}</b>
      <Money amount={retailPrice} />
      <small>{`${specMode === 'multi' ? '多规格' : '单规格'} · 库存 ${stockText(totalStock)}`}</small>
    </RecordRow>
  );
}

/** Up and down lead from box to box, Space ticks. */
function moveToTick(event: KeyboardEvent<HTMLElement>): void {
  const { target } = event;
  // Keys pressed elsewhere in the panel, such as on a button below the list, aren't taken over.
  if (!(target instanceof HTMLInputElement) || isComposing(event)) return;
  // Null means that the key leads to no row. The event is then left to the browser, and that is
  // how Space still ticks the box.
  const next = rowWithKeys(event, rowsOf(target.closest('ul')));
  if (!next) return;
  // Without this the arrow key would also scroll the panel while the focus moves.
  event.preventDefault();
  next.querySelector<HTMLElement>('input')?.focus();
}
