import type { DesktopHost, Handler } from '@marwinto/desktop-host';
import { expect, it } from 'vitest';
import { connectSession } from './dispatcher.ts';

const NO_SERVER = '尚未配置服务器，暂时无法登录';
const INVALID = '无效操作';

it.each([
  ['sendCode', '13800138000', undefined, NO_SERVER],
  ['sendCode', '12800138000', undefined, INVALID],
  ['login', '13800138000', '1234', NO_SERVER],
  ['login', '13800138000', '123456', INVALID],
  ['copyText', '单号', undefined, true],
  ['copyText', { text: '单号' }, undefined, INVALID],
  ['unknown', undefined, undefined, INVALID],
])('answers %s of %s and %s with %s', async (action, input, code, expected) => {
  let handler: Handler = () => undefined;
  const window: Partial<DesktopHost> = {
    copyText: async () => undefined,
    handle: (_channel, given) => {
      handler = given;
    },
  };
  connectSession(window as DesktopHost);
  const answer = await (async () => handler(action, input, code))().catch((error: Error) => error.message);
  expect(answer).toBe(expected);
});
