import type { ANALYTICS_OPERATIONS } from '@marwinto/shared/bridge';
import { askAnalyticsInSession } from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { FamilyServices } from './family.ts';

export function analyticsServices(session: DesktopSession) {
  return {
    askAnalytics: (question) => askAnalyticsInSession(session, question),
  } satisfies FamilyServices<typeof ANALYTICS_OPERATIONS>;
}
