import { useRef } from 'react';
import { useScanGuard, useScanner } from '../bills/index.ts';
import { Workspace } from '../controls/index.ts';
import type { Screen, ScreenProps } from '../workspaces/index.ts';
import { AnalyticsQuestions } from './analytics-questions.tsx';

function Analytics({ settings }: Partial<ScreenProps>) {
  const place = useRef<HTMLDetailsElement>(null);
  const scanner = useScanner(settings);
  useScanGuard(place, () => scanner);
  return (
    <Workspace aside="none">
      <AnalyticsQuestions ref={place} initiallyOpen />
    </Workspace>
  );
}

/** The screens of the business analysis, for the shell. */
export const ANALYTICS_SCREENS = {
  analytics: { needsTill: true, Component: Analytics },
} satisfies Record<string, Screen>;
