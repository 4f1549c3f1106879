import { formatSkuDrifts, inventoryBookReviewKey, SNAPSHOT_DRIFT_ALERT_COPY } from '@marwinto/shared/stock';
import { type KeyboardEvent, use, useEffect, useRef } from 'react';
import { Button, Notice, Toolbar } from '../../controls/index.ts';
import { SightContext, UnreadNotice, useStore } from '../../state/index.ts';
import styles from '../inventory.module.css';
import type { CheckForm } from './check-form.ts';

/** Goods that were sold or bought while they were counted. Whoever has looked again decides what holds. */
export function DriftNotice({ form }: { readonly form: CheckForm }) {
  const { drifts, reviewedBook } = useStore(form.review);
  const { isSubmitting } = useStore(form.store);
  const { elsewhere } = use(SightContext);
  const list = useRef<HTMLUListElement>(null);
  // The question takes the keys each time. Tab leads on to its answers, so that a key that is held can't give one.
  useEffect(() => {
    if (!isSubmitting) list.current?.focus();
  }, [isSubmitting]);
  if (drifts.length === 0) return null;
  if (elsewhere) {
    const forget = () => form.review.set({ drifts: [] });
    return <UnreadNotice error="盘点期间库存有变动，盘点单还没有保存" onRead={forget} />;
  }
  const action = { disabled: isSubmitting };
  const currentBook = inventoryBookReviewKey(drifts);
  const recountWarned = currentBook === reviewedBook;
  const { title, intro, footer } = SNAPSHOT_DRIFT_ALERT_COPY[recountWarned ? 'confirm' : 'recount'];
  /** Enter gives the only answer to the first question. The second one books the count. */
  const answer = ({ key, ctrlKey }: KeyboardEvent) => {
    if (key === 'Enter' && !ctrlKey && !recountWarned && !isSubmitting) form.goBack();
  };
  return (
    <Notice tone="warning">
      <h3>{title}</h3>
      <p>{intro}</p>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls. */}
      <ul ref={list} className={styles.drifts} tabIndex={0} onKeyDown={answer}>
        {drifts.map((line) => (
          <li key={line.lineId}>
            <b>{line.productCode}</b> {formatSkuDrifts(line).join('，')}
          </li>
        ))}
      </ul>
      {recountWarned ? (
        <>
          <p>{footer}</p>
          <Toolbar>
            <Button
              variant="primary"
              size="sm"
              {...action}
              onClick={() => void form.submitCheck(currentBook)}
            >
              按最新库存提交
            </Button>
            <Button size="sm" {...action} onClick={() => form.rebaseCheckBookStock()}>
              只更新账面数
            </Button>
          </Toolbar>
        </>
      ) : (
        <Toolbar ends>
          <p>{footer}</p>
          <Button size="sm" {...action} onClick={() => form.goBack()}>
            回去核对
          </Button>
        </Toolbar>
      )}
    </Notice>
  );
}
