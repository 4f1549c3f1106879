/*
 * Passes the page's request about a customer's WeChat binding to the service for it, together with
 * the session, and returns that service's answer.
 */
import type { PARTNER_OPERATIONS } from '@marwinto/shared/bridge';
import { customerWechatBindingInSession } from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { FamilyServices } from './family.ts';

export function partnerServices(session: DesktopSession) {
  return {
    customerWechatBinding: (input) => customerWechatBindingInSession(session, input),
  } satisfies FamilyServices<typeof PARTNER_OPERATIONS>;
}
