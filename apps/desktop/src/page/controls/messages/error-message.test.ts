import { expect, it } from 'vitest';
import { cleanErrorMessage, formatDesktopFriendlyError } from './error-message.ts';

const bridged = (message: string) => new Error(`Error invoking remote method 'submit': Error: ${message}`);

it.each([
  ['a failure of the bridge', bridged('库存不足'), '库存不足'],
  ['a message of the longest size', bridged('字'.repeat(40)), '字'.repeat(40)],
  ['a message too long', bridged('字'.repeat(41)), '操作失败'],
  ['a technical message', new Error('Cannot read properties of undefined'), '操作失败'],
  ['a known failure', new Error('network request failed'), '网络不太稳定，请检查网络后重试'],
  ['a text of its own', Object.assign(new Error('x'), { userMessage: '请换一个款号' }), '请换一个款号'],
  [
    'a refused session',
    Object.assign(new Error('令牌无效'), { status: 401, sessionSideEffect: { kind: 'invalidate_session' } }),
    '登录已失效，请重新登录',
  ],
  ['a blank message', new Error('  '), '操作失败'],
  ['no error at all', '库存不足', '操作失败'],
])('shows what is fit to be shown of %s', (_, cause, expected) => {
  expect(cleanErrorMessage(cause, '操作失败')).toBe(expected);
});

it.each([
  ['a long message', bridged('字'.repeat(60)), '字'.repeat(60)],
  [
    'a reason for technicians',
    new Error('本单待确认，请先查询结果\nrequest timeout'),
    '本单待确认，请先查询结果',
  ],
  ['nothing but technical words', new Error('network request failed'), '网络不太稳定，请检查网络后重试'],
  [
    'a void or a return without the server',
    bridged('此操作需要联网，单据已保存在本机'),
    '当前处于离线模式，仅支持销售开单。请恢复网络后再试。',
  ],
  ['a fault that quotes Chinese', new Error('Server push failed: [{"message":"上传"}]'), '操作失败'],
  ['goods that are called like a storage', bridged('商品编码已存在: S3'), '商品编码已存在: S3'],
  ['the login page of a Wi-Fi', bridged('服务器响应格式无效'), '没有收到服务器的答复，请检查网络后重试'],
  ['no error at all', undefined, '操作失败'],
])('shows all lines for the user of %s', (_, cause, expected) => {
  expect(formatDesktopFriendlyError(cause, '操作失败')).toBe(expected);
});
