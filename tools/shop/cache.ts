import { createHash } from 'node:crypto';
import { existsSync, globSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { schema } from '@marwinto/client-core/database';
import { Storage } from '@marwinto/object-store';
import type { ShopSize } from './business.ts';
import { writeShopFile } from './file.ts';
import { type GeneratedShop, generateShop } from './generate.ts';

export interface ShopFile extends GeneratedShop {
  /** The database file. It has to be copied before it is written to, because others read it too. */
  readonly file: string;
}

const CACHE_FOLDER = join(import.meta.dirname, '../../node_modules/.cache/shop');
const SAMPLE: ShopSize = { skus: 200, movements: 2000 };

/** A file of the business that is written once, and again when the generator, the rules or the schema change. */
export function cachedShopFile(size: ShopSize): ShopFile {
  const shop = generateShop(size);
  const name = Object.values(shop.size).join('-');
  const file = join(CACHE_FOLDER, `${name}-${digestOfOutput()}.db`);
  if (!existsSync(file)) {
    mkdirSync(CACHE_FOLDER, { recursive: true });
    for (const outdated of globSync(`${name}-*.db`, { cwd: CACHE_FOLDER }))
      rmSync(join(CACHE_FOLDER, outdated));
    writeShopFile(file, shop);
  }
  return { ...shop, file };
}

/** Changes with this folder's code and the rows of a small business, because a large one changes only with them. */
function digestOfOutput(): string {
  const hash = createHash('sha256');
  const tests = ['*.test.ts', '*.bench.ts'];
  for (const source of globSync('*.ts', { cwd: import.meta.dirname, exclude: tests }).sort()) {
    hash.update(readFileSync(join(import.meta.dirname, source)));
  }
  for (const event of generateShop(SAMPLE).events()) hash.update(JSON.stringify(event));
  const storage = new Storage({ file: ':memory:', schema });
  hash.update(JSON.stringify([schema.version, storage.all('select sql from sqlite_master')]));
  storage.close();
  return hash.digest('hex').slice(0, 16);
}
