import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { gunzipSync } from 'node:zlib';
import { MOBILE_DB_SCHEMA_VERSION as CURRENT } from '@marwinto/shared/tenant';
import { afterEach, beforeEach, expect, it } from 'vitest';

const program = join(import.meta.dirname, 'main.ts');
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'probe-'));
});

afterEach(() => rmSync(folder, { recursive: true }));

function probe(...args: readonly string[]) {
  const { status, stdout, stderr } = spawnSync(process.execPath, [program, ...args], {
    cwd: folder,
    encoding: 'utf8',
  });
  return { status, stdout, stderr };
}

it('finds the changed product of the old database in the migrated one', () => {
  const old = probe('23', 'report');
  expect(old).toMatchObject({ status: 0, stderr: '' });
  expect(JSON.parse(old.stdout)).toEqual({ version: 23, marker: expect.stringMatching(/^[\da-f-]{36}$/) });
  const report = readFileSync(join(folder, 'result.json'), 'utf8');
  expect(old.stdout).toBe(`${report}\n`);

  const migrated = probe(String(CURRENT));
  expect(migrated).toMatchObject({ status: 0, stderr: '' });
  expect(JSON.parse(migrated.stdout)).toEqual({ ...JSON.parse(report), version: CURRENT });
  expect(readFileSync(join(folder, 'result.json'), 'utf8')).toBe(report);
});

it('sets up a new database where there is no old one', () => {
  expect(probe(String(CURRENT))).toEqual({ status: 0, stdout: `{"version":${CURRENT}}\n`, stderr: '' });
  expect(existsSync(join(folder, 'result.json'))).toBe(false);
});

it.each([
  [23, '23', 'Historical fixture requires an empty profile'],
  [22, String(CURRENT), 'Unsupported probe database version'],
  [CURRENT + 1, String(CURRENT), 'Unsupported probe database version'],
])('leaves a database of version %i alone when it is asked for %s', (version, wanted, message) => {
  const file = join(folder, 'business-migration-probe.db');
  const database = new DatabaseSync(file);
  database.exec(`pragma user_version = ${version}`);
  database.close();
  const before = readFileSync(file);

  const refused = probe(wanted, 'report');
  expect(refused).toMatchObject({ status: 1, stdout: '' });
  expect(refused.stderr).toContain(message);
  expect(readFileSync(file)).toEqual(before);
});

it('carries the same old tables as the tests of the migrations', () => {
  const described = '../../../../packages/client-core/src/database/schema/testing/schema-23.sql';
  const packed = gunzipSync(readFileSync(new URL('schema-23.sql.gz', import.meta.url)));
  expect(packed.toString()).toBe(readFileSync(new URL(described, import.meta.url), 'utf8'));
});
