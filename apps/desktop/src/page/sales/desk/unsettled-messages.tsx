import { Button, Notice } from '../../controls/index.ts';
import { DeskMessages, type DeskMessagesProps } from '../../state/index.ts';

export interface UnsettledMessagesProps extends Pick<DeskMessagesProps, 'desk' | 'status'> {
  /** Nobody knows whether the bill in hand stands. */
  readonly isUnsettled: boolean;
  /** That bill waits for its answer elsewhere. */
  readonly onNext: () => void;
}

/** What a desk has to say, and the way on from a bill that gets no answer, as long as it gets none. */
export function UnsettledMessages({ desk, status, isUnsettled, onNext }: UnsettledMessagesProps) {
  return (
    <>
      <DeskMessages desk={desk} {...(status && { status })} />
      {isUnsettled && (
        <Notice tone="warning">
          <p>刚才提交的还没有查到结果，请不要再收退一次款；后加的商品算下一单</p>
          <Button size="sm" onClick={onNext}>
            开始下一单
          </Button>
        </Notice>
      )}
    </>
  );
}
