import { z } from 'zod';
import { isRecord } from '../../text/values.ts';
import type { ListOptions } from '../lists.ts';
import { parseInput, recordOf } from './record.ts';

export interface DocumentListRequest {
  readonly keyword: string;
  readonly options?: ListOptions | undefined;
}

const MAX_KEYWORD_LENGTH = 100;

function daySchema(message: string) {
  return z
    .string(message)
    .regex(/^\d{4}-\d{2}-\d{2}$/, message)
    .optional();
}

const optionsSchema = recordOf<ListOptions>({
  exactBillNo: z.string('单据编号无效').max(100, '单据编号无效').trim().min(1, '单据编号无效').optional(),
  offset: z.int('单据列表偏移参数无效').min(0, '单据列表偏移参数无效').optional(),
  limit: z
    .int('单据列表每页条数无效')
    .min(1, '单据列表每页条数无效')
    .max(200, '单据列表每页条数无效')
    .optional(),
  startDay: daySchema('单据开始日期无效'),
  endDay: daySchema('单据结束日期无效'),
  hideVoided: z.boolean('单据过滤作废参数无效').optional(),
});

/** Gives nothing when no option was set. */
export function parseDocumentListOptionsInput(rawOptions: unknown): ListOptions | undefined {
  if (rawOptions === undefined) return undefined;
  if (!isRecord(rawOptions)) throw new Error('单据列表分页参数无效');
  // A day that was cleared arrives as an empty text.
  const { startDay, endDay } = rawOptions;
  const days = { startDay: startDay || undefined, endDay: endDay || undefined };
  const options = parseInput(optionsSchema, { ...rawOptions, ...days });
  return Object.values(options).some((option) => option !== undefined) ? options : undefined;
}

export function parseDocumentListRequest(input: unknown, keywordError: string): DocumentListRequest {
  const request = input === undefined || typeof input === 'string' ? { keyword: input } : input;
  if (!isRecord(request)) throw new Error(keywordError);
  const { keyword = '', options } = request;
  if (typeof keyword !== 'string' || keyword.length > MAX_KEYWORD_LENGTH) throw new Error(keywordError);
  return { keyword, options: parseDocumentListOptionsInput(options) };
}

/** The arguments of an operation that lists documents. */
export function documentListSchema(keywordError: string): z.ZodType<[string, ListOptions?]> {
  return z.tuple([z.unknown(), z.unknown().optional()]).transform(([keyword, options]) => {
    const request = parseDocumentListRequest({ keyword, options }, keywordError);
    return [request.keyword, request.options];
  });
}
