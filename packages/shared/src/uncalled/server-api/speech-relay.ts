import { z } from 'zod';

/** The socket on which the server turns speech into text. */
export const ASR_RELAY_WS_PATH = '/api/asr/stream';
export const ASR_RELAY_AUTH_TIMEOUT_MS = 5000;

export const ASR_RELAY_ERROR_CODES = {
  UNAUTHORIZED: 'unauthorized',
  DISABLED: 'disabled',
  UPSTREAM_UNAVAILABLE: 'upstream_unavailable',
  UPSTREAM_ERROR: 'upstream_error',
  BAD_MESSAGE: 'bad_message',
  TIMEOUT: 'timeout',
  INTERNAL: 'internal',
} as const;

export const asrRelayStartMessageSchema = z.object({
  type: z.literal('start'),
  token: z.string().min(1),
  shopId: z.string().optional(),
  /** The purpose of the recording. */
  purpose: z.string().optional(),
  clientSessionId: z.string().optional(),
});

export const asrRelayClientMessageSchema = z.discriminatedUnion('type', [
  asrRelayStartMessageSchema,
  z.object({ type: z.literal('end') }),
  z.object({ type: z.literal('cancel') }),
]);
export type AsrRelayClientMessage = z.infer<typeof asrRelayClientMessageSchema>;

export const asrRelayErrorMessageSchema = z.object({
  type: z.literal('error'),
  /** A newer server may know codes that aren't in the table. */
  code: z.string(),
  message: z.string(),
});

export const asrRelayServerMessageSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('ready') }),
  z.object({ type: z.literal('partial'), text: z.string() }),
  z.object({ type: z.literal('final'), text: z.string(), durationMs: z.number().optional() }),
  asrRelayErrorMessageSchema,
]);
export type AsrRelayServerMessage = z.infer<typeof asrRelayServerMessageSchema>;
