/*
 * Declares the endpoints that hand text or pictures to recognition and AI: what each takes, what
 * it answers, and which permission it demands. The two OCR commands share `recognition` and add
 * their own name, permission and output.
 */
import { z } from 'zod';
import {
  aiChatBodySchema,
  suggestProductNamesRequestSchema,
  suggestProductNamesResponseSchema,
} from './ai-sales-requests.ts';
import { defineV2Command, defineV2Stream } from './envelopes.ts';
import { ocrTableDataSchema, salesOrderOcrRecognizeDataSchema } from './ocr-records.ts';

/**
 * Used for an empty `image` and for a request with neither field. An empty text isn't undefined,
 * so it passes the refinement and the message appears once.
 */
const MISSING_IMAGE = '请提供图片数据或媒体资源ID';

/** A picture as a data URL, or one that is uploaded already. */
const recognizedImageSchema = z
  .object({ image: z.string().min(1, MISSING_IMAGE).optional(), mediaAssetId: z.guid().optional() })
  .refine(({ image, mediaAssetId }) => image !== undefined || mediaAssetId !== undefined, MISSING_IMAGE);

/**
 * `as const` keeps values such as 'user' and 'long' as literal types when they are spread into a
 * contract. A change here affects both OCR commands.
 */
const recognition = {
  auth: 'user',
  shopScoped: true,
  idempotency: 'none',
  transactional: false,
  timeout: 'long',
  input: recognizedImageSchema,
} as const;

/** Answered by a stream of events, which has a parser of its own. */
export const aiChatContract = defineV2Stream({
  name: 'ai.chat',
  path: '/streams/ai.chat',
  auth: 'session',
  shopScoped: true,
  permission: 'assistant.use',
  input: aiChatBodySchema,
  output: z.unknown(),
});

/**
 * Unlike the OCR commands it sets a rate limit and no timeout of its own.
 */
export const aiSuggestProductNamesContract = defineV2Command({
  name: 'ai.suggestProductNames',
  auth: 'session',
  shopScoped: true,
  permission: 'goods.product.create',
  rateLimit: 'ai',
  idempotency: 'none',
  transactional: false,
  input: suggestProductNamesRequestSchema,
  output: suggestProductNamesResponseSchema,
});

export const ocrRecognizePurchaseTableContract = defineV2Command({
  name: 'ocr.recognizePurchaseTable',
  ...recognition,
  permission: 'goods.purchase.create',
  output: ocrTableDataSchema,
});

export const ocrRecognizeSalesOrderContract = defineV2Command({
  name: 'ocr.recognizeSalesOrder',
  ...recognition,
  permission: 'sales.create',
  output: salesOrderOcrRecognizeDataSchema,
});
