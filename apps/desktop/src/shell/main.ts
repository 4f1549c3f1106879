import { join } from 'node:path';
import { dataDirectory } from '@marwinto/desktop-host';
import { connectSession } from './bridge/dispatcher.ts';
import { openWindow } from './window/index.ts';

const application = join(import.meta.dirname, '..', '..');

process.exitCode = await openWindow({
  dataDirectory: dataDirectory('lanpu'),
  pageFile: join(application, 'dist', 'page', 'index.html'),
  probeFile: join(application, 'src', 'probe', 'main.ts'),
  connectSession,
});
