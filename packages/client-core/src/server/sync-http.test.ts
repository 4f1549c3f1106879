/*
 * Checks the sync client against a stubbed post function that gives one fixed answer. The tests
 * look at the path, body and headers handed to post, and at what happens when a request or an
 * answer does not fit the contract.
 */
import { describe, expect, it, vi } from 'vitest';
import { AppSyncApi, type SyncPostOptions } from './sync-http.ts';

const pullRequest = { lastPulledAt: 0, schemaVersion: 23 };
const archiveId = '0b8f5f0e-6f5c-4f0e-9a53-1c2d3e4f5a6b';

/**
 * The stub resolves with the answer as it is given, so checking it is left to the client under
 * test. Without a deviceId the client gets undefined and sends no device header.
 */
function syncApi(answer: unknown, deviceId?: string) {
  const post = vi.fn(async (_path: string, _body: unknown, _options: SyncPostOptions) => answer);
  return { post, api: new AppSyncApi(post, { getDeviceId: async () => deviceId }) };
}

describe('the sync endpoints', () => {
  it('say what the client can do, and from which device it asks', async () => {
    // The spaces around the device id must be gone in the header. The caller also says false for
    // the cancellation flag below, and true must still be sent.
    const { api, post } = syncApi({ changes: {}, timestamp: 5 }, ' till ');
    const { signal } = new AbortController();
    expect(await api.pull({ ...pullRequest, supportsAutoReceiptCancellation: false }, signal)).toMatchObject({
      timestamp: 5,
    });
    expect(post).toHaveBeenCalledWith(
      '/api/sync/pull',
      { ...pullRequest, supportsAutoReceiptCancellation: true },
      { signal, headers: { 'x-device-id': 'till' } },
    );
  });

  it('push to the shop that is named', async () => {
    // A device id of nothing but spaces counts as none. The first push therefore carries the shop
    // header alone, and the second has no headers at all.
    const { api, post } = syncApi({ success: true }, '  ');
    const push = { changes: {}, schemaVersion: 23 };
    await api.push(push, undefined, 'shop');
    await api.push(push);
    expect(post.mock.calls.map(([, , options]) => options.headers)).toEqual([
      { 'x-shop-id': 'shop' },
      undefined,
    ]);
  });

  it('send nothing that breaks the contract, and take nothing that does', async () => {
    const { api, post } = syncApi({ success: true, data: { archiveId, parts: [], digest: null } });
    const digest = 'a'.repeat(64);
    const part = { operation: 'part', archiveId, index: 0, payload: 'x', digest } as const;
    // The digest is valid in small letters, as the last call shows, so the capitals alone cause
    // this refusal.
    await expect(api.conflictArchive({ ...part, digest: digest.toUpperCase() })).rejects.toThrow();
    await expect(api.conflictArchive({ ...part, payload: 'x'.repeat(131_073) })).rejects.toThrow();
    expect(post).not.toHaveBeenCalled();
    // This request passes, so post is called once and the ZodError comes from the check of the
    // answer.
    await expect(api.conflictArchive(part)).rejects.toMatchObject({ name: 'ZodError' });
    expect(post).toHaveBeenCalledOnce();
  });
});
