import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { InlineConfig } from 'vite';

const application = import.meta.dirname;
const root = join(application, '..', '..');
const source = join(application, 'src');

/** Builds one of the page documents, unless this very one is in place. */
export async function buildPage(name: 'page' | 'gallery'): Promise<void> {
  await buildIfStale(name, [source, join(application, 'vite.config.ts'), packageSource('shared')], {
    configFile: join(application, 'vite.config.ts'),
    root: join(source, name),
  });
}

/** Puts the worker's thousand modules into one file, which starts in a third of the time. */
export async function buildWorker(): Promise<string> {
  const packages = ['shared', 'object-store', 'client-core'].map(packageSource);
  const output = await buildIfStale('worker', [join(source, 'worker'), ...packages], {
    configFile: false,
    root: application,
    ssr: { noExternal: true },
    build: {
      ssr: true,
      target: 'node24',
      emptyOutDir: true,
      rolldownOptions: { input: { worker: join(source, 'worker', 'main.ts') } },
    },
  });
  return join(output, 'worker.js');
}

function packageSource(name: string): string {
  return join(root, 'packages', name, 'src');
}

async function buildIfStale(name: string, sources: readonly string[], config: InlineConfig): Promise<string> {
  const outDir = join(application, 'dist', name);
  const stamp = join(outDir, '.built');
  const wanted = fingerprint([...sources, join(root, 'package-lock.json')]);
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return outDir;

  // Started by a test, it would otherwise be built for development, and kept for whoever starts it next.
  process.env.NODE_ENV = 'production';
  const { build } = await import('vite');
  await build({ ...config, build: { ...config.build, outDir }, logLevel: 'warn' });
  writeFileSync(stamp, wanted);
  return outDir;
}

function fingerprint(sources: readonly string[]): string {
  const hash = createHash('sha256');
  for (const file of sources.flatMap(filesOf)) {
    const { size, mtimeMs } = statSync(file);
    hash.update(`${file} ${size} ${mtimeMs}\n`);
  }
  return hash.digest('hex');
}

function filesOf(place: string): readonly string[] {
  if (!statSync(place).isDirectory()) return [place];
  return readdirSync(place, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .sort();
}
