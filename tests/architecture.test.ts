import { existsSync, globSync, readFileSync } from 'node:fs';
import { builtinModules } from 'node:module';
import { dirname, join, relative } from 'node:path';
import { describe, expect, it } from 'vitest';

const root = join(import.meta.dirname, '..');

/** What each package may import beside itself; tests may use development tools and Node as they like. */
const houses = [
  { folder: 'packages/shared', packages: ['pinyin-pro', 'zod'], node: false },
  { folder: 'packages/object-store', packages: [], node: true },
  { folder: 'packages/desktop-host', packages: ['koffi'], node: true },
  {
    folder: 'packages/client-core',
    packages: ['@marwinto/shared', '@marwinto/object-store', 'iconv-lite', 'uqr', 'zod'],
    node: true,
  },
  {
    folder: 'apps/desktop/src/page',
    packages: ['@marwinto/shared', '@tanstack/react-virtual', 'react', 'react-dom'],
    node: false,
  },
];

const shared = 'packages/shared/src';

interface Import {
  readonly specifier: string;
  /** A type's import is gone when the program runs. */
  readonly isType: boolean;
}

const isDevelopmentFile = (file: string): boolean => /\.(test|bench)\.tsx?$|[\\/]testing[\\/]/.test(file);

function sourcesIn(folder: string): string[] {
  return globSync(`${folder}/**/*.{ts,tsx}`, {
    cwd: root,
    exclude: ['**/node_modules/**', '**/dist/**'],
  }).filter((file) => !isDevelopmentFile(file));
}

function importsOf(file: string): Import[] {
  const source = readFileSync(join(root, file), 'utf8');
  const imports = source.matchAll(
    /^(?:import|export)\b(?<type> type\b)?[^'"`;]*?\bfrom\s*'(?<from>[^']+)'|^import\s*'(?<effect>[^']+)'|\bimport\('(?<later>[^']+)'\)/gm,
  );
  return Array.from(imports, ({ groups = {} }) => ({
    specifier: groups.from ?? groups.effect ?? groups.later ?? '',
    isType: groups.type !== undefined,
  }));
}

function packageOf(specifier: string): string {
  return specifier.split('/', specifier.startsWith('@') ? 2 : 1).join('/');
}

/** The file of this repository that an import leads to. */
function targetOf(file: string, specifier: string): string | undefined {
  if (specifier.startsWith('.')) return relative(root, join(root, dirname(file), specifier));
  if (packageOf(specifier) !== '@marwinto/shared') return undefined;
  return join(shared, specifier.slice('@marwinto/shared/'.length), 'index.ts');
}

describe.each(houses)('$folder', ({ folder, packages, node }) => {
  it('imports only what stands below it', () => {
    const wrong = sourcesIn(folder).flatMap((file) =>
      importsOf(file)
        .filter(({ specifier }) => !isAllowed(file, specifier))
        .map(({ specifier }) => `${file} imports ${specifier}`),
    );
    expect(wrong).toEqual([]);
  });

  function isAllowed(file: string, specifier: string): boolean {
    if (specifier.startsWith('.')) {
      return !relative(folder, join(dirname(file), specifier)).startsWith('..');
    }
    const name = packageOf(specifier);
    if (name.startsWith('node:') || builtinModules.includes(name)) return node;
    return packages.includes(name);
  }
});

describe('the folders of packages/shared', () => {
  const readme = readFileSync(join(root, 'packages/shared/README.md'), 'utf8');
  const layers = Array.from(readme.matchAll(/^\| `([\w-]+)`/gm), ([, folder = '']) => folder);
  const folderOf = (file: string): string => relative(shared, file).split(/[\\/]/)[0] ?? '';
  const files = sourcesIn(shared);

  it('are all in the list of layers', () => {
    expect([...new Set(files.map(folderOf))].filter((folder) => !layers.includes(folder))).toEqual([]);
  });

  it('import only from the layers below', () => {
    const wrong = files.flatMap((file) =>
      importsOf(file)
        .map(({ specifier }) => targetOf(file, specifier))
        .filter((target) => target && layers.indexOf(folderOf(target)) > layers.indexOf(folderOf(file)))
        .map((target) => `${file} imports ${target}`),
    );
    expect(wrong).toEqual([]);
  });
});

describe('the page', () => {
  it('runs without the schema library', () => {
    const ways = new Map(sourcesIn('apps/desktop/src/page').map((file) => [file, file]));
    const schemaUsers: string[] = [];
    for (const [file, way] of ways) {
      for (const { specifier, isType } of importsOf(file)) {
        if (isType) continue;
        if (specifier === 'zod') schemaUsers.push(way);
        const target = targetOf(file, specifier);
        if (target && /\.tsx?$/.test(target) && existsSync(join(root, target)) && !ways.has(target)) {
          ways.set(target, `${way} → ${target}`);
        }
      }
    }
    expect(schemaUsers).toEqual([]);
  });
});
