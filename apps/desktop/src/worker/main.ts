import { hash } from 'node:crypto';
import { provideSha256 } from '@marwinto/shared/text';
import { openDesktopCatalogSession } from './catalog-session.ts';
import { serveCatalog } from './catalog-worker.ts';

provideSha256((text) => hash('sha256', text));
serveCatalog(openDesktopCatalogSession);
