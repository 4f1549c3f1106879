/*
 * Sets up a real `DesktopSession` for tests, with storage in memory and a server that answers from
 * a table. Requests to the server pass through mocks, so a test can prepare answers, run the
 * session and then look at what was sent and stored.
 */
import type { V2TransportRequest, V2TransportResponse } from '@marwinto/client-core/server';
import { classifyV2ErrorCategory } from '@marwinto/shared/server-api';
import { bootstrap, login, shop } from '@marwinto/shared/server-api/testing';
import { vi } from 'vitest';
import { DesktopSession, type DesktopSessionOptions } from '../desktop-session.ts';

export const PHONE = '13800000000';
export const OTHER_SHOP = {
  ...shop,
  id: '3f1b1f0e-6f5c-4f0e-9a53-1c2d3e4f5a6b',
  name: '二号店',
  isDefault: false,
};
export const FOREIGN_SHOP = { ...shop, id: '4f1b1f0e-6f5c-4f0e-9a53-1c2d3e4f5a6b', tenantId: shop.id };
export const loginData = {
  ...login,
  token: 'secret',
  user: { ...login.user, shops: [shop, OTHER_SHOP, FOREIGN_SHOP] },
};

/** Answers by the last part of the request's path: "bootstrap", "auth.loginSms". A function may take its time. */
export type Answers = Record<string, unknown>;

export const answered = (data: unknown): V2TransportResponse => ({
  status: 200,
  body: { success: true, data, meta: { requestId: 'r', serverTime: 1 } },
});

export const refused = (status: number, code: string, message = '服务器说不'): V2TransportResponse => ({
  status,
  body: { success: false, code, category: classifyV2ErrorCategory(status, code), message, requestId: 'r' },
});

/**
 * Goes into the table as a function, so it throws only when the request arrives. The error has no
 * HTTP status, as when `fetch` gets no connection.
 */
export const offline = (): never => {
  throw new TypeError('fetch failed');
};

/** A session whose server gives prepared answers, and which may hold a login from the last time. */
export function openSession(
  answers: Answers = {},
  {
    stored = { ...loginData, catalogVerified: true } as unknown,
    ...options
  }: Partial<DesktopSessionOptions> & { stored?: unknown } = {},
) {
  // `null` starts without a login, and a string is stored as it stands, so that unreadable text
  // can be tried too. Anything else is stored as JSON.
  let text = stored === null ? undefined : typeof stored === 'string' ? stored : JSON.stringify(stored);
  const storage = {
    read: () => text,
    write: (next: string) => {
      text = next;
    },
    clear: () => {
      text = undefined;
    },
  };
  // The table is read at each request, so a test can change `server` after the session has been
  // opened.
  const server: Answers = { bootstrap: answered({ ...bootstrap, shops: loginData.user.shops }), ...answers };
  const v2Request = vi.fn(async (request: V2TransportRequest, _token?: string, _shopId?: string) => {
    // A name that isn't in the table gives `undefined` as the answer.
    const answer = server[request.url.split('/').at(-1) ?? ''];
    return (typeof answer === 'function' ? await answer(request) : answer) as V2TransportResponse;
  });
  const request = vi.fn(async (): Promise<unknown> => ({}));
  const onRevoked = vi.fn();
  // `options` comes last and wins over the defaults. With a `storage` of its own, a test can't use
  // `readStored`, which looks only at the text held here.
  const session = new DesktopSession({
    storage,
    request,
    v2Request,
    onRevoked,
    deviceId: 'till',
    platform: 'windows',
    ...options,
  });
  const sent = (name: string) =>
    v2Request.mock.calls.filter(([{ url }]) => url.endsWith(`/${name}`)).map(([call]) => call);
  return { session, server, request, v2Request, onRevoked, sent, readStored: () => text && JSON.parse(text) };
}
