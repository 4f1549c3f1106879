/*
 * Checks the texts for error codes, the two tests for technical wording, and the choice of the
 * message a user gets to see. The wording tests differ in strictness, so similar texts appear in
 * both tables with different results. The last table runs failures of many shapes through the
 * normaliser and expects a title and a message for each, even for values that are no errors.
 */
import { describe, expect, it } from 'vitest';
import { ERROR_CODES, ERROR_MESSAGES } from './codes.ts';
import { isForTechnicians, looksTechnical, normalizeUserErrorMessage } from './user-message.ts';

it('has one message for each code as it travels', () => {
  // Compares arrays, so the messages must also stand in the order of the codes.
  expect(Object.keys(ERROR_MESSAGES)).toEqual(Object.values(ERROR_CODES));
  expect(ERROR_MESSAGES.analytics_super_admin_only).toBe('经营分析助手目前仅限超级管理员使用');
});

describe('technical messages', () => {
  // A colon with two or three digits is enough, as in :443 or 9:30, and so is S3 with a capital
  // letter.
  it.each([
    '请访问 https://example.com',
    '连接 192.168.1.10 失败',
    '保存失败:failed to fetch',
    '错误 http 404',
    '服务端口:443不可用',
    '营业时间 9:30 之后',
    '存储 S3 出错',
    'OK',
  ])('%s', (text) => {
    expect(looksTechnical(text)).toBe(true);
  });

  // The near misses: six digits after the colon, a lowercase s30, and the name of an error class
  // pass as ordinary text.
  it.each(['', ' ', '123', '订单 A123 已提交', '编号:123456', '出错 TimeoutError', '型号 s30'])(
    'not %j',
    (text) => {
      expect(looksTechnical(text)).toBe(false);
    },
  );
});

// A readable reason inside a technical line, such as 库存不足, does not save the line. On the other
// hand S3 as a product code is accepted here, although the stricter test flags a text with S3.
it.each([
  ['Server push failed: [{"message":"库存不足"}]', true],
  ['Post-pull phase financial_dedup failed: 单据不存在', true],
  ['商品不存在: 5e231fc0-fa26-42bd-8785-597c5fae1a44', true],
  ['连接 192.168.1.10 失败', true],
  ['fetch failed', true],
  ['商品编码已存在: S3', false],
  ['「Upload」的规格已变更，请重新选择商品', false],
  ['销售单 SO-20261224-1 已作废', false],
])('%s is for technicians: %s', (line, expected) => {
  expect(isForTechnicians(line)).toBe(expected);
});

describe('the message shown for a failure', () => {
  // The property sessionSideEffect is present even though its value is undefined. It makes the
  // difference in the table: with it, a 401 gets the login text; without it, the same message and
  // status keep their own wording.
  const serverError = (message: string, status?: number) =>
    Object.assign(new Error(message), { sessionSideEffect: undefined, status });
  const userError = (userMessage: unknown) => Object.assign(new Error('HTTP 409'), { userMessage });

  // Upload failures come before the general network text, although their message names the network
  // too. A Chinese text is shown up to 40 characters and replaced from 41. Object.create(null) has
  // no toString, so turning it into text directly would throw.
  it.each([
    [userError('库存不足，无法出库'), '库存不足，无法出库'],
    [userError(''), '请稍后重试'],
    [serverError('请先登录', 401), '登录已失效，请重新登录'],
    [serverError('不行', 403), '您没有执行此操作的权限'],
    [serverError('Not Found', 404), '数据不存在'],
    [serverError('Bad Gateway', 502), '服务暂时不可用，请稍后重试'],
    [serverError('价格已变化'), '价格已变化'],
    [Object.assign(new Error('请先登录'), { status: 401 }), '请先登录'],
    [new Error('Upload failed: network error'), '图片上传失败，请检查网络后重试'],
    [new Error('上传图片超时'), '图片上传失败，请检查网络后重试'],
    [new Error('connect timeout'), '网络不太稳定，请检查网络后重试'],
    [new TypeError('fetch failed'), '网络不太稳定，请检查网络后重试'],
    [new Error('Request timeout'), '请求超时，请稍后重试'],
    [new Error('没有权限保存预订单'), '您没有执行此操作的权限'],
    [new Error('商品编码重复'), '商品编码重复'],
    [new Error('错'.repeat(40)), '错'.repeat(40)],
    [new Error('错'.repeat(41)), '请稍后重试'],
    [new Error('Invalid input'), '请稍后重试'],
    [' 保存失败 ', '保存失败'],
    [{ message: '保存失败' }, '保存失败'],
    [{ message: 5 }, '请稍后重试'],
    [Object.create(null), '请稍后重试'],
    [undefined, '请稍后重试'],
  ])('%o: %s', (error, message) => {
    expect(normalizeUserErrorMessage(error)).toEqual({ title: '错误', message });
  });

  it('takes title and fallback from the screen', () => {
    // Without an error the fallback of the screen is shown, in place of the general request to try
    // again later.
    expect(normalizeUserErrorMessage(null, { title: '开单', fallback: '开单失败' })).toEqual({
      title: '开单',
      message: '开单失败',
    });
  });
});
