import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { gunzipSync } from 'node:zlib';
import { migrations, schema } from '@marwinto/client-core/database';
import { generateId, Storage } from '@marwinto/object-store';

/**
 * Tries the migrations on a database of an old version, in the folder where it is started. A first run with that
 * version makes the database, a second one migrates it. Each reports what it finds, for its caller to compare.
 */

const FILE = 'business-migration-probe.db';
const OLD_SCHEMA = join(import.meta.dirname, 'schema-23.sql.gz');
const OLD_VERSION = 23;

/** A product that was changed here and waits to be pushed. */
const MARKER = {
  tenant_id: 'probe-tenant',
  business_id: 'probe-product',
  code: 'A001',
  _status: 'updated',
  _changed: 'code',
};
const MARKER_COLUMNS = Object.keys(MARKER);

interface ProbeResult {
  readonly version: number;
  /** The id of the marked product, if it is still there as it was. */
  readonly marker?: string;
}

function run(version: string | undefined): ProbeResult {
  const isMigrating = version !== String(OLD_VERSION);
  if (!isMigrating) createOldFile();
  assertSupportedVersion();
  if (isMigrating) new Storage({ file: FILE, schema, migrations }).close();
  return readResult(isMigrating);
}

function createOldFile(): void {
  if (existsSync(FILE)) throw new Error('Historical fixture requires an empty profile');
  const oldSchema = gunzipSync(readFileSync(OLD_SCHEMA)).toString();
  using database = new DatabaseSync(FILE);
  database.exec(`begin; ${oldSchema}; pragma user_version = ${OLD_VERSION}`);
  database
    .prepare(`insert into products (id, ${MARKER_COLUMNS.join(', ')}) values (?, ?, ?, ?, ?, ?)`)
    .run(generateId(), ...Object.values(MARKER));
  database.exec('commit');
}

function assertSupportedVersion(): void {
  using database = new DatabaseSync(FILE);
  const version = versionOf(database);
  if (version > schema.version || (version !== 0 && version < OLD_VERSION)) {
    throw new Error('Unsupported probe database version');
  }
}

function readResult(isMigrated: boolean): ProbeResult {
  using database = new DatabaseSync(FILE, { readOnly: true });
  // Fails when the migrations have not added the column.
  if (isMigrated) database.prepare('select base_unit_name from products limit 1').get();
  const marked = database
    .prepare(`select id from products where ${MARKER_COLUMNS.map((column) => `${column} = ?`).join(' and ')}`)
    .get(...Object.values(MARKER));
  return { version: versionOf(database), ...(marked && { marker: String(marked.id) }) };
}

function versionOf(database: DatabaseSync): number {
  return Number(database.prepare('pragma user_version').get()?.user_version);
}

const [, , version, mode] = process.argv;
try {
  const result = JSON.stringify(run(version));
  if (mode === 'report') writeFileSync('result.json', result);
  process.stdout.write(`${result}\n`);
} catch (error) {
  process.stderr.write(`${(error instanceof Error && error.stack) || String(error)}\n`);
  process.exitCode = 1;
}
