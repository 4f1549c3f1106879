import { type ReactNode, useState } from 'react';
import { Button, Toolbar } from '../../controls/index.ts';

const PORTION = 100;

/** The beginning of a list that may be long, and the button for more of it. */
export function usePortion<Row>(rows: readonly Row[]): {
  readonly shown: readonly Row[];
  readonly more: ReactNode;
} {
  const [length, setLength] = useState(PORTION);
  return {
    shown: rows.slice(0, length),
    more: rows.length > length && (
      <Toolbar>
        <Button variant="ghost" size="sm" onClick={() => setLength(length + PORTION)}>
          加载更多
        </Button>
      </Toolbar>
    ),
  };
}
