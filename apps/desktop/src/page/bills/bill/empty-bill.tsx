import { EmptyState, Key } from '../../controls/index.ts';
import { describeOrigin, type Origin } from '../prefill/index.ts';

export interface EmptyBillProps {
  readonly title: string;
  /** What the bill settles, though nothing is on it: all of its goods may have been deleted. */
  readonly origin?: Origin;
}

/** The place of the lines before the first one is there. */
export function EmptyBill({ title, origin = {} }: EmptyBillProps) {
  const name = describeOrigin(origin);
  return (
    <EmptyState
      size="l"
      ridges
      title={name || title}
      description={
        name ? (
          '现在加的商品都算在这张单里。要另开一单，请先点「清空」'
        ) : (
          <>
            扫吊牌，或输入款号、拼音后按 <Key>Enter</Key>
          </>
        )
      }
    />
  );
}
