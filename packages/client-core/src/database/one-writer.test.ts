import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';

const source = join(import.meta.dirname, '..');

/** The modules that may write past the checks: the writer, and those for rows of the server or of this device alone. */
const WRITERS =
  /^(database|projections|sync)[\\/]|^text-search[\\/]change-notes\.ts$|^trading[\\/]command-attempts[\\/]take-over\.ts$/;
const FOR_DEVELOPMENT = /[\\/]testing[\\/]|\.(test|bench)\.ts$/;

/** The ways into the file past the writer, which checks every row and tells the projections of it. */
const PAST_THE_WRITER = /\b(database|db)\.(write|batch|reset)\(|\bstorage\.(run|execute|transaction)\(/;

describe('commands', () => {
  it('change the database by its writer alone', () => {
    const wrong = globSync('**/*.ts', { cwd: source })
      .filter((file) => !WRITERS.test(file) && !FOR_DEVELOPMENT.test(file))
      .filter((file) => PAST_THE_WRITER.test(readFileSync(join(source, file), 'utf8')));
    expect(wrong).toEqual([]);
  });
});
