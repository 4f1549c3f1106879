import { Button, Messages, Notice, printDesktopDocument } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import { DeskStatus } from '../desk/desk-status.tsx';
import type { ProductSearch } from '../product-pickers/index.ts';
import type { SalesModels } from './sales-models.ts';
import { reportersOf } from './sold-bill.tsx';

export interface CheckoutMessagesProps {
  readonly models: SalesModels;
  /** The recorded sale tells the status itself. */
  readonly isSold: boolean;
  readonly canPrint: boolean;
  readonly onNext: () => void;
}

/** What the counter has to say, over the end of the bill. */
export function CheckoutMessages({ models, isSold, canPrint, onNext }: CheckoutMessagesProps) {
  const { desk, checkout, checkoutSearch } = models;
  const { error, status, isBusy } = useStore(desk.store);
  const { isUnsettled, handedOver } = useStore(checkout.store);
  const isTold = isSold
    ? status.startsWith('销售开单已记账并保存')
    : handedOver && status.includes(handedOver);
  return (
    <Messages>
      {error && (
        <Notice tone="error">
          <p>{error}</p>
          {isUnsettled && (
            <Button size="sm" onClick={onNext}>
              开始下一单
            </Button>
          )}
        </Notice>
      )}
      {handedOver && (
        <Notice tone="info">
          <p>{`预订单已核对成交（${handedOver}）`}</p>
          {canPrint && (
            <Button
              size="sm"
              disabled={isBusy}
              onClick={() =>
                printDesktopDocument({ ...reportersOf(desk), docKind: 'salesOrder', billNo: handedOver })
              }
            >
              打印小票
            </Button>
          )}
        </Notice>
      )}
      {!isTold && <DeskStatus desk={desk} />}
      <SearchMessages search={checkoutSearch} />
    </Messages>
  );
}

/** Codes that added nothing stay named until somebody has seen to them: their goods lie on the counter. */
export function SearchMessages({ search }: { readonly search: ProductSearch }) {
  const { error, missed } = useStore(search.store);
  return (
    <>
      <Notice tone="error">{error}</Notice>
      {missed.length > 0 && (
        <Notice tone="error">
          <p>{`没有加入本单：${missed.join('、')}`}</p>
          <Button size="sm" onClick={() => search.forgetMissed()}>
            知道了
          </Button>
        </Notice>
      )}
    </>
  );
}
