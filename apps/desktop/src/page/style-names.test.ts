import { globSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';

const source = join(import.meta.dirname, '..');
const read = (file: string) => readFileSync(join(source, file), 'utf8');

/** The classes of a style sheet as its component names them: `panel-header` is `panelHeader` there. */
function classesOf(sheet: string): readonly string[] {
  const rules = read(sheet).replace(/\/\*.*?\*\/|"[^"]*"/gs, '');
  const names = [...rules.matchAll(/\.([a-z][\w-]*)/g)].map(([, name = '']) => name);
  return names.map((name) => name.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase()));
}

// A misspelt class is no error elsewhere: the part is just drawn without its style.
it('components and style sheets name the same classes', () => {
  const used = new Map<string, Set<string>>();
  for (const file of globSync('{page,gallery}/**/*.tsx', { cwd: source })) {
    const code = read(file);
    for (const [, variable, path = ''] of code.matchAll(/import (\w+) from '(\.[^']+\.module\.css)'/g)) {
      const sheet = join(dirname(file), path);
      const names = used.get(sheet) ?? new Set();
      for (const [, name = ''] of code.matchAll(new RegExp(`\\b${variable}\\.(\\w+)`, 'g'))) names.add(name);
      used.set(sheet, names);
    }
  }
  const faults = globSync('{page,gallery}/**/*.module.css', { cwd: source }).flatMap((sheet) => {
    const names = [...(used.get(sheet) ?? [])];
    const classes = [...new Set(classesOf(sheet))];
    return [
      ...names.filter((name) => !classes.includes(name)).map((name) => `${sheet} lacks ${name}`),
      ...classes.filter((name) => !names.includes(name)).map((name) => `nobody uses ${name} of ${sheet}`),
    ];
  });
  expect(faults).toEqual([]);
});
