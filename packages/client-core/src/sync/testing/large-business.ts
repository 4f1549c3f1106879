import { fork } from 'node:child_process';
import {
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  renameSync,
  rmSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { LoginCode, ServerReady } from '@marwinto/local-server';
import { ServerDatabase, Till } from '@marwinto/local-server/testing';
import { type AnyCollection, Database, Storage } from '@marwinto/object-store';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';
import { snakeToCamel } from '@marwinto/shared/text';
import { cachedShopFile, type ShopSize } from '@marwinto/tools/shop';
import { MOBILE_MODEL_CLASSES, schema } from '../../database/index.ts';

const OWNER_PHONE = '13800000001';

export interface LargeBusiness {
  /** The same rows in a client's file, to be read only. */
  readonly file: string;
  readonly signIn: (deviceId: string) => Promise<Till>;
  readonly close: () => void;
}

/** A server in a process of its own, with the years of trade of a generated shop. */
export async function openLargeBusiness(size: ShopSize): Promise<LargeBusiness> {
  const shop = cachedShopFile(size);
  const original = join(dirname(shop.file), `server-${basename(shop.file)}`);
  if (!existsSync(original)) writeServerFile(original, shop);
  const directory = mkdtempSync(join(tmpdir(), 'large-business-'));
  copyToDisk(original, join(directory, 'server.db'));

  const codes: LoginCode[] = [];
  const program = join(import.meta.dirname, '../../../../../apps/local-server/src/main.ts');
  const child = fork(program, ['--directory', directory], { stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
  if (!child.stdout) throw new Error('The server says nothing');
  createInterface(child.stdout).on('line', (line) => {
    const [, phone, code] = /^手机号 (\d+) 验证码 (\d+)$/.exec(line) ?? [];
    if (phone && code) codes.push({ phone, code });
  });
  const { address } = await new Promise<ServerReady>((resolve, reject) => {
    child.once('message', (message) => resolve(message as ServerReady));
    child.once('exit', () => reject(new Error('The server has ended')));
  });
  return {
    file: shop.file,
    signIn: (deviceId) => Till.signIn({ server: { address }, codes, phone: OWNER_PHONE, deviceId }),
    close: () => {
      child.once('exit', () => rmSync(directory, { recursive: true }));
      child.disconnect();
    },
  };
}

/** Copies a file, and waits for the disk, so that this work isn't measured. */
function copyToDisk(from: string, to: string): void {
  copyFileSync(from, to, constants.COPYFILE_FICLONE);
  const copy = openSync(to, 'r+');
  fsyncSync(copy);
  closeSync(copy);
}

/** Has SQLite write the rows as the server keeps them. Each gets a stamp of its own. */
function writeServerFile(
  file: string,
  shop: { readonly file: string; readonly tenantId: string; readonly ownerId: string },
): void {
  mkdirSync(dirname(file), { recursive: true });
  const unfinished = `${file}.${process.pid}`;
  rmSync(unfinished, { force: true });
  const server = new ServerDatabase(unfinished);
  const { collections, storage } = new Database(
    new Storage({ file: ':memory:', schema }),
    MOBILE_MODEL_CLASSES,
  );
  storage.close();
  server.run('attach ? as shop', shop.file);
  let stamp = 1_700_000_000_000;
  server.transaction(() => {
    for (const table of getOrderedSyncManifestTables()) {
      const collection = collections.get(table);
      if (!collection) continue;
      const tenantId = table === 'tenants' ? 'id' : 'tenant_id';
      stamp += server.run(
        `insert into ${table} (id, tenant_id, stamp, born, body)
        select id, ${tenantId}, ${stamp} + rowid, ${stamp} + rowid, ${bodySql(collection, stamp)} from shop.${table}`,
      );
    }
    server.run(`insert into meta values ('stamp', ?)`, stamp);
    server.run(
      'insert into accounts (user_id, tenant_id, phone, is_owner) values (?, ?, ?, 1)',
      shop.ownerId,
      shop.tenantId,
      OWNER_PHONE,
    );
  });
  server.close();
  renameSync(unfinished, file);
}

function bodySql({ table }: AnyCollection, stamp: number): string {
  const members = Object.entries(table.columns).map(([name, { kind }]) => {
    const value =
      name === 'last_modified'
        ? `${stamp} + rowid`
        : kind === 'boolean'
          ? `json(iif(${name}, 'true', 'false'))`
          : kind === 'text'
            ? name
            : `iif(${name} = cast(${name} as integer), cast(${name} as integer), ${name})`;
    return `'${snakeToCamel(name)}', ${value}`;
  });
  return `json_object('id', id, ${members.join(', ')})`;
}
