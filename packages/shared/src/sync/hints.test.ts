/*
 * Pins who acts on a hint and how it is read. The hint built first is the common input: the tests
 * show it to receivers on a computer and on a phone, pass it through the socket's schemas and wrap
 * it into notifications, then check who is left out when hints are sent.
 */
import { expect, it } from 'vitest';
import {
  buildJpushSyncHintPayload,
  collectJpushUserAliases,
  describeJpushSyncHintDecision,
  parseJpushSyncHintPayload,
  resolveJpushSyncHintExcludeUserId,
  shouldAcceptWsSyncHint,
  syncHintWsClientMessageSchema,
  syncHintWsServerMessageSchema,
} from './hints.ts';
import { uuid } from './testing/records.ts';

const hint = buildJpushSyncHintPayload({
  tenantId: uuid(1),
  excludeUserId: 'u1',
  excludeDeviceId: ' d1 ',
  hintAt: 5,
});
const session = { tenantId: uuid(1), userId: 'u1', deviceId: 'd2' };

// The accepted session belongs to u1, whom the hint excludes: over the socket only the device
// counts. 'd1' matches because the blanks around it were trimmed when the hint was built.
it.each([
  [session, true],
  [{ ...session, deviceId: 'd1' }, false],
  [{ ...session, deviceId: '' }, false],
  [{ ...session, userId: undefined }, false],
  [{ ...session, tenantId: uuid(2) }, false],
])('a computer with %j acts on a hint: %s', (receiver, accepts) => {
  expect(shouldAcceptWsSyncHint(hint, receiver)).toBe(accepts);
});

// The third receiver is in another tenant and also excluded; the tenant is checked first and gives
// the reason.
it.each([
  [{ tenantId: uuid(1), userId: 'u2' }, undefined],
  [{ tenantId: uuid(1), userId: 'u1' }, 'self_excluded'],
  [{ tenantId: uuid(2), userId: 'u1' }, 'tenant_mismatch'],
  [{ userId: 'u1' }, 'no_session'],
])('a phone with %j ignores a hint because of %s', (receiver, reason) => {
  const decision = describeJpushSyncHintDecision(hint, receiver);
  expect(decision).toEqual(reason ? { accept: false, reason } : { accept: true });
});

it('speaks the messages of the socket', () => {
  const isMessage = (message: object) => syncHintWsServerMessageSchema.safeParse(message).success;
  // Keys the schema doesn't know are dropped, not refused.
  expect(syncHintWsServerMessageSchema.parse({ ...hint, extra: 1 })).toEqual(hint);
  expect([
    isMessage({ ...hint, excludeDeviceId: '' }),
    isMessage({ ...hint, tenantId: 't' }),
    isMessage({ type: 'auth_error', code: 'OTHER', message: '' }),
    isMessage({ type: 'auth_error', code: 'UNAUTHORIZED', message: '' }),
    isMessage({ type: 'pong', ts: Number.POSITIVE_INFINITY }),
    syncHintWsClientMessageSchema.safeParse({ type: 'auth', token: 't', deviceId: 'd'.repeat(201) }).success,
  ]).toEqual([false, false, false, true, false, false]);
});

// In the third row the extras have another type, so the content is taken; its hintAt is read as 5
// and its blank device is left out.
it.each([
  [hint, hint],
  [JSON.stringify({ extras: JSON.stringify(hint), type: 'sync_hint' }), hint],
  [
    { extras: { type: 'other' }, content: { ...hint, hintAt: ' 5 ', excludeDeviceId: ' ', title: 1 } },
    'no device',
  ],
  [{ ...hint, hintAt: 'soon' }, null],
  [{ ...hint, excludeUserId: undefined }, null],
  [{ ...hint, tenantId: ' ' }, null],
  [[hint], null],
  ['{', null],
])('reads the notification %j', (message, expected) => {
  const { excludeDeviceId: _, ...withoutDevice } = hint;
  expect(parseJpushSyncHintPayload(message)).toEqual(expected === 'no device' ? withoutDevice : expected);
});

it('reaches the phones of everybody but of who wrote on one', () => {
  const excluded = (sourceDeviceType?: string, sourcePlatform?: string) =>
    resolveJpushSyncHintExcludeUserId({ writerUserId: ' u1 ', sourceDeviceType, sourcePlatform });
  // The platform of a computer outweighs the device type 'phone'.
  expect([excluded(' desktop '), excluded('web'), excluded('phone', 'macos'), excluded('phone')]).toEqual([
    '',
    '',
    '',
    'u1',
  ]);

  // The second id gives the same alias as the first once lowercased, 'admin' is no uuid, and the
  // last is excluded.
  const ids = [uuid(1), uuid(1).toUpperCase(), 'admin', uuid(2)];
  expect(collectJpushUserAliases(ids, { excludeUserId: ` ${uuid(2)} ` })).toEqual([
    `u${uuid(1).replaceAll('-', '')}`,
  ]);
});
