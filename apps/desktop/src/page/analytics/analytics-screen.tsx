import { useRef } from 'react';
import { useScanGuard } from '../bills/index.ts';
import { Workspace } from '../controls/index.ts';
import type { Screen } from '../workspaces/index.ts';
import { AnalyticsQuestions } from './analytics-questions.tsx';

function Analytics() {
  const place = useRef<HTMLDetailsElement>(null);
  useScanGuard(place);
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
