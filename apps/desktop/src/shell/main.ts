import { join } from 'node:path';
import { dataDirectory } from '@marwinto/desktop-host';
import { openWindow } from './window/index.ts';

const application = join(import.meta.dirname, '..', '..');

process.exitCode = await openWindow({
  dataDirectory: dataDirectory('lanpu'),
  pageFile: join(application, 'dist', 'page', 'index.html'),
  probeFile: join(application, 'src', 'probe', 'main.ts'),
  connectSession(window) {
    window.handle('account', (operation) => {
      if (operation === 'currentSession') return null;
      throw new Error('尚未配置服务器，暂时无法登录');
    });
  },
});
