import { Workspace } from '../controls/index.ts';
import type { Screen } from '../workspaces/index.ts';
import { AnalyticsQuestions } from './analytics-questions.tsx';

function Analytics() {
  return (
    <Workspace aside="none">
      <AnalyticsQuestions initiallyOpen />
    </Workspace>
  );
}

/** The screens of the business analysis, for the shell. */
export const ANALYTICS_SCREENS = {
  analytics: { needsTill: true, Component: Analytics },
} satisfies Record<string, Screen>;
