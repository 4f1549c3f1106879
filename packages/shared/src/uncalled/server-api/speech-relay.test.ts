import { expect, it } from 'vitest';
import { asrRelayClientMessageSchema, asrRelayServerMessageSchema } from './speech-relay.ts';

it.each([
  [{ type: 'start', token: 't' }, true, asrRelayClientMessageSchema],
  [{ type: 'start', token: '' }, false, asrRelayClientMessageSchema],
  [{ type: 'pause' }, false, asrRelayClientMessageSchema],
  [{ type: 'final', text: '' }, true, asrRelayServerMessageSchema],
  [{ type: 'final', text: '', durationMs: '3' }, false, asrRelayServerMessageSchema],
  [{ type: 'partial' }, false, asrRelayServerMessageSchema],
  [{ type: 'error', code: 'other', message: '' }, true, asrRelayServerMessageSchema],
])('the relay takes %j: %s', (message, isValid, schema) => {
  expect(schema.safeParse(message).success).toBe(isValid);
});
