/*
 * Creates share links for customer statements and for the tickets of sales. Both ways run under
 * the session guard, first let the caller's preparation finish, and ask the server for the link
 * only if the session is still the same. A failed preparation therefore ends in its own error and
 * no link.
 */
import type { V2EndpointInput, V2EndpointOutput } from '@marwinto/shared/server-api';
import { createDocumentTicketBodySchema } from '@marwinto/shared/server-api';
import { runSessionGuardedRequest, SessionChangedError } from './guarded-requests.ts';
import type { SharePreordersHost } from './hosts.ts';

/** Uploads what is to be shared, so that the link can show it. */
export type ShareLinkPreparation = () => Promise<unknown>;

/**
 * The shop isn't the caller's to choose: it is filled in from the login under which the request
 * runs.
 */
export type StatementShareInput = Omit<
  V2EndpointInput<'share.createCustomerStatement'>,
  'shopId' | 'snapshot'
>;

export function createCustomerStatementShareLinkInSession(
  host: SharePreordersHost,
  { customerId, periodStart, periodEnd, expiresInDays }: StatementShareInput,
  prepare: ShareLinkPreparation,
): Promise<V2EndpointOutput<'share.createCustomerStatement'>> {
  return runSessionGuardedRequest(
    host,
    'customer.view',
    '没有权限分享客户对账单',
    '生成对账单分享链接需要联网',
    async ({ data }) => {
      await prepareInSameSession(host, prepare);
      const { shopId } = data.user;
      // An undefined term is left out of the body altogether, while a 0 would be passed on.
      const period = { periodStart, periodEnd, ...(expiresInDays !== undefined && { expiresInDays }) };
      return await host.clients.shareApi.createCustomerStatement({ customerId, shopId, ...period });
    },
  );
}

export async function createDocumentTicketShareLinkInSession(
  host: SharePreordersHost,
  input: V2EndpointInput<'share.createDocumentTicket'>,
  prepare: ShareLinkPreparation,
): Promise<V2EndpointOutput<'share.createDocumentTicket'>> {
  // The input is checked first, because the preparation takes a whole synchronisation.
  const body = createDocumentTicketBodySchema.safeParse(input).data;
  // A failed check leaves data undefined, so all invalid input ends in this one sentence.
  if (!body) throw new Error('目前只能分享销售单的电子小票');
  return await runSessionGuardedRequest(
    host,
    'sales.view',
    '没有权限分享电子小票',
    '生成电子小票链接需要联网',
    async () => {
      await prepareInSameSession(host, prepare);
      return await host.clients.shareApi.createDocumentTicket(body);
    },
  );
}

async function prepareInSameSession(host: SharePreordersHost, prepare: ShareLinkPreparation): Promise<void> {
  // Has to be read before the wait; read afterwards it would always match, and a link could be
  // made for another login.
  const generation = host.guard.getGeneration();
  await prepare();
  if (!host.guard.isGenerationCurrent(generation)) throw new SessionChangedError();
}
