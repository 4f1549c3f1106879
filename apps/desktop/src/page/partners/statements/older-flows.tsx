import type { PartnerStatementView } from '@marwinto/shared/bridge';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Button, formatDesktopFriendlyError } from '../../controls/index.ts';

/** Reads older events several windows ahead, so that scrolling never comes to an end. */
const AHEAD = '300%';

export interface OlderFlowsProps {
  /** The events that are shown so far. */
  readonly flows: PartnerStatementView['flows'];
  readonly onRead: () => Promise<void>;
}

/** Ends a statement's list that goes on, and reads the next part before it comes into sight. */
export function OlderFlows({ flows, onRead }: OlderFlowsProps) {
  const [error, setError] = useState('');
  const place = useRef<HTMLSpanElement>(null);

  function read(): void {
    setError('');
    onRead().catch((cause) => setError(formatDesktopFriendlyError(cause, '读取更早的流水失败')));
  }

  const readAhead = useEffectEvent(read);
  // biome-ignore lint/correctness/useExhaustiveDependencies: after others it may still be near.
  useEffect(() => {
    const { current: end } = place;
    if (!end) return;
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && readAhead(), {
      root: end.closest('ul'),
      rootMargin: AHEAD,
    });
    observer.observe(end);
    return () => observer.disconnect();
  }, [flows]);
  return (
    <>
      <span ref={place}>{error || '正在读取更早的流水…'}</span>
      {error && (
        <Button variant="ghost" size="sm" onClick={read}>
          重试
        </Button>
      )}
    </>
  );
}
