import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { build, type Rolldown } from 'vite';

/** A file of the built page by its address. */
export type PageFiles = ReadonlyMap<string, { readonly body: string | Uint8Array; readonly type: string }>;

const desktop = join(import.meta.dirname, '..', '..', '..');
const SCRIPT = '/scenes.js';
const TYPES = {
  js: 'text/javascript',
  css: 'text/css',
  html: 'text/html',
  svg: 'image/svg+xml',
  png: 'image/png',
};

/** Bundles one file of scenes with what it imports, and nothing else, so that no other screen can break it. */
export async function buildScenes(file: string): Promise<PageFiles> {
  const output = (await build({
    configFile: join(desktop, 'vite.config.ts'),
    // React's development build reports what the other one passes over.
    mode: 'development',
    define: { 'process.env.NODE_ENV': '"development"' },
    logLevel: 'error',
    plugins: [{ name: 'scenes', resolveId: (id) => (id === 'virtual:scenes' ? file : undefined) }],
    build: {
      write: false,
      minify: false,
      rolldownOptions: {
        input: join(import.meta.dirname, 'mount.tsx'),
        output: { entryFileNames: SCRIPT.slice(1) },
      },
    },
  })) as Rolldown.RolldownOutput;

  const files = new Map<string, { body: string | Uint8Array; type: string }>();
  const add = (name: string, body: string | Uint8Array): void => {
    const type = TYPES[name.slice(name.lastIndexOf('.') + 1) as keyof typeof TYPES] ?? 'text/plain';
    files.set(`/${name}`, { body, type: `${type}; charset=utf-8` });
  };
  for (const item of output.output) add(item.fileName, item.type === 'chunk' ? item.code : item.source);
  add('tokens.css', await readFile(join(desktop, 'src', 'page', 'public', 'tokens.css')));
  const styles = [...files.keys()]
    .filter((name) => name.endsWith('.css'))
    .sort((a) => (a === '/tokens.css' ? -1 : 0));
  add('index.html', documentOf(styles));
  return files;
}

function documentOf(styles: readonly string[]): string {
  return `<!doctype html>
<html lang="zh-CN">
  <head>
    <meta charset="utf-8">
    <link rel="icon" href="data:,">
    ${styles.map((href) => `<link rel="stylesheet" href="${href}">`).join('\n    ')}
    <script type="module" src="${SCRIPT}"></script>
  </head>
  <body><div id="root"></div></body>
</html>`;
}
