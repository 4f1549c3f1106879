import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const application = import.meta.dirname;
const root = join(application, '..', '..');

/** Whatever can end up in a page, or decides how it is built. */
const SOURCES = [
  join(application, 'src'),
  join(application, 'vite.config.ts'),
  join(root, 'packages', 'shared', 'src'),
  join(root, 'package-lock.json'),
];

/** Builds one of the page documents, unless this very one is in place. */
export async function buildPage(name: 'page' | 'gallery'): Promise<void> {
  const output = join(application, 'dist', name);
  const stamp = join(output, '.built');
  const wanted = fingerprint();
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return;

  // Started by a test, the page would otherwise be built for development, and kept for whoever starts it next.
  process.env.NODE_ENV = 'production';
  const { build } = await import('vite');
  await build({
    configFile: join(application, 'vite.config.ts'),
    root: join(application, 'src', name),
    build: { outDir: output },
    logLevel: 'warn',
  });
  writeFileSync(stamp, wanted);
}

function fingerprint(): string {
  const hash = createHash('sha256');
  for (const source of SOURCES) {
    for (const file of filesOf(source)) {
      const { size, mtimeMs } = statSync(file);
      hash.update(`${file} ${size} ${mtimeMs}\n`);
    }
  }
  return hash.digest('hex');
}

function filesOf(source: string): readonly string[] {
  if (!statSync(source).isDirectory()) return [source];
  return readdirSync(source, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .sort();
}
