import { hasChineseCharacter } from '../text/chinese.ts';

const LONGEST_SHOWN_MESSAGE = 40;
const PERMISSION_TEXT = '您没有执行此操作的权限';

// A port or a clock time, an address or a version, and the words of engines, networks and object storage.
const TECHNICAL_PATTERNS: readonly RegExp[] = [
  /https?:\/\//i,
  /\b\d{1,3}(?:\.\d{1,3}){3}\b/,
  /:\d{2,5}\b/,
  /\bhttp\s*\d{3}\b/i,
  /\b(?:failed to|network request failed|econnrefused|timeout|unexpected token|at position|stack trace)\b/i,
  /\b(?:s3|minio|upload)\b/i,
];

// In order: "upload failed: network error" is about the upload.
const KNOWN_FAILURES: readonly (readonly [pattern: RegExp, text: string])[] = [
  [/s3|minio|upload|对象存储|上传/i, '图片上传失败，请检查网络后重试'],
  [/network|connect|econnrefused|fetch failed|网络/i, '网络不太稳定，请检查网络后重试'],
  [/timeout|超时/i, '请求超时，请稍后重试'],
  [/permission|权限/i, PERMISSION_TEXT],
  [/not found|不存在/i, '数据不存在'],
];

export interface UserErrorMessageOptions {
  readonly title?: string | undefined;
  /** Shown when nothing fit to be read is known about the failure. */
  readonly fallback?: string | undefined;
}

export interface UserErrorMessage {
  readonly title: string;
  readonly message: string;
}

/** Whether a message is unfit to be shown to a shop assistant. */
export function looksTechnical(raw: string): boolean {
  if (TECHNICAL_PATTERNS.some((pattern) => pattern.test(raw))) return true;
  return !hasChineseCharacter(raw) && /[a-z]/i.test(raw);
}

// Names typed by users, and the goods code S3, which would be taken for object storage.
const GIVEN_NAMES = /「[^」]*」|\bs3\b/gi;
const ID = /\b[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\b/i;

/** Whether a whole line is unfit to be shown, also one that quotes Chinese: `Server push failed: [{"message":"库存不足"}]`. */
export function isForTechnicians(line: string): boolean {
  if (!hasChineseCharacter(line)) return looksTechnical(line);
  const text = line.replace(GIVEN_NAMES, '名');
  const [subject = ''] = text.split(': ');
  return looksTechnical(text) || looksTechnical(subject) || ID.test(text);
}

/** Turns whatever was thrown into a short text that can be shown. */
export function normalizeUserErrorMessage(
  error: unknown,
  { title = '错误', fallback = '请稍后重试' }: UserErrorMessageOptions = {},
): UserErrorMessage {
  return {
    title,
    message: ownUserMessage(error) ?? serverCallText(error) ?? readableText(error) ?? fallback,
  };
}

function ownUserMessage(error: unknown): string | undefined {
  if (!(error instanceof Error && 'userMessage' in error)) return undefined;
  return typeof error.userMessage === 'string' && error.userMessage ? error.userMessage : undefined;
}

/** Errors of a failed server call, and no others, carry `sessionSideEffect`. */
function serverCallText(error: unknown): string | undefined {
  if (!(error instanceof Error && 'sessionSideEffect' in error && 'status' in error)) return undefined;
  if (error.status === 401) return '登录已失效，请重新登录';
  if (error.status === 403) return PERMISSION_TEXT;
  return Number(error.status) >= 500 ? '服务暂时不可用，请稍后重试' : undefined;
}

function readableText(error: unknown): string | undefined {
  const raw = rawMessage(error).trim();
  const known = KNOWN_FAILURES.find(([pattern]) => pattern.test(raw));
  if (known) return known[1];
  return raw && raw.length <= LONGEST_SHOWN_MESSAGE && !looksTechnical(raw) ? raw : undefined;
}

function rawMessage(error: unknown): string {
  if (typeof error !== 'object' || error === null) return String(error ?? '');
  return 'message' in error && typeof error.message === 'string' ? error.message : '';
}

/** Shown when the answer to an operation was lost, so that it may have been done or not. */
export const CUT_OFF = '程序刚才中断，现已恢复。请先核对这一步是否已经完成，再继续操作';
