import type { AppVersionConfig, AuthShopDto } from '@marwinto/shared/server-api';
import { buildPermissionsByShopFromAuthShops } from '@marwinto/shared/stock';
import {
  API_ENDPOINTS,
  parseSyncConflictArchiveRequest,
  parseSyncPullRequest,
  type SyncPushRequest,
  syncPushFieldsSchema,
} from '@marwinto/shared/sync';
import { isSyncManifestTable } from '@marwinto/shared/tables';
import type { z } from 'zod';
import { listShops, permissionsIn, type SignedInUser } from '../accounts/access.ts';
import type { Sessions } from '../accounts/sessions.ts';
import type { Backend } from '../backend.ts';
import { type Answer, type HttpRequest, json } from '../http/exchange.ts';
import type { Fault } from '../http/faults.ts';
import { requireShop, requireVersion } from '../http/identification.ts';
import { Refusal } from '../http/refusal.ts';
import { listPastRights } from '../organisation/past-rights.ts';
import { push } from '../push/push.ts';
import { refuseOneRow } from '../push/trial-refusal.ts';
import { keepArchive } from './archives.ts';
import { pullPage, rejectedCursor } from './pull.ts';

interface Caller {
  readonly user: SignedInUser;
  readonly shop: AuthShopDto;
  readonly deviceId: string | undefined;
}

/** The three endpoints of synchronisation. They speak bare JSON, and refuse with a code and a message. */
export class SyncInterface {
  private readonly backend: Backend;
  private readonly sessions: Sessions;
  private readonly versions: AppVersionConfig;
  private readonly pageSize: number | undefined;

  constructor(
    backend: Backend,
    sessions: Sessions,
    options: { readonly versions: AppVersionConfig; readonly pageSize?: number | undefined },
  ) {
    this.backend = backend;
    this.sessions = sessions;
    this.versions = options.versions;
    this.pageSize = options.pageSize;
  }

  async answer(request: HttpRequest, fault?: Fault): Promise<Answer> {
    try {
      requireVersion(request, this.versions);
      const user = this.sessions.identify(request.token);
      const shop = requireShop(this.backend, user, request);
      const caller = { user, shop, deviceId: request.header('x-device-id') };
      return await this.serve(request, caller, fault);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const { status, code, message, details } = error;
      return json(status, { code, message, ...(details !== undefined && { data: details }) });
    }
  }

  private async serve(request: HttpRequest, caller: Caller, fault: Fault | undefined): Promise<Answer> {
    const { PULL, PUSH, CONFLICT_ARCHIVE } = API_ENDPOINTS.SYNC;
    const body = await request.json();
    switch (request.url.pathname) {
      case PULL:
        return this.pull(body, caller, fault);
      case PUSH:
        return this.push(body, caller, fault);
      case CONFLICT_ARCHIVE:
        return this.archive(body, caller);
      default:
        throw new Refusal(404, 'NOT_FOUND', '接口不存在');
    }
  }

  private pull(body: unknown, { user }: Caller, fault: Fault | undefined): Answer {
    const pull = checked(() => parseSyncPullRequest(body));
    if (fault?.kind === 'forget-cursor') {
      const code = 'CATALOG_CURSOR_EXPIRED';
      throw fault.of === 'page' ? rejectedCursor() : new Refusal(410, code, code);
    }
    const page = pullPage(this.backend, user.tenantId, pull, this.pageSize);
    return { status: 200, headers: { 'content-type': 'application/json; charset=utf-8' }, body: page };
  }

  private push(body: unknown, { user, shop, deviceId }: Caller, fault: Fault | undefined): Answer {
    const { changes } = checked(() => syncPushFieldsSchema.parse(body));
    refuseUnknownTables(changes);
    const { tenantId, userId } = user;
    const refusal =
      fault?.kind === 'refuse-row' ? refuseOneRow(this.backend, tenantId, changes, fault) : undefined;
    if (refusal) return json(200, refusal);
    const scope = {
      tenantId,
      userId,
      shopId: shop.id,
      permissions: permissionsIn(user, shop),
      pastRights: listPastRights(this.backend, userId, shop.id),
      permissionsByShop: buildPermissionsByShopFromAuthShops({
        shops: listShops(this.backend, user),
        isSuperAdmin: user.isOwner,
      }),
    };
    return json(200, push(this.backend, scope, { changes }, { tenantId, userId, deviceId }));
  }

  private archive(body: unknown, { user, shop }: Caller): Answer {
    const request = checked(() => parseSyncConflictArchiveRequest(body));
    const owner = { tenantId: user.tenantId, userId: user.userId, shopId: shop.id };
    return json(
      200,
      this.backend.write(undefined, () => keepArchive(this.backend, owner, request)),
    );
  }
}

function checked<Request>(parse: () => Request): Request {
  try {
    return parse();
  } catch (error) {
    const { issues = [] } = error as z.ZodError;
    throw new Refusal(400, 'VALIDATION_FAILED', issues[0]?.message ?? '请求格式不正确', issues);
  }
}

/** No conflict could name a table that the client doesn't know how to treat. */
function refuseUnknownTables(changes: SyncPushRequest['changes']): void {
  const unknown = Object.keys(changes).find((table) => !isSyncManifestTable(table));
  if (unknown) throw new Refusal(400, 'VALIDATION_FAILED', `Unknown sync table: ${unknown}`);
}
