/*
 * Holds the imports of the repository to its architecture by reading source text, without running
 * it. A glob finds the files, a regular expression picks out their imports, and each specifier
 * becomes a package name or a path relative to the root. The tests compare these with the table of
 * folders or with the layers that a README lists. They collect the offending imports and expect an
 * empty list, so a failure shows them together.
 */
import { existsSync, globSync, readFileSync } from 'node:fs';
import { builtinModules } from 'node:module';
import { dirname, join, relative } from 'node:path';
import { describe, expect, it } from 'vitest';

const root = join(import.meta.dirname, '..');

/** The packages that each folder may import beside itself; tests may use development tools and Node as they like. */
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
    folder: 'apps/local-server/src',
    packages: ['@marwinto/shared', '@marwinto/object-store', '@marwinto/client-core', 'ws', 'zod'],
    node: true,
    // The demo shop is a generated one.
    generated: 'apps/local-server/src/seed',
  },
  {
    folder: 'apps/desktop/src/page',
    packages: ['@marwinto/shared', '@tanstack/react-virtual', 'react', 'react-dom'],
    node: false,
  },
];

const shared = 'packages/shared/src';
const clientCore = 'packages/client-core/src';

interface Import {
  readonly specifier: string;
  /** The import of a type is gone when the program runs. */
  readonly isType: boolean;
}

const isDevelopmentFile = (file: string): boolean => /\.(test|bench)\.tsx?$|[\\/]testing[\\/]/.test(file);

/**
 * The folder may itself be a pattern, such as `{apps,packages,tools}`. The paths come back
 * relative to the root, as the rules below compare them.
 */
function filesIn(folder: string): string[] {
  return globSync(`${folder}/**/*.{ts,tsx}`, { cwd: root, exclude: ['**/node_modules/**', '**/dist/**'] });
}

const sourcesIn = (folder: string): string[] => filesIn(folder).filter((file) => !isDevelopmentFile(file));

/**
 * Sees specifiers in single quotes only. A list of names may run over several lines, but the
 * statement must begin its line, except for `import('…')`. `import type { A } from './a.ts'`
 * counts as a type; `import { type A } from './a.ts'` doesn't, because the word has to follow
 * `import` directly.
 */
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
  const name = packageOf(specifier);
  const source = { '@marwinto/shared': shared, '@marwinto/client-core': clientCore }[name];
  return source && join(source, specifier.slice(name.length + 1), 'index.ts');
}

describe.each(houses)('$folder', ({ folder, packages, node, generated }) => {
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
      // From `apps/desktop/src/page/a.ts`, `../b.ts` comes out as `../b.ts` relative to the
      // folder, and so is refused.
      return !relative(folder, join(dirname(file), specifier)).startsWith('..');
    }
    const name = packageOf(specifier);
    // Node's modules count with and without their prefix: `fs/promises` has been cut to `fs` by
    // now.
    if (name.startsWith('node:') || builtinModules.includes(name)) return node;
    if (name === '@marwinto/tools') return generated !== undefined && file.startsWith(generated);
    return packages.includes(name);
  }
});

/** The folder that a file lies in, of those right below `source`. */
const folderOf = (source: string, file: string): string => relative(source, file).split(/[\\/]/)[0] ?? '';

describe.each([shared, clientCore])('the folders of %s', (source) => {
  const readme = readFileSync(join(root, source, '../README.md'), 'utf8');
  // The order of the rows is the rule: a folder may import from its own row and from those above
  // it in the table.
  const layers = Array.from(readme.matchAll(/^\| `([\w-]+)`/gm), ([, folder = '']) => folder);
  const files = sourcesIn(source);
  // A folder that the README lacks gets -1 and would pass as the lowest layer. The next test
  // catches that.
  const layerOf = (file: string): number => layers.indexOf(folderOf(source, file));

  it('are the list of layers', () => {
    // A source file right below `source` fails here too: it counts as a folder named `index.ts`,
    // say, which the pattern for the rows can't match.
    expect(layers.toSorted()).toEqual([...new Set(files.map((file) => folderOf(source, file)))].sort());
  });

  it('import only from the layers below', () => {
    const wrong = files.flatMap((file) =>
      importsOf(file)
        .map(({ specifier }) => targetOf(file, specifier))
        .filter((target) => target?.startsWith(source) && layerOf(target) > layerOf(file))
        .map((target) => `${file} imports ${target}`),
    );
    expect(wrong).toEqual([]);
  });
});

