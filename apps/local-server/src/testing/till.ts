/*
 * Talks to a local server over HTTP as a signed-in device. Both the command client and the sync
 * client are given transports that end in `send`, which adds the device id and, once a token is
 * held, the authorization and shop headers. The identity fields start empty and are filled by
 * `signIn`, so a till built with the constructor alone sends its requests without a login. `pull`
 * repeats `pullPage` until the server names no further cursor.
 */
import { AppSyncApi, V2Client, type V2Transport } from '@marwinto/client-core/server';
import { createApiClientError } from '@marwinto/shared/server-api';
import type {
  SyncChangeSet,
  SyncPullRequest,
  SyncPullResponse,
  SyncPushResponse,
  SyncRecord,
} from '@marwinto/shared/sync';
import { MOBILE_DB_SCHEMA_VERSION } from '@marwinto/shared/tenant';
import type { LocalServer, LoginCode } from '../index.ts';

const CLIENT_HEADERS = {
  'content-type': 'application/json',
  'x-app-version': '1.0.0',
  'x-app-platform': 'windows',
  'x-app-env': 'production',
};

export interface TillOptions {
  readonly server: Pick<LocalServer, 'address'>;
  readonly codes: readonly LoginCode[];
  readonly phone: string;
  readonly deviceId?: string;
}

/** A client of the server that speaks through the same modules as the application does. */
export class Till {
  readonly address: string;
  readonly deviceId: string;
  readonly client: V2Client;
  token = '';
  userId = '';
  tenantId = '';
  shopId = '';
  readonly sync: AppSyncApi;

  constructor(address: string, deviceId = 'till-1') {
    this.address = address;
    this.deviceId = deviceId;
    // A refused request doesn't throw here: status and body go back to the client as they are. An
    // empty body becomes undefined, since `JSON.parse` would throw on it.
    const transport: V2Transport = {
      request: async ({ url, method, headers, params, data, signal }) => {
        const query = params ? `?${new URLSearchParams(params)}` : '';
        const response = await this.send(url + query, { method, headers, data, signal });
        const text = await response.text();
        return {
          status: response.status,
          headers: Object.fromEntries(response.headers),
          body: text ? JSON.parse(text) : undefined,
        };
      },
    };
    this.client = new V2Client({ transport });
    this.sync = new AppSyncApi(async (path, data, { headers, signal }) => {
      const response = await this.send(path, { method: 'POST', headers, data, signal });
      // The body is read before the status is looked at, because a refusal carries its message and
      // code there. A reply that isn't JSON therefore rejects in parsing, whatever its status.
      const body = (await response.json()) as { readonly message?: string; readonly code?: string };
      if (response.ok) return body;
      throw createApiClientError(body.message ?? '', { status: response.status, code: body.code });
    });
  }

  static async signIn({ server, codes, phone, deviceId }: TillOptions): Promise<Till> {
    const till = new Till(server.address, deviceId);
    await till.client.command('auth.sendSmsCode', { phone });
    // `codes` is the array the server's callback appends to, so it must be read after the command
    // above has resolved. The last match counts, as the same phone may have signed in before.
    const code = codes.findLast((sent) => sent.phone === phone)?.code ?? '';
    const { token, user } = await till.client.command('auth.loginSms', { phone, code });
    till.token = token;
    till.userId = user.id;
    till.tenantId = user.tenantId;
    till.shopId = user.shopId;
    return till;
  }

  send(
    path: string,
    {
      method = 'GET',
      headers,
      data,
      signal,
    }: {
      readonly method?: string;
      readonly headers?: Readonly<Record<string, string>> | undefined;
      readonly data?: unknown;
      readonly signal?: AbortSignal | undefined;
    } = {},
  ): Promise<Response> {
    // The caller's headers are spread last and so replace the defaults of the same name. The check
    // against undefined lets null, 0 or false still go out as a JSON body. A redirect rejects the
    // call instead of being followed.
    return fetch(this.address + path, {
      method,
      headers: {
        ...CLIENT_HEADERS,
        'x-device-id': this.deviceId,
        ...(this.token && { authorization: `Bearer ${this.token}`, 'x-shop-id': this.shopId }),
        ...headers,
      },
      redirect: 'error',
      ...(data !== undefined && { body: JSON.stringify(data) }),
      ...(signal && { signal }),
    });
  }

  push(changes: SyncChangeSet): Promise<SyncPushResponse> {
    return this.sync.push({ changes: changes as never, schemaVersion: MOBILE_DB_SCHEMA_VERSION });
  }

  pullPage(request: Partial<SyncPullRequest> = {}): Promise<SyncPullResponse> {
    return this.sync.pull({ lastPulledAt: 0, schemaVersion: MOBILE_DB_SCHEMA_VERSION, ...request });
  }

  /** All pages of a pull: the rows by table, the ids that are gone, and where the next pull begins. */
  async pull(request: Partial<SyncPullRequest> = {}): Promise<PulledRows> {
    const rows: Record<string, SyncRecord[]> = {};
    const deleted: string[] = [];
    let cursor: string | undefined;
    let pages = 0;
    for (;;) {
      // The first request keeps a cursor that the caller gave; from the second on, the server's
      // cursor replaces it while other page settings stay.
      const page = { ...request.page, ...(cursor && { cursor }) };
      const answer = await this.pullPage({ ...request, page });
      pages++;
      for (const [table, changes] of Object.entries(answer.changes)) {
        // Created and updated rows end up in one list per table, in order of arrival. Nothing is
        // merged by id, so a row sent on two pages is listed twice.
        rows[table] = [...(rows[table] ?? []), ...changes.created, ...changes.updated];
        deleted.push(...changes.deleted);
      }
      cursor = answer.page?.nextCursor ?? undefined;
      if (!cursor) return { rows, deleted, pages, last: answer };
    }
  }
}

export interface PulledRows {
  readonly rows: Readonly<Record<string, readonly SyncRecord[]>>;
  readonly deleted: readonly string[];
  readonly pages: number;
  readonly last: SyncPullResponse;
}
