import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, statfsSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { InlineConfig, Plugin } from 'vite';

const application = import.meta.dirname;
const root = join(application, '..', '..');
const source = join(application, 'src');
const NEEDED_BYTES = 10_000_000;

/** Builds one of the page documents, unless this very one is in place. */
export async function buildPage(name: 'page' | 'gallery'): Promise<void> {
  await buildIfStale(name, [source, join(application, 'vite.config.ts'), packageSource('shared')], {
    configFile: join(application, 'vite.config.ts'),
    root: join(source, name),
  });
}

/** Puts the thousand modules of the shell and of the worker into one file each, which start in a third of the time. */
export async function buildPrograms(): Promise<void> {
  const packages = ['shared', 'object-store', 'client-core', 'desktop-host'].map(packageSource);
  // Built one by one: together they would share a file, and each would load what only the other one needs.
  await buildIfStale(
    'programs',
    [join(source, 'shell'), join(source, 'worker'), ...packages],
    programConfig('session', join(source, 'shell', 'session.ts'), true),
    programConfig('worker', join(source, 'worker', 'main.ts'), false),
  );
}

function programConfig(name: string, entry: string, emptyOutDir: boolean): InlineConfig {
  return {
    configFile: false,
    root: application,
    plugins: [keepFolders],
    // Left outside the bundle, because koffi finds its binaries beside itself.
    ssr: { noExternal: true, external: ['koffi'] },
    build: {
      ssr: true,
      target: 'node24',
      emptyOutDir,
      rolldownOptions: { input: { [name]: entry } },
    },
  };
}

/** Replaces `import.meta.dirname` by the source's folder, where a bundled module finds the files beside it. */
const keepFolders: Plugin = {
  name: 'keep-folders',
  transform: (code, file) =>
    code.includes('import.meta.dirname')
      ? code.replaceAll('import.meta.dirname', JSON.stringify(dirname(file)))
      : null,
};

function packageSource(name: string): string {
  return join(root, 'packages', name, 'src');
}

async function buildIfStale(
  name: string,
  sources: readonly string[],
  ...configs: readonly InlineConfig[]
): Promise<void> {
  const outDir = join(application, 'dist', name);
  const stamp = join(outDir, '.built');
  const wanted = fingerprint([...sources, join(root, 'package-lock.json')]);
  const isBuilt = () => readIfThere(stamp) === wanted;
  if (isBuilt()) return;

  await inTurn(`${outDir}.builder`, async () => {
    if (isBuilt()) return;
    requireRoom();
    // Set here, because a build that a test starts would be made for development, and kept for the next start.
    process.env.NODE_ENV = 'production';
    const { build } = await import('vite');
    for (const config of configs) {
      await build({ ...config, build: { ...config.build, outDir }, logLevel: 'warn' });
    }
    writeFileSync(stamp, wanted);
  });
}

/** Checks the free disk space first, because the bundler would report a full disk with a backtrace. */
function requireRoom(): void {
  const { bavail, bsize } = statfsSync(application);
  if (bavail * bsize < NEEDED_BYTES) throw new Error('The disk is full: the application can’t be built.');
}

/** Lets one application build at a time. Others would have the files that they run replaced. */
async function inTurn(builderFile: string, work: () => Promise<void>): Promise<void> {
  mkdirSync(dirname(builderFile), { recursive: true });
  while (!takeTurn(builderFile)) await sleep(50);
  try {
    await work();
  } finally {
    rmSync(builderFile, { force: true });
  }
}

function takeTurn(builderFile: string): boolean {
  try {
    writeFileSync(builderFile, String(process.pid), { flag: 'wx' });
    return true;
  } catch (error) {
    if (Object(error).code !== 'EEXIST') throw error;
  }
  // A builder that was killed left its file behind; one that has just begun hasn't signed it yet.
  const builder = readIfThere(builderFile);
  if (builder && !isRunning(Number(builder))) rmSync(builderFile, { force: true });
  return false;
}

function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

function isRunning(id: number): boolean {
  try {
    return process.kill(id, 0);
  } catch (error) {
    return Object(error).code === 'EPERM';
  }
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
