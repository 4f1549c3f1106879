import type { DesktopHost } from '@marwinto/desktop-host';
import { sendSmsCodeSchema, smsLoginSchema } from '@marwinto/shared/server-api';

/** Answers the page's `account` requests from before its first line runs. */
export function connectSession(window: DesktopHost): void {
  window.handle('account', (action, input, code) => {
    switch (action) {
      case 'sendCode':
        if (sendSmsCodeSchema.safeParse({ phone: input }).success) throw noServer();
        break;
      case 'login':
        if (smsLoginSchema.safeParse({ phone: input, code }).success) throw noServer();
        break;
      case 'copyText':
        if (typeof input === 'string') return window.copyText(input).then(() => true);
        break;
    }
    throw new Error('无效操作');
  });
}

function noServer(): Error {
  return new Error('尚未配置服务器，暂时无法登录');
}