it('whoever needs a folder of packages/client-core asks its index', () => {
  const wrong = sourcesIn('{apps,packages,tools}').flatMap((file) =>
    importsOf(file)
      .map(({ specifier }) => targetOf(file, specifier))
      .filter((target) => target?.startsWith(clientCore) && !isOpenTo(file, target))
      .map((target) => `${file} imports ${target}`),
  );
  expect(wrong).toEqual([]);

  function isOpenTo(file: string, target: string): boolean {
    const folder = folderOf(clientCore, target);
    // The slash at the end keeps a folder `a` from opening itself to files in `a-b`. The bare
    // package name is refused as well, because it leads to an index outside these folders.
    return target === join(clientCore, folder, 'index.ts') || file.startsWith(join(clientCore, folder, '/'));
  }
});

it('whoever needs another package asks for it by its name, tests too', () => {
  // `packages/shared/src/a.ts` gives `packages/shared`. Files in `tests` have no place, so their
  // relative way into a package is reported, while imports among themselves are not.
  const placeOf = (file: string): string | undefined =>
    /^(?:apps|packages)[\\/][^\\/]+|^tools/.exec(file)?.[0];
  const wrong = filesIn('{apps,packages,tools,tests}').flatMap((file) =>
    importsOf(file)
      .filter(({ specifier }) => specifier.startsWith('.'))
      .map(({ specifier }) => join(dirname(file), specifier))
      .filter((target) => placeOf(target) && placeOf(target) !== placeOf(file))
      .map((target) => `${file} imports ${target}`),
  );
  expect(wrong).toEqual([]);
});

it('no file waits for one that waits for it', () => {
  const files = new Set(sourcesIn('{apps,packages,tools}'));
  const loaded = new Set<string>();
  const circles: string[] = [];
  for (const file of files) load(file, []);
  expect(circles).toEqual([]);

  // Walks depth first, with `way` as the chain of files still being loaded. If a loads b, b loads
  // c and c loads b, the circle is cut out as b → c → b, without a.
  function load(file: string, way: readonly string[]): void {
    const start = way.indexOf(file);
    if (start >= 0) circles.push([...way.slice(start), file].join(' → '));
    if (start >= 0 || loaded.has(file)) return;
    for (const { specifier, isType } of importsOf(file)) {
      const target = targetOf(file, specifier);
      if (!isType && target && files.has(target)) load(target, [...way, file]);
    }
    // Marked only after its imports, so that a file on the current way is still recognised as a
    // circle.
    loaded.add(file);
  }
});

describe('the page', () => {
  const page = 'apps/desktop/src/page';

  it('has its screens stand on the folders that its README lists, and none on another screen', () => {
    const readme = readFileSync(join(root, page, 'README.md'), 'utf8');
    const layers = Array.from(readme.matchAll(/^\| `([\w-]+)`/gm), ([, folder = '']) => folder);
    // Folders that aren't listed are the screens. They share the number above the last layer, so
    // one screen is never below another: with three layers, 3 < 3 fails.
    const layerOf = (folder: string): number =>
      layers.includes(folder) ? layers.indexOf(folder) : layers.length;
    const files = sourcesIn(`${page}/*`).filter((file) => !file.endsWith('.scenes.tsx'));
    const wrong = files.flatMap((file) =>
      importsOf(file)
        .map(({ specifier }) => targetOf(file, specifier))
        .filter((target) => target?.startsWith(page) && !isOpenTo(file, target))
        .map((target) => `${file} imports ${target}`),
    );
    expect(wrong).toEqual([]);

    function isOpenTo(file: string, target: string): boolean {
      const [from, to] = [folderOf(page, file), folderOf(page, target)];
      // The files beside the folders are for all of them.
      if (from === to || target === join(page, to)) return true;
      // The shell may ask the index of any folder, screens included.
      return target === join(page, to, 'index.ts') && (from === 'shell' || layerOf(to) < layerOf(from));
    }
  });

  it('runs without the schema library', () => {
    const shipped = sourcesIn(page).filter((file) => !/\/testing\/|\.scenes\./.test(file));
    const ways = new Map(shipped.map((file) => [file, file]));
    const schemaUsers: string[] = [];
    // A Map also visits entries that are added during the loop, so it serves as the queue. Each
    // value keeps the chain of imports from the page, which tells how the library got in.
    for (const [file, way] of ways) {
      for (const { specifier, isType } of importsOf(file)) {
        if (isType) continue;
        if (specifier === 'zod') schemaUsers.push(way);
        const target = targetOf(file, specifier);
        // The check of `ways` ends the walk when imports form a circle.
        if (target && /\.tsx?$/.test(target) && existsSync(join(root, target)) && !ways.has(target)) {
          ways.set(target, `${way} → ${target}`);
        }
      }
    }
    expect(schemaUsers).toEqual([]);
  });
});
