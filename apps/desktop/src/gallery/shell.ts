import { join } from 'node:path';
import { dataDirectory } from '@marwinto/desktop-host';
import { buildPage } from '../../build.ts';
import { createCatalogReader } from '../shell/catalog-host/index.ts';
import { openWindow } from '../shell/window/index.ts';

const application = join(import.meta.dirname, '..', '..');
const directory = dataDirectory('lanpu-gallery');
const readCatalog = createCatalogReader({ program: join(import.meta.dirname, 'worker.ts') });
const scope = { online: false, tenantId: 'gallery', userId: 'gallery', shopId: 'gallery', permissions: [] };

process.exitCode = await openWindow({
  dataDirectory: directory,
  pageFile: join(application, 'dist', 'gallery', 'index.html'),
  probeFile: join(application, 'src', 'probe', 'main.ts'),
  async connectSession(window) {
    await buildPage('gallery');
    // The host lets only the application's own actions pass, so this worker stores each as a note, among them one that
    // may not be written twice.
    window.handle('notes', async (note) => {
      const { answer } = await readCatalog(directory, scope, { name: 'voidSale', args: [note] }, {});
      return answer;
    });
  },
});
await readCatalog.close();
