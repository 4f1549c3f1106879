import { globSync, readFileSync } from 'node:fs';
import { builtinModules } from 'node:module';
import { dirname, join, relative } from 'node:path';
import { describe, expect, it } from 'vitest';

const root = join(import.meta.dirname, '..');

/** What each package may import beside itself; tests may use development tools and Node as they like. */
const houses = [
  { folder: 'packages/shared', packages: ['pinyin-pro', 'zod'], node: false },
  { folder: 'packages/object-store', packages: [], node: true },
  { folder: 'packages/desktop-host', packages: [], node: true },
  {
    folder: 'packages/client-core',
    packages: ['@marwinto/shared', '@marwinto/object-store', 'zod'],
    node: true,
  },
  {
    folder: 'apps/desktop/src/page',
    packages: ['@marwinto/shared', 'react', 'react-dom'],
    node: false,
  },
];

const isDevelopmentFile = (file: string): boolean => /\.(test|bench)\.tsx?$|[\\/]testing[\\/]/.test(file);

function importsOf(file: string): string[] {
  const source = readFileSync(join(root, file), 'utf8');
  const imports = source.matchAll(
    /^(?:import|export)\b[^'"`;]*?\bfrom\s*'([^']+)'|^import\s*'([^']+)'|\bimport\('([^']+)'\)/gm,
  );
  return [...imports].map((match) => match[1] ?? match[2] ?? match[3] ?? '');
}

function packageOf(specifier: string): string {
  return specifier.split('/', specifier.startsWith('@') ? 2 : 1).join('/');
}

describe.each(houses)('$folder', ({ folder, packages, node }) => {
  it('imports only what stands below it', () => {
    const wrong = globSync(`${folder}/**/*.{ts,tsx}`, {
      cwd: root,
      exclude: ['**/node_modules/**', '**/dist/**'],
    })
      .filter((file) => !isDevelopmentFile(file))
      .flatMap((file) =>
        importsOf(file)
          .filter((specifier) => !isAllowed(file, specifier))
          .map((specifier) => `${file} imports ${specifier}`),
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
