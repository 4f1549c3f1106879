import type { AppVersionConfig } from '@marwinto/shared/server-api';
import { buildPermissionsByShopFromAuthShops } from '@marwinto/shared/stock';
import {
  API_ENDPOINTS,
  parseSyncConflictArchiveRequest,
  parseSyncPullRequest,
  type SyncConflict,
  type SyncPushRequest,
  syncPushFieldsSchema,
} from '@marwinto/shared/sync';
import { isSyncManifestTable } from '@marwinto/shared/tables';
import type { z } from 'zod';
import { listShops, permissionsIn } from '../accounts/access.ts';
import type { Sessions } from '../accounts/sessions.ts';
import type { Backend } from '../backend.ts';
import { type Answer, type HttpRequest, json } from '../http/exchange.ts';
import type { Fault } from '../http/faults.ts';
import { findShop, requireShop, requireVersion } from '../http/identification.ts';
import { Refusal } from '../http/refusal.ts';
import { listPastRights } from '../organisation/past-rights.ts';
import type { PushScope } from '../push/batch.ts';
import { push } from '../push/push.ts';
import { refuseOneRow } from '../push/trial-refusal.ts';
import { keepArchive } from './archives.ts';
import { pullPage, rejectedCursor } from './pull.ts';

interface Caller {
  readonly scope: PushScope;
  readonly deviceId: string | undefined;
  /** The shop, or the business, is closed to the user by now. */
  readonly hasLeft?: true;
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
      return await this.serve(request, this.identify(request), fault);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const { status, code, message, details } = error;
      return json(status, { code, message, ...(details !== undefined && { data: details }) });
    }
  }

  /** Whoever has lost the shop still hands in what he had done before, and gets nothing. */
  private identify(request: HttpRequest): Caller {
    const { backend, sessions } = this;
    const deviceId = request.header('x-device-id');
    const { user, lockedOut } = sessions.recognise(request.token);
    const { tenantId, userId } = user;
    const shopId = request.header('x-shop-id') ?? '';
    const pastRights = listPastRights(backend, userId, shopId);
    const mayHandIn = request.url.pathname === API_ENDPOINTS.SYNC.PUSH && pastRights.length > 0;
    if (mayHandIn && (lockedOut || !findShop(backend, user, request))) {
      const scope = { tenantId, userId, shopId, permissions: [], pastRights, permissionsByShop: {} };
      return { scope, deviceId, hasLeft: true };
    }
    if (lockedOut) throw lockedOut;
    const permissions = permissionsIn(user, requireShop(backend, user, request));
    const permissionsByShop = buildPermissionsByShopFromAuthShops({
      shops: listShops(backend, user),
      isSuperAdmin: user.isOwner,
    });
    return { scope: { tenantId, userId, shopId, permissions, pastRights, permissionsByShop }, deviceId };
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

  private pull(body: unknown, { scope }: Caller, fault: Fault | undefined): Answer {
    const pull = checked(() => parseSyncPullRequest(body));
    if (fault?.kind === 'forget-cursor') {
      const code = 'CATALOG_CURSOR_EXPIRED';
      throw fault.of === 'page' ? rejectedCursor() : new Refusal(410, code, code);
    }
    const page = pullPage(this.backend, scope.tenantId, pull, this.pageSize);
    return { status: 200, headers: { 'content-type': 'application/json; charset=utf-8' }, body: page };
  }

  private push(body: unknown, { scope, deviceId, hasLeft }: Caller, fault: Fault | undefined): Answer {
    const { changes } = checked(() => syncPushFieldsSchema.parse(body));
    refuseUnknownTables(changes);
    const { tenantId, userId } = scope;
    const refusal =
      fault?.kind === 'refuse-row' ? refuseOneRow(this.backend, tenantId, changes, fault) : undefined;
    if (refusal) return json(200, refusal);
    const answer = push(this.backend, scope, { changes }, { tenantId, userId, deviceId });
    return json(200, hasLeft ? { ...answer, conflicts: answer.conflicts?.map(withoutServerData) } : answer);
  }

  private archive(body: unknown, { scope }: Caller): Answer {
    const request = checked(() => parseSyncConflictArchiveRequest(body));
    return json(
      200,
      this.backend.write(undefined, () => keepArchive(this.backend, scope, request)),
    );
  }
}

/** Only which row is refused, and why. */
function withoutServerData(conflict: SyncConflict): SyncConflict {
  const { table } = conflict;
  const { code = 'PERMISSION_DENIED', message } = conflict.type === 'rejected_mutation' ? conflict : {};
  const recordId = 'recordId' in conflict ? conflict.recordId : conflict.localId;
  return { type: 'rejected_mutation', table, recordId, operation: 'create', code, message };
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
