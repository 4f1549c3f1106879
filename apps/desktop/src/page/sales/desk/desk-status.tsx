import { useEffect } from 'react';
import { Notice } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import type { Desk } from './desk.ts';

const SHOWN_MS = 8000;

/** What has been done. It lies over the end of a list, so it goes by itself. */
export function DeskStatus({ desk }: { readonly desk: Desk }) {
  const { status } = useStore(desk.store);
  useEffect(() => {
    if (!status) return;
    const timer = setTimeout(() => desk.setStatus(''), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [desk, status]);
  return <Notice tone="info">{status}</Notice>;
}
